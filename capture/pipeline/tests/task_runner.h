#pragma once

#include "capture/pipeline/image_task_manager.h"
#include "capture/pipeline/imagepro.h"

#include <QTest>
#include <gmock/gmock.h>

// Plays the main window: queues tasks and picks up what comes of them.
class TaskRunner
{
public:
    explicit TaskRunner(int threads = 2)
    {
        m_manager.SetThreadCount(threads);
        m_manager.start();
    }

    CImageProThreadManager &Manager() { return m_manager; }
    bool Add(const cv::Mat &frame, const QJsonObject &rules)
    {
        return m_manager.AddOneTask(frame, rules, 165, 185);
    }

    // The pictures of one capture; no group at all after 20 seconds.
    OneTaskPicture Pick(int id, bool multipage = false)
    {
        OneTaskPicture group;
        const bool picked = QTest::qWaitFor(
            [&] { return m_manager.PickOneTaskPicture(id, multipage, group) == 0; }, 20000);
        EXPECT_TRUE(picked) << "no pictures for " << id;
        return group;
    }

    OneTaskPicture Capture(const cv::Mat &frame, const QJsonObject &rules)
    {
        EXPECT_TRUE(Add(frame, rules));
        return Pick(rules["ModuleIdx"].toInt(), rules["Multipage"].toBool());
    }

    // The data of a merge and whether it succeeded.
    std::pair<bool, QJsonObject> Merge(const QJsonObject &rules)
    {
        std::pair<bool, QJsonObject> result;
        bool ended = false;
        for (int i = 0; i < m_manager.ThreadCount(); ++i)
            QObject::connect(m_manager.GetWorkThread(i),
                             &CSingleImageProThread::sg_mergeProcessFinished, &m_context,
                             [&](bool success, const QJsonObject &data) {
                                 result = {success, data};
                                 ended = true;
                             });
        Add(cv::Mat(), rules);
        EXPECT_TRUE(QTest::qWaitFor([&] { return ended; }, 60000));
        for (int i = 0; i < m_manager.ThreadCount(); ++i)
            QObject::disconnect(m_manager.GetWorkThread(i), nullptr, &m_context, nullptr);
        return result;
    }

private:
    QObject m_context;
    CImageProThreadManager m_manager;
};

inline QJsonObject CaptureRule(const std::string &folder, const QJsonObject &more = {})
{
    QJsonObject rules{{"ModuleIdx", 2},
                      {"FileNameRule", 2},
                      {"CustomFileName", "Page"},
                      {"SavePath", QString::fromStdString(folder)},
                      {"SetResolution", QJsonArray{0, 640, 480}}};
    for (auto it = more.begin(); it != more.end(); ++it)
        rules[it.key()] = it.value();
    return rules;
}

// Black left half, red right half.
inline cv::Mat Frame(int width = 640, int height = 480)
{
    cv::Mat frame(height, width, CV_8UC3, cv::Scalar(0, 0, 0));
    frame.colRange(width / 2, width).setTo(cv::Scalar(0, 0, 255));
    return frame;
}

#include "capture/pipeline/ocr_task_manager.h"

#include "capture/base/settings.h"

#include <QTest>
#include <gmock/gmock.h>

TEST(OcrQueue, AnswersEachRequestInOrder)
{
    ZOCRThreadManager manager;
    ASSERT_EQ(manager.GetThreadCount(), g_iOcrThreadCount);
    EXPECT_EQ(manager.GetWorkThread(-1), nullptr);
    EXPECT_EQ(manager.GetWorkThread(g_iOcrThreadCount), nullptr);
    QObject window; // answers reach it on this thread
    std::vector<std::pair<QJsonObject, void *>> answers;
    QObject::connect(
        manager.GetWorkThread(0), &ZOCRThread::sg_taskFinished, &window,
        [&answers](const QJsonObject &task, void *tile) { answers.emplace_back(task, tile); });
    manager.start();

    int tiles[3];
    for (int i = 0; i < 3; ++i) {
        OCR_TASK task;
        task.pModule = reinterpret_cast<CGraphicsModule *>(&tiles[i]);
        task.jsTask = {{"id", i}, {"result", "old"}};
        manager.AddTask(task);
    }
    ASSERT_TRUE(QTest::qWaitFor([&] { return answers.size() == 3; }));
    for (int i = 0; i < 3; ++i) {
        const auto &[task, tile] = answers[static_cast<size_t>(i)];
        EXPECT_EQ(task["id"].toInt(), i);
        EXPECT_FALSE(task["result"].toObject()["success"].toBool(true));
        EXPECT_FALSE(task["result"].toObject()["ErrorMsg"].toString().isEmpty());
        EXPECT_EQ(tile, &tiles[i]);
    }
}

// The program may be closed while it still starts.
TEST(OcrQueue, StopsRightAfterTheStart)
{
    for (int i = 0; i < 50; ++i) {
        ZOCRThreadManager manager;
        manager.start();
        manager.Stop();
        EXPECT_TRUE(manager.isFinished());
    }
}

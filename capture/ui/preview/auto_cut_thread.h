#pragma once

#include <QElapsedTimer>
#include <QList>
#include <QMutex>
#include <QObject>
#include <QThread>
#include <atomic>
#include <opencv2/core.hpp>

class CVideoThread;

// Finds, on the live picture, the page that an automatic cut would take. Lives on a thread of its
// own; the preview frame owns it and switches it on while the cut type asks for it.
//
// A search takes far longer than a frame is shown, so it is made when something has moved, and a
// few times a second at most.
class CCaltAutoCutRectThread : public QObject
{
    Q_OBJECT

public:
    CCaltAutoCutRectThread();
    ~CCaltAutoCutRectThread() override;

    void Watch(CVideoThread *pVideoThread); // before its first frame
    void SetEnabled(bool bEnable);          // on: searches at once, whatever was found before
    void GetAutoCutList(QList<cv::RotatedRect> &list); // from any thread

public slots:
    void detectCutRect();

signals:
    void SendAutoCutRectChangedMsg(); // after each search, also when nothing was found

private:
    bool IsSearchDue();

    QThread m_thread;
    CVideoThread *m_pVideoThread = nullptr;
    std::atomic<bool> m_bEnabled{false};
    std::atomic<bool> m_bSearchAnyway{true};
    // The worker's own.
    QElapsedTimer m_sinceLook;
    QElapsedTimer m_sinceSearch;
    cv::Mat m_searched; // coarsely, what the last search saw
    QMutex m_lock;
    QList<cv::RotatedRect> m_rects;
};

#pragma once

#include <QMutex>
#include <QThread>
#include <QWaitCondition>
#include <atomic>

class CVideoFrame;

// Watches the preview and tells when a new document lies still under the camera. Owned by the main
// window, which starts a run with Begin and ends it with Stop.
class AutoCaptureThread : public QThread
{
    Q_OBJECT

public:
    explicit AutoCaptureThread(QObject *parent);
    ~AutoCaptureThread() override;

    void SetVideoFrame(CVideoFrame *pVideoFrame) { m_pVideoFrame = pVideoFrame; } // not owned
    void SetInspectInterval(int iMilliseconds) { m_iInterval = iMilliseconds; }

    void Begin(); // a run that is still ending stays as it is; see ThreadStopped
    void Stop();  // the run ends after the inspection under way

signals:
    void NoNewDocumentFound();
    void NewDocumentFound();
    void DocumentIsCaptured();
    void ThreadStopped();

protected:
    void run() override;

private:
    struct Scene;
    void Inspect(Scene &previous);
    bool WatchOneInterval(Scene &scene); // false when the run is to end
    bool Sleep(int iMilliseconds);       // the same

    std::atomic<CVideoFrame *> m_pVideoFrame{nullptr};
    int m_iInterval = 0;
    QMutex m_lock;
    QWaitCondition m_stopped;
    bool m_bStop = false; // under m_lock
};

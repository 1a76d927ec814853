#include "capture/ui/mainwindow/capture_run.h"

static constexpr int kSecond = 1000;
static constexpr int kPauseWhenBusy = 100;

CaptureRun::CaptureRun(Owner owner, CVideoFrame *preview)
    : m_owner(std::move(owner)), m_watcher(nullptr)
{
    m_watcher.SetVideoFrame(preview);
    connect(&m_timer, &QTimer::timeout, this, &CaptureRun::Tick);
    connect(&m_waiting, &QTimer::timeout, this, &CaptureRun::CaptureDocuments);
    connect(&m_watcher, &AutoCaptureThread::NewDocumentFound, this, &CaptureRun::FindNewDocument);
    connect(&m_watcher, &AutoCaptureThread::NoNewDocumentFound, this, &CaptureRun::FindNoDocument);
    connect(&m_watcher, &AutoCaptureThread::DocumentIsCaptured, this, &CaptureRun::FindOldDocument);
    connect(&m_watcher, &AutoCaptureThread::ThreadStopped, this, &CaptureRun::StopWatching);
}

void CaptureRun::SetMode(int iMode)
{
    m_iMode = iMode;
    m_bOn = false;
    m_iFound = 0;
    m_timer.stop();
    m_watcher.Stop();
    ShowMode();
}

void CaptureRun::Begin()
{
    m_bOn = m_iMode != SINGLE_SHOT;
    m_iCount = 0;
    if (m_iMode == AUTO_CAPTURE) {
        m_watcher.Begin();
    } else if (m_iMode == TIMING_SHOT) {
        m_iSecondsLeft = m_owner.seconds();
        m_timer.start(kSecond);
    }
}

void CaptureRun::End()
{
    m_bOn = false;
    m_iFound = 0;
    m_timer.stop();
    m_watcher.Stop();
    if (m_iMode == TIMING_SHOT)
        ShowMode(); // an automatic run ends with its thread
}

// What the chosen mode waits for.
void CaptureRun::ShowMode()
{
    m_owner.message(
        m_iMode == AUTO_CAPTURE  ? tr("<h3>Auto Shot Mode</h3>\n<p>Click button to start</p>")
        : m_iMode == TIMING_SHOT ? tr("<h3>Timing Shot Mode</h3>\n<p>Click button to start</p>")
                                 : QString());
}

void CaptureRun::Tick()
{
    if (--m_iSecondsLeft <= 0) {
        m_iSecondsLeft = m_owner.seconds();
        if (m_owner.capture({}))
            ++m_iCount;
        if (!m_bOn)
            return; // the capture met a fault that ends the run
    }
    m_owner.message(tr("<h3>Timing Shot Mode</h3>\n<p>%1 Captured</p>\n"
                       "<p>Capture next in %2 second</p>")
                        .arg(QString::number(m_iCount), QString::number(m_iSecondsLeft)));
}

void CaptureRun::FindNewDocument()
{
    if (IsWatching())
        ++m_iFound;
    CaptureDocuments();
}

// What the thread reports may have been on its way when the run was ended. A merge or another
// capture may be in the way: documents wait for it, or nobody would come back to them.
void CaptureRun::CaptureDocuments()
{
    m_waiting.stop();
    if (!IsWatching() || m_iFound == 0)
        return;
    const bool isBusy = m_owner.isBusy();
    if (isBusy || --m_iFound > 0)
        m_waiting.start(kPauseWhenBusy);
    if (!isBusy && m_owner.capture(m_watcher.TakeDocument()))
        ++m_iCount;
    TellAutomatic(tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                     "<p>Found new document</p>"));
}

void CaptureRun::FindNoDocument()
{
    TellAutomatic(tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                     "<p>No document found</p>"));
}

void CaptureRun::FindOldDocument()
{
    if (!m_owner.isBusy()) // else it may wait, or its name is being asked for
        TellAutomatic(tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                         "<p>Current document is captured</p>"));
}

void CaptureRun::TellAutomatic(const QString &news)
{
    if (IsWatching())
        m_owner.message(news.arg(m_iCount));
}

void CaptureRun::StopWatching()
{
    if (m_iMode == AUTO_CAPTURE && !m_bOn) // else another run is on, or another mode
        ShowMode();
}

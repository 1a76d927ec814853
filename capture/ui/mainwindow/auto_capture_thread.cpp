#include "capture/ui/mainwindow/auto_capture_thread.h"

#include "capture/imaging/detect_object.h"
#include "capture/imaging/page_search.h"
#include "capture/pipeline/guarded.h"
#include "capture/ui/preview/preview_frame.h"

#include <opencv2/imgproc.hpp>

namespace
{

// Long enough for a hand to leave the picture, short enough not to be waited for.
constexpr int kInspectInterval = 1200;
// A still page is recognised just as well in a picture of a twenty-fifth of the pixels.
constexpr double kInspectScale = 0.2;

bool HasDocument(const cv::Mat &picture)
{
    return !picture.empty() &&
           CDetectObject().IsObjectInImage(picture, 0.04, PageSearch::kThresholdFactor,
                                           PageSearch::kMedianSize, PageSearch::kKernelSize);
}

bool LooksLike(cv::Mat first, cv::Mat second)
{
    return CDetectObject().IsTwoImageSimilar(first, second, 0.05f, 50);
}

} // namespace

AutoCaptureThread::AutoCaptureThread(QObject *parent) : QThread(parent)
{
    SetInspectInterval(kInspectInterval);
}

AutoCaptureThread::~AutoCaptureThread()
{
    Stop();
    wait();
}

void AutoCaptureThread::Begin()
{
    Stop();
    wait(); // an older run leaves at once: nothing of it sleeps any more
    {
        const QMutexLocker locker(&m_lock);
        m_bStop = false;
    }
    start();
}

void AutoCaptureThread::Stop()
{
    const QMutexLocker locker(&m_lock);
    m_bStop = true;
    m_stopped.wakeAll();
}

bool AutoCaptureThread::SleepOneInterval()
{
    QMutexLocker locker(&m_lock);
    if (!m_bStop)
        m_stopped.wait(&m_lock, m_iInterval);
    return !m_bStop;
}

// What the last inspection saw.
struct AutoCaptureThread::Scene
{
    cv::Mat picture;
    bool isStill = false;
};

void AutoCaptureThread::run()
{
    if (!m_pVideoFrame)
        return;
    Scene scene;
    do {
        Guarded("Inspect", [&] { Inspect(scene); });
    } while (SleepOneInterval());
    emit ThreadStopped();
}

void AutoCaptureThread::Inspect(Scene &previous)
{
    cv::Mat frame, current;
    if (!m_pVideoFrame.load()->CaptureImage(frame) || frame.empty())
        return;
    cv::resize(frame, current, cv::Size(), kInspectScale, kInspectScale, cv::INTER_LINEAR);
    frame.release();

    // A document is new when the picture has changed and then held still for one interval.
    const bool isStill = LooksLike(previous.picture, current);
    if (!HasDocument(previous.picture))
        emit NoNewDocumentFound();
    else if (isStill && !previous.isStill)
        emit NewDocumentFound();
    else if (isStill)
        emit DocumentIsCaptured();
    previous = {current, isStill};
}

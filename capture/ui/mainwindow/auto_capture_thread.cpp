#include "capture/ui/mainwindow/auto_capture_thread.h"

#include "capture/imaging/pages/page_search.h"
#include "capture/imaging/scene/detect_object.h"
#include "capture/pipeline/guarded.h"
#include "capture/ui/preview/preview_frame.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace
{

// Long enough for a hand to leave the picture, short enough not to be waited for.
constexpr int kInspectInterval = 1200;
// A still page is recognised just as well in a picture of a twenty-fifth of the pixels.
constexpr double kInspectScale = 0.2;
// Quick hands change a page between two inspections, and the next page of a book looks much like
// the last one. No hand is quicker than this.
constexpr int kGlanceInterval = 150;
const cv::Size kGlanceSize(320, 240);

bool HasDocument(const cv::Mat &picture)
{
    return !picture.empty() &&
           CDetectObject().IsObjectInImage(picture, 0.04, PageSearch::kThresholdFactor,
                                           PageSearch::kMedianSize, PageSearch::kKernelSize);
}

cv::Mat GlanceAt(CVideoFrame &preview)
{
    cv::Mat small;
    const cv::Mat frame = preview.Glance();
    if (!frame.empty())
        cv::resize(frame, small, kGlanceSize);
    return small;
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
        m_documents.clear();
    }
    start();
}

void AutoCaptureThread::Stop()
{
    const QMutexLocker locker(&m_lock);
    m_bStop = true;
    m_stopped.wakeAll();
}

Shot AutoCaptureThread::TakeDocument()
{
    const QMutexLocker locker(&m_lock);
    if (m_documents.empty())
        return {};
    const Shot oldest = m_documents.front();
    m_documents.pop_front();
    return oldest;
}

bool AutoCaptureThread::Sleep(int iMilliseconds)
{
    QMutexLocker locker(&m_lock);
    if (!m_bStop)
        m_stopped.wait(&m_lock, iMilliseconds);
    return !m_bStop;
}

// What the last inspection saw, and whether anything has passed over it since.
struct AutoCaptureThread::Scene
{
    cv::Mat picture;
    bool isStill = false;
    bool wasDisturbed = false;
};

bool AutoCaptureThread::WatchOneInterval(Scene &scene)
{
    const cv::Mat before = GlanceAt(*m_pVideoFrame);
    for (int left = m_iInterval; left > 0; left -= kGlanceInterval) {
        if (!Sleep(std::min(left, kGlanceInterval)))
            return false;
        if (before.empty() || scene.wasDisturbed)
            continue;
        const cv::Mat now = GlanceAt(*m_pVideoFrame);
        scene.wasDisturbed = !now.empty() && !LooksLike(before, now);
    }
    return true;
}

void AutoCaptureThread::run()
{
    if (!m_pVideoFrame)
        return;
    Scene scene;
    do {
        Guarded("Inspect", [&] { Inspect(scene); });
    } while (WatchOneInterval(scene));
    emit ThreadStopped();
}

// While a dialog waits for the operator, say. Pages laid down after so many are found when there is
// room again; frames without end would fill the memory.
bool AutoCaptureThread::HasTooManyWaiting()
{
    constexpr size_t kMostWaiting = 12;
    const QMutexLocker locker(&m_lock);
    return m_documents.size() >= kMostWaiting;
}

void AutoCaptureThread::Inspect(Scene &previous)
{
    if (HasTooManyWaiting())
        return;
    Shot shot;
    cv::Mat current;
    if (!m_pVideoFrame.load()->CaptureImage(shot.frame, &shot.chosenSize) || shot.frame.empty())
        return;
    cv::resize(shot.frame, current, cv::Size(), kInspectScale, kInspectScale, cv::INTER_LINEAR);

    // A document is new when the picture has changed and then held still for one interval.
    const bool isStill = !previous.wasDisturbed && LooksLike(previous.picture, current);
    if (!HasDocument(previous.picture)) {
        emit NoNewDocumentFound();
    } else if (isStill && !previous.isStill) {
        QMutexLocker locker(&m_lock);
        m_documents.push_back(shot);
        locker.unlock();
        emit NewDocumentFound();
    } else if (isStill) {
        emit DocumentIsCaptured();
    }
    previous = {current, isStill, false};
}

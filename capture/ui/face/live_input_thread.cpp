/*
 * Opens two cameras, waits for a frame of the first that shows one uncovered face, and from then
 * on passes pairs of frames to the engine until it is stopped or refused. Another thread follows
 * it through the atomic state, which keeps the way the run ended until the next Start. The
 * approved frame is kept under a mutex for GetLiveImage.
 */
#include "capture/ui/face/live_input_thread.h"

#include "capture/base/log.h"
#include "capture/base/settings.h"
#include "capture/camera/manager/video_manager_base.h"
#include "capture/imaging/pages/cut_page.h"
#include "capture/ui/face/face_engine.h"

namespace
{

constexpr int kPause = 20; // ms between two looks at the cameras

// The face with its surroundings, as on a passport picture.
cv::Rect WithMargin(const cv::Rect &face)
{
    // Grows the face by 40 percent around its centre: 100 by 120 at (100, 80) becomes 140 by 168
    // at (80, 56). Near an edge the result reaches outside the picture; x = 10 would give -10.
    const cv::Size size(int(face.width * 1.4), int(face.height * 1.4));
    return {face.x + face.width / 2 - size.width / 2, face.y + face.height / 2 - size.height / 2,
            size.width, size.height};
}

} // namespace

CLiveDetectInputDataThread::CLiveDetectInputDataThread(QObject *parent, int iCamera1, int iCamera2)
    : QThread(parent), m_iCamera1(iCamera1), m_iCamera2(iCamera2)
{
}

CLiveDetectInputDataThread::~CLiveDetectInputDataThread()
{
    Stop();
}

void CLiveDetectInputDataThread::SetDeviceIdx(int iCamera1, int iCamera2)
{
    // run reads the slots without a lock and must close the same cameras that it opened.
    if (isRunning())
        return;
    m_iCamera1 = iCamera1;
    m_iCamera2 = iCamera2;
}

int CLiveDetectInputDataThread::Start()
{
    if (!CFaceEngine::GetInstance()->IsReady())
        return FACE_NOT_READY;
    if (isRunning())
        return FACE_ALREADY_RUNNING;
    m_pEngine = CFaceEngine::GetInstance().data();
    m_lockLiveImage.lock();
    m_liveImage = cv::Mat();
    m_lockLiveImage.unlock();
    // Flag and state are set before start(); set later, they could overwrite what the new thread
    // has already reported, or show a waiting caller the end of the last run.
    m_bKeepRunning = true;
    m_iState = STATE_OPENING;
    start();
    return 0;
}

void CLiveDetectInputDataThread::Stop()
{
    // The loop sees the flag after its pause at the latest; an opening in progress is finished
    // first. wait() returns at once when the thread isn't running.
    m_bKeepRunning = false;
    wait();
}

cv::Mat CLiveDetectInputDataThread::GetLiveImage(bool bCutFace)
{
    QMutexLocker locker(&m_lockLiveImage);
    if (!m_pEngine)
        return cv::Mat();
    // Asks for the uncut picture, since the cutting below serves both sources. If no face is found
    // in it, the whole picture is returned.
    cv::Mat picture = m_pEngine->GetBestLiveImage(false);
    if (picture.empty())
        picture = m_liveImage.clone();
    cv::Rect face;
    int count = 0;
    std::vector<cv::Mat> cut;
    if (bCutFace && !picture.empty() && m_pEngine->Detect(picture, face, count) == 0)
        CCutPage().CutPage(picture, cut, WithMargin(face));
    return cut.empty() ? picture : cut.front();
}

void CLiveDetectInputDataThread::run()
{
    const QSharedPointer<CVideoManagerBase> cameras = CVideoManagerBase::GetInstance();
    if (!cameras || !OpenCameras(*cameras)) {
        m_iState = CAMERA_NOT_STARTED;
        return;
    }
    // Leaving STATE_OPENING releases the caller that waits in CLiveDetect::Start.
    m_iState = STATE_FEEDING;
    m_iState = FeedFrames(*cameras);
    LogDebug(QString("finished, state:%1").arg(int(m_iState)));
    cameras->CloseDevice(m_iCamera1, false);
    cameras->CloseDevice(m_iCamera2, false);
}

// Both or none.
bool CLiveDetectInputDataThread::OpenCameras(CVideoManagerBase &cameras)
{
    const auto open = [&](int slot) {
        int width = 640, height = 480;
        cameras.SetResolution(slot, width, height, false);
        return cameras.OpenDevice(slot) == 0;
    };
    // Nothing is open yet, so there is nothing to close.
    if (!open(m_iCamera1))
        return false;
    const bool isSecondOpen = open(m_iCamera2);
    // Opening the second one closes the first where only one camera may be open.
    if (isSecondOpen && cameras.GetDeviceStatus(m_iCamera1) == SLOT_OPEN &&
        cameras.GetDeviceStatus(m_iCamera2) == SLOT_OPEN)
        return true;
    LogError(QString("OpenDevice(%1) failed").arg(m_iCamera2));
    cameras.CloseDevice(m_iCamera1, false);
    if (isSecondOpen)
        cameras.CloseDevice(m_iCamera2, false);
    return false;
}

// How it ended.
int CLiveDetectInputDataThread::FeedFrames(CVideoManagerBase &cameras)
{
    ImageBuffer frame1, frame2;
    bool hasPassed = false;
    // A continue also goes through the pause and the test of the flag, so missing frames neither
    // spin the loop nor delay a stop.
    for (; m_bKeepRunning; msleep(kPause)) {
        if (!cameras.GetFrameData(m_iCamera1, frame1) || !cameras.GetFrameData(m_iCamera2, frame2))
            continue;
        cv::Mat picture1 = DecodeFrame(frame1), picture2 = DecodeFrame(frame2);
        if (picture1.empty() || picture2.empty())
            continue;
        // One pass is enough: the short circuit spares the later frames the detection, and they
        // are fed whatever they show.
        hasPassed = hasPassed || PassesFaceCheck(picture1);
        if (!hasPassed)
            continue;
        const int result = m_pEngine->InputData(
            reinterpret_cast<const char *>(picture1.data), picture1.cols, picture1.rows,
            reinterpret_cast<const char *>(picture2.data), picture2.cols, picture2.rows);
        if (result != 0) {
            LogError(QString("Input Live Data Error (%1)").arg(result));
            return FACE_INPUT_REFUSED;
        }
    }
    return STATE_IDLE;
}

bool CLiveDetectInputDataThread::PassesFaceCheck(cv::Mat &picture)
{
    cv::Rect face;
    int count = 0;
    if (m_pEngine->Detect(picture, face, count) != 0) {
        LogDebug("Detect face failed");
        return false;
    }
    // Several faces would leave open whose liveness is decided.
    if (count != 1) {
        LogDebug(QString("there are %1 faces").arg(count));
        return false;
    }
    const int cover = g_bCheckFaceCover ? m_pEngine->CheckFaceCover(picture) : 0;
    if (cover != 0) {
        LogDebug(QString("CheckFaceCover failed(%1)").arg(cover));
        return false;
    }
    QMutexLocker locker(&m_lockLiveImage);
    // A copy with its own pixels, independent of the frame that the loop goes on using.
    m_liveImage = picture.clone();
    return true;
}

/*
 * Runs the engine's liveness decision on a thread of its own and keeps the outcome for callers
 * that poll. With cameras, Start first launches the input thread and waits until it has opened
 * both, then starts the decision; without them, the caller feeds the engine. When the decision
 * falls, run stores it and ends the input thread, so the check is over only once both have
 * finished.
 */
#include "capture/ui/face/live_detect.h"

#include "capture/base/log.h"
#include "capture/camera/manager/video_manager_base.h"
#include "capture/ui/face/face_engine.h"
#include "capture/ui/face/live_input_thread.h"

#include <QElapsedTimer>

namespace
{

enum LiveResult
{
    LIVE = 0,
    LIVE_RUNNING = 1,
    NOT_LIVE = 2
};

constexpr int kLongestCheck = 20; // seconds

} // namespace

CLiveDetect::CLiveDetect(QObject *parent) : QThread(parent), m_iResult(FACE_NO_LIVENESS) {}

CLiveDetect::~CLiveDetect()
{
    Stop();
}

int CLiveDetect::Start(int iCamera1, int iCamera2, int iSeconds)
{
    if (!CFaceEngine::GetInstance()->IsReady())
        return FACE_NOT_READY;
    if (isRunning() || (m_pInputThread && m_pInputThread->isRunning()))
        return FACE_ALREADY_RUNNING;
    if (m_pInputThread)
        m_pInputThread->SetDeviceIdx(iCamera1, iCamera2);
    else
        m_pInputThread = std::make_unique<CLiveDetectInputDataThread>(nullptr, iCamera1, iCamera2);
    if (const int result = m_pInputThread->Start())
        return result;
    // Start of the input thread sets STATE_OPENING before its thread runs, so this can't see the
    // state of an earlier check. Both success and failure leave that state.
    while (m_pInputThread->GetState() == CLiveDetectInputDataThread::STATE_OPENING)
        msleep(1);
    if (m_pInputThread->GetState() == CAMERA_NOT_STARTED)
        return CAMERA_NOT_STARTED;
    // 0 becomes 1 and 45 becomes 20.
    StartDecision(qBound(1, iSeconds, kLongestCheck));
    return 0;
}

int CLiveDetect::StartWithoutDeviceControl(int iSeconds)
{
    if (!CFaceEngine::GetInstance()->IsReady())
        return FACE_NOT_READY;
    if (isRunning())
        return FACE_ALREADY_RUNNING;
    m_pInputThread.reset(); // and with it the picture of an earlier check
    StartDecision(iSeconds);
    return 0;
}

void CLiveDetect::StartDecision(int iSeconds)
{
    m_pEngine = CFaceEngine::GetInstance().data();
    // Everything that run reads or overwrites has to be set before start().
    m_iResult = LIVE_RUNNING;
    m_iTimeout = iSeconds;
    start();
}

// The engine may not have begun to decide when it is told to stop, hence again and again.
void CLiveDetect::Stop()
{
    while (isRunning() && !wait(10))
        m_pEngine->StopLivenessForce();
    // Needed even without a decision, as after cameras that failed to open.
    if (m_pInputThread)
        m_pInputThread->Stop();
}

int CLiveDetect::IsLive() const
{
    // run stores its result before the cameras are closed; until it returns, the answer stays 1.
    return isRunning() ? int(LIVE_RUNNING) : int(m_iResult);
}

int CLiveDetect::IsLive(bool bCutFace, cv::Mat &picture)
{
    // Reported at once, although the decision may still be waiting for frames.
    if (m_pInputThread && m_pInputThread->GetState() == FACE_INPUT_REFUSED)
        return FACE_INPUT_REFUSED;
    if (isRunning() || (m_pInputThread && m_pInputThread->isRunning()))
        return LIVE_RUNNING;
    if (m_pInputThread && m_iResult == LIVE)
        picture = m_pInputThread->GetLiveImage(bCutFace);
    return m_iResult;
}

void CLiveDetect::run()
{
    QElapsedTimer timer;
    timer.start();
    const int result = m_pEngine->LiveDetection(m_iTimeout);
    m_iCostTime = int(timer.elapsed());
    if (result != 0)
        LogError(QString("LiveDetection Error (%1)").arg(result));
    // Any error counts as not living, a timeout included.
    m_iResult = result == 0 ? LIVE : NOT_LIVE;
    if (m_pInputThread)
        m_pInputThread->Stop();
}

#include "capture/ui/face/face_engine.h"

#include "capture/ui/face/face_engine_linux.h"
#include "capture/ui/face/live_detect.h"

#include <QMutex>
#include <QWriteLocker>

QSharedPointer<CFaceEngine> CFaceEngine::pFaceEngine;

QSharedPointer<CFaceEngine> CFaceEngine::GetInstance()
{
    static QMutex mutex;
    QMutexLocker locker(&mutex);
    if (!pFaceEngine)
        pFaceEngine.reset(new CFaceEngineLinux);
    return pFaceEngine;
}

CFaceEngine::CFaceEngine() : m_pLiveDetect(new CLiveDetect(nullptr)) {}

CFaceEngine::~CFaceEngine() = default;

int CFaceEngine::CheckFaceCover(cv::Mat &)
{
    return FACE_NOT_PROVIDED;
}

int CFaceEngine::SetBestLiveImageThreshold(int)
{
    return 0;
}

cv::Mat CFaceEngine::GetBestLiveImage(bool)
{
    return cv::Mat();
}

int CFaceEngine::VerifyFaceFeature(QByteArray &, QByteArray &, int &)
{
    return FACE_NOT_PROVIDED;
}

int CFaceEngine::GetFeature(cv::Mat, QByteArray &)
{
    return FACE_NOT_PROVIDED;
}

// ---- The liveness check

int CFaceEngine::StartLiveDetection(int iCamera1, int iCamera2, int iSeconds)
{
    QWriteLocker locker(&m_lock);
    return m_pLiveDetect->Start(iCamera1, iCamera2, iSeconds);
}

int CFaceEngine::StartLiveDetectionWithoutDeviceControl(int iSeconds)
{
    QWriteLocker locker(&m_lock);
    return m_pLiveDetect->StartWithoutDeviceControl(iSeconds);
}

void CFaceEngine::StopLiveDetection()
{
    QWriteLocker locker(&m_lock);
    m_pLiveDetect->Stop();
}

int CFaceEngine::IsLive(bool bCutFace, cv::Mat &picture)
{
    QWriteLocker locker(&m_lock);
    return m_pLiveDetect->IsLive(bCutFace, picture);
}

int CFaceEngine::IsLive()
{
    return m_pLiveDetect->IsLive();
}

int CFaceEngine::CostTime()
{
    return m_pLiveDetect->CostTime();
}

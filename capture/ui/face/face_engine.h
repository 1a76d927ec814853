#pragma once

#include <QByteArray>
#include <QReadWriteLock>
#include <QSharedPointer>
#include <memory>
#include <opencv2/core.hpp>

class CLiveDetect;

// 0 is success. Other results are those of the libraries behind the engine.
enum FaceResult
{
    FACE_ALREADY_RUNNING = 1,
    FACE_NO_LIBRARY = -15,
    FACE_LIBRARY_INCOMPLETE = -16,
    FACE_NOT_PROVIDED = -98,
    FACE_INPUT_REFUSED = -9187,
    FACE_BAD_INPUT = -9192,
    FACE_BAD_REPLY = -9193,
    FACE_NO_LIVENESS = -9194, // no liveness check, or none was ever started
    FACE_NOT_READY = -9198,
};

// Finds and compares faces, and tells a living person from a picture of one with two cameras. There
// is one engine in the process; Initialize it before the first use.
//
// The liveness check runs on threads of its own, which call the engine. An implementation therefore
// calls StopLiveDetection in its destructor, while it can still answer them.
class CFaceEngine
{
public:
    static QSharedPointer<CFaceEngine> GetInstance();

    CFaceEngine();
    virtual ~CFaceEngine();
    CFaceEngine(const CFaceEngine &) = delete;
    CFaceEngine &operator=(const CFaceEngine &) = delete;

    virtual int Initialize() = 0;
    // The largest face and how many there are.
    virtual int Detect(cv::Mat picture, cv::Rect_<int> &rect, int &iFaceCount) = 0;
    virtual int Detect(unsigned char *pData, int iWidth, int iHeight, int iChannels,
                       cv::Rect_<int> &rect, int &iFaceCount) = 0;
    virtual int DetectMultiFaces(cv::Mat picture, cv::Rect_<int> *pRects, int &iFaceCount) = 0;
    virtual int DetectMultiFaces(unsigned char *pData, int iWidth, int iHeight, int iChannels,
                                 cv::Rect_<int> *pRects, int &iFaceCount) = 0;
    virtual int Verify(cv::Mat picture1, cv::Mat picture2) = 0; // likeness in percent, or an error
    virtual bool IsReady() = 0;

    // For the threads of the liveness check: a frame of each camera, and the decision over them,
    // which takes up to that many seconds.
    virtual int InputData(const char *pData1, int iWidth1, int iHeight1, const char *pData2,
                          int iWidth2, int iHeight2) = 0;
    virtual int LiveDetection(int iSeconds) = 0;
    virtual int StopLivenessForce() = 0;

    virtual int CheckFaceCover(cv::Mat &picture); // 0 when nothing covers the face
    virtual int SetBestLiveImageThreshold(int iThreshold);
    virtual cv::Mat GetBestLiveImage(bool bCutFace);

    // The liveness check. Starting returns once both cameras are open; IsLive answers 1 until the
    // decision is there, then 0 for a living person and 2 for none.
    virtual int StartLiveDetection(int iCamera1, int iCamera2, int iSeconds);
    // The caller hands over the frames with InputData.
    virtual int StartLiveDetectionWithoutDeviceControl(int iSeconds);
    virtual void StopLiveDetection();
    virtual int IsLive(bool bCutFace, cv::Mat &picture); // with the picture that passed
    virtual int IsLive();
    virtual int CostTime(); // of the last decision, in ms; -1 before the first

    virtual int VerifyFaceFeature(QByteArray &feature1, QByteArray &feature2, int &iScore);
    virtual int GetFeature(cv::Mat picture, QByteArray &feature);

protected:
    static QSharedPointer<CFaceEngine> pFaceEngine;

private:
    const std::unique_ptr<CLiveDetect> m_pLiveDetect;
    QReadWriteLock m_lock; // one starts, stops or takes the picture at a time
};

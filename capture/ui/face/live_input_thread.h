#pragma once

#include <QMutex>
#include <QThread>
#include <atomic>
#include <opencv2/core.hpp>

class CFaceEngine;
class CVideoManagerBase;

// Feeds the engine's liveness check with frames of two cameras, from the first frame on that shows
// exactly one face.
class CLiveDetectInputDataThread : public QThread
{
    Q_OBJECT

public:
    enum State // or FACE_INPUT_REFUSED, or CAMERA_NOT_STARTED
    {
        STATE_IDLE = 200,
        STATE_OPENING = 201,
        STATE_FEEDING = 202
    };

    CLiveDetectInputDataThread(QObject *parent, int iCamera1, int iCamera2); // camera slots
    ~CLiveDetectInputDataThread() override;

    void SetDeviceIdx(int iCamera1, int iCamera2); // not while it runs
    int GetState() const { return m_iState; }
    int Start();
    void Stop(); // returns when the cameras are closed
    // The frame with the one face, or a better one of the engine's; on request only the face with a
    // margin around it.
    cv::Mat GetLiveImage(bool bCutFace);

protected:
    void run() override;

private:
    bool OpenCameras(CVideoManagerBase &cameras);
    int FeedFrames(CVideoManagerBase &cameras);
    bool PassesFaceCheck(cv::Mat &picture);

    CFaceEngine *m_pEngine = nullptr; // of the present run; it ends the run before it goes
    std::atomic<bool> m_bKeepRunning{false};
    std::atomic<int> m_iState{STATE_IDLE};
    int m_iCamera1;
    int m_iCamera2;
    QMutex m_lockLiveImage;
    cv::Mat m_liveImage;
};

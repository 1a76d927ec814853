#pragma once

#include <QThread>
#include <atomic>
#include <memory>
#include <opencv2/core.hpp>

class CFaceEngine;
class CLiveDetectInputDataThread;

// The thread that waits for the engine's decision whether a living person stands before the
// cameras, while another one feeds it. The engine owns it and calls all but IsLive() and CostTime()
// one at a time.
class CLiveDetect : public QThread
{
    Q_OBJECT

public:
    explicit CLiveDetect(QObject *parent);
    ~CLiveDetect() override;

    void SetTimeout(int iSeconds) { m_iTimeout = iSeconds; }
    int CostTime() const { return m_iCostTime; }

    int Start(int iCamera1, int iCamera2, int iSeconds);
    int StartWithoutDeviceControl(int iSeconds);
    void Stop(); // returns when both threads have ended
    int IsLive() const;
    int IsLive(bool bCutFace, cv::Mat &picture);

protected:
    void run() override;

private:
    void StartDecision(int iSeconds);

    CFaceEngine *m_pEngine = nullptr; // of the present run; it ends the run before it goes
    std::atomic<int> m_iResult;       // 1 runs, 0 living, 2 not; FaceResult before the first run
    std::unique_ptr<CLiveDetectInputDataThread> m_pInputThread;
    std::atomic<int> m_iTimeout{5};   // seconds
    std::atomic<int> m_iCostTime{-1}; // ms
};

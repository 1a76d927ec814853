#pragma once

#include "capture/ui/mainwindow/auto_capture_thread.h"

#include <QObject>
#include <QTimer>
#include <functional>

class CVideoFrame;

// Says when to capture: at the press of the button, at fixed times, or whenever a new document lies
// under the camera.
class CaptureRun : public QObject
{
    Q_OBJECT

public:
    enum Mode
    {
        SINGLE_SHOT = 0,
        AUTO_CAPTURE = 1,
        TIMING_SHOT = 2
    };

    // How the run reaches what it needs.
    struct Owner
    {
        // Now, this shot or the camera's newest frame; true when that was accepted.
        std::function<bool(Shot)> capture;
        std::function<bool()> isBusy;         // it would be refused now, but not a little later
        std::function<int()> seconds;         // from one timed shot to the next
        std::function<void(QString)> message; // how it stands; empty: nothing to say
    };

    CaptureRun(Owner owner, CVideoFrame *preview);

    int GetMode() const { return m_iMode; }
    void SetMode(int iMode); // ends the run
    bool IsOn() const { return m_bOn; }
    void Begin(); // in the chosen mode; a single shot has no run
    void End();

public slots:
    void Tick(); // a second of a timed run has passed
    void FindNewDocument();
    void FindNoDocument();
    void FindOldDocument();
    void StopWatching(); // the automatic capture's thread has ended

private:
    void ShowMode();
    void CaptureDocuments();
    void TellAutomatic(const QString &news);
    bool IsWatching() const { return m_iMode == AUTO_CAPTURE && m_bOn; }

    const Owner m_owner;
    int m_iMode = SINGLE_SHOT;
    bool m_bOn = false;
    int m_iCount = 0; // captures of this run
    int m_iSecondsLeft = 0;
    QTimer m_timer;
    int m_iFound = 0; // documents that are still to be captured
    QTimer m_waiting; // runs while they can't be
    AutoCaptureThread m_watcher;
};

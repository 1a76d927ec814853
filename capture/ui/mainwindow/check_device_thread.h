#pragma once

#include <QObject>
#include <QThread>

// Looks for cameras in a thread of its own, since that takes long enough to be felt.
// Made, asked and destroyed on the main thread; the destructor waits for a search under way.
class CCheckDeviceThread : public QObject
{
    Q_OBJECT

public:
    CCheckDeviceThread();
    ~CCheckDeviceThread() override;

public slots:
    void on_checkDevice(); // runs in the thread

signals:
    void sg_newDeviceConnected(); // a camera is there
    void sg_checkFinished();      // after every search, behind sg_newDeviceConnected

private:
    // The object lives in its thread, so whoever deletes it must not be that thread: the thread is
    // ended first, and only then is the object gone.
    QThread m_thread;
};

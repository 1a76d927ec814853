#include "capture/pipeline/task_dispatcher.h"

#include <QThread>

void TaskDispatcher::Wake()
{
    QMutexLocker lock(&m_lock);
    ++m_event;
    m_changed.wakeAll();
}

void TaskDispatcher::Stop()
{
    QMutexLocker lock(&m_lock);
    m_stopped = true;
    ++m_event;
    m_changed.wakeAll();
}

bool TaskDispatcher::IsStopped()
{
    QMutexLocker lock(&m_lock);
    return m_stopped;
}

unsigned TaskDispatcher::CurrentEvent()
{
    QMutexLocker lock(&m_lock);
    return m_event;
}

void TaskDispatcher::WaitForNext(unsigned seen)
{
    // An interruption request wakes nobody: it is found by looking now and then.
    constexpr unsigned long kLongestWait = 200; // ms
    QMutexLocker lock(&m_lock);
    if (m_event == seen)
        m_changed.wait(&m_lock, kLongestWait);
    if (QThread::currentThread()->isInterruptionRequested())
        m_stopped = true;
}

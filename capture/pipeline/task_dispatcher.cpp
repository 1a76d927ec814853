#include "capture/pipeline/task_dispatcher.h"

#include <QThread>
#include <chrono>

void TaskDispatcher::Wake()
{
    std::lock_guard<std::mutex> lock(m_lock);
    ++m_event;
    m_changed.notify_all();
}

void TaskDispatcher::Stop()
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_stopped = true;
    ++m_event;
    m_changed.notify_all();
}

bool TaskDispatcher::IsStopped()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_stopped;
}

unsigned TaskDispatcher::CurrentEvent()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_event;
}

void TaskDispatcher::WaitForNext(unsigned seen)
{
    // An interruption request wakes nobody: it is found by looking now and then.
    constexpr std::chrono::milliseconds kLongestWait(200);
    std::unique_lock<std::mutex> lock(m_lock);
    m_changed.wait_for(lock, kLongestWait, [this, seen] { return m_event != seen; });
    if (QThread::currentThread()->isInterruptionRequested())
        m_stopped = true;
}

#include "face/framework/common/yv_thread.h"

#include "face/framework/log/yv_log.h"

#include <boost/make_shared.hpp>
#include <boost/pointer_cast.hpp>

CYvThread::~CYvThread()
{
    CYvThread::Stop();
    if (m_pThread)
        m_pThread->detach();
}

// The status is set here and not by the new thread: a Stop that comes before the thread has begun
// would be overwritten.
int CYvThread::Start()
{
    YvThreadPtr self = shared_from_this();
    const EYvThreadStatus before = m_bStatus.exchange(YvThread_Running);
    try {
        // Boost keeps the function as long as its thread object, which this object owns: the
        // pointer has to leave it, or both would live for ever.
        const auto thread = boost::make_shared<boost::thread>(
            [self = std::move(self)]() mutable { ThreadFunc(std::move(self)); });
        if (m_pThread)
            m_pThread->detach();
        m_pThread = thread;
    } catch (...) {
        m_bStatus = before;
        throw;
    }
    return 0;
}

void ThreadFunc(YvThreadPtr pThread)
{
    pThread->RunToEnd();
}

void CYvThread::ThreadEntity()
{
    m_bStatus = YvThread_Running;
    RunToEnd();
}

void CYvThread::RunToEnd()
{
    Run();
    m_bStatus = YvThread_Exited;
}

void CYvThread::Run()
{
    YV_LOG("CYvThread::Run, Exiting...");
    m_bStatus = YvThread_Stopping;
}

void CYvThread::Stop()
{
    EYvThreadStatus running = YvThread_Running;
    m_bStatus.compare_exchange_strong(running, YvThread_Stopping);
}

void CYvThread::WaitThreadDone()
{
    if (m_pThread && m_pThread->joinable())
        m_pThread->join();
}

void CYvThread::WaitThreadStopped()
{
    while (m_bStatus != YvThread_Init && m_bStatus != YvThread_Exited)
        boost::this_thread::sleep_for(boost::chrono::milliseconds(10));
}

YvThreadPtr CYvThread::shared_from_this()
{
    return boost::dynamic_pointer_cast<CYvThread>(CYvSharedFromThis::shared_from_this());
}

int CYvThreadGroup::Start()
{
    for (const YvThreadPtr &thread : m_vThreads)
        thread->Start();
    m_bIsRunning = true;
    return 0;
}

void CYvThreadGroup::Stop()
{
    if (!m_bIsRunning.exchange(false))
        return;
    for (const YvThreadPtr &thread : m_vThreads)
        thread->Stop();
}

void CYvThreadGroup::GetThread(int index, YvThreadPtr &pThread) const
{
    if (index >= 0 && index < GetThreadNum())
        pThread = m_vThreads[size_t(index)];
}

void CYvThreadGroup::WaitAllThreadDone()
{
    for (const YvThreadPtr &thread : m_vThreads)
        thread->WaitThreadDone();
}

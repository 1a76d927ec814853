#pragma once

#include "face/framework/common/yv_shared_from_this.h"

#include <atomic>
#include <boost/noncopyable.hpp>
#include <boost/thread/thread.hpp>
#include <string>
#include <vector>

class CYvThread;
using YvThreadPtr = boost::shared_ptr<CYvThread>;

enum EYvThreadStatus
{
    YvThread_Init = 0,
    YvThread_Running = 1,
    YvThread_Stopping = 2,
    YvThread_Exited = 3,
};

// An object with a thread of its own. A subclass overrides Run with a loop that ends when IsRunning
// turns false; Stop only asks for that. The thread shares the object, which therefore has to be
// owned by a shared pointer, and lives until the thread ends.
//
// Init -> Start -> Running -> Stop -> Stopping -> Run returns -> Exited -> Start -> ...
class CYvThread : boost::noncopyable, public virtual CYvSharedFromThis
{
public:
    CYvThread() = default;
    ~CYvThread() override; // waits for nobody

    virtual int Start();
    virtual void Run();
    virtual void Stop();
    virtual void WaitThreadDone(); // joins the thread, if there is one
    virtual void WaitThreadStopped();

    bool IsExited() const { return m_bStatus == YvThread_Exited; }
    bool IsRunning() const { return m_bStatus == YvThread_Running; }
    void ThreadEntity(); // runs it on the caller's thread
    YvThreadPtr shared_from_this();

private:
    friend void ThreadFunc(YvThreadPtr pThread);
    void RunToEnd();

protected:
    std::atomic<EYvThreadStatus> m_bStatus{YvThread_Init};
    boost::shared_ptr<boost::thread> m_pThread;
};

void ThreadFunc(YvThreadPtr pThread);

// Several of them, to be started, stopped and awaited together. Threads are added before the start.
class CYvThreadGroup : boost::noncopyable
{
public:
    CYvThreadGroup() = default;
    explicit CYvThreadGroup(const char *name) : m_strThreadGroupName(name) {}
    virtual ~CYvThreadGroup() { CYvThreadGroup::Stop(); }

    virtual int Start();
    virtual void Stop();

    void AddThread(const YvThreadPtr &pThread) { m_vThreads.push_back(pThread); }
    void GetThread(int index, YvThreadPtr &pThread) const; // leaves it alone for a bad index
    int GetThreadNum() const { return int(m_vThreads.size()); }
    std::string name() const { return m_strThreadGroupName; }
    void WaitAllThreadDone();

private:
    std::atomic<bool> m_bIsRunning{false};
    std::string m_strThreadGroupName;
    std::vector<YvThreadPtr> m_vThreads;
};

#pragma once

#include "face/framework/common/yv_shared_from_this.h"
#include "face/framework/common/yv_thread.h"

#include <atomic>
#include <boost/asio/deadline_timer.hpp>
#include <boost/asio/io_service.hpp>
#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <boost/noncopyable.hpp>
#include <boost/weak_ptr.hpp>
#include <map>
#include <mutex>

class CYvTimerHandle;
class CYvTimerImpl;
class CYvTimerMgr;

using PTime = boost::posix_time::ptime; // always UTC
using IOService = boost::asio::io_service;
using IOServiceTimer = boost::asio::basic_deadline_timer<PTime>;
using YvTimerHandlePtr = boost::shared_ptr<CYvTimerHandle>;
using YvTimerImplPtr = boost::shared_ptr<CYvTimerImpl>;
using YvTimerMgrPtr = boost::shared_ptr<CYvTimerMgr>;

enum ETimerType
{
    TIMER_ONCE = 0,
    TIMER_LOOP = 1,
};

// What a timer calls.
class CYvTimerHandle
{
public:
    virtual ~CYvTimerHandle() = default;
    virtual void OnTime(void *pArg) = 0;
};

// Calls handles at their times. The manager owns its timers and has to be owned by a shared
// pointer. Callbacks run on the thread that drives it, and may register and cancel timers. With
// locks any thread may, without them only that one.
class CYvTimerMgr : boost::noncopyable, public virtual CYvSharedFromThis
{
public:
    explicit CYvTimerMgr(bool bUsingMutex) : m_bUsingMutex(bUsingMutex) {}

    // The first call comes one interval after the start time. Gives the timer's id, or -1.
    long registerTimer(YvTimerHandlePtr handle, ETimerType type, void *arg, int millSeconds,
                       PTime startTime);
    void cancelTimer(long &timerID); // turns the id into -1
    void cancelAllTimers();
    void driverTimer(); // makes the calls that are due, without waiting

    IOService &ioService() { return m_ioService; }
    bool bUsingMutex() const { return m_bUsingMutex; }
    YvTimerMgrPtr shared_from_this();

protected:
    std::unique_lock<std::recursive_mutex> Lock(std::recursive_mutex &mutex) const;

    IOService m_ioService;

private:
    friend class CYvTimerImpl;

    long NextTimerID();

    std::map<long, YvTimerImplPtr> m_mapTimerInfo;
    long m_lPreTimerID = 0;
    std::recursive_mutex m_mutex; // taken before those of the timers
    const bool m_bUsingMutex;
};

// A manager that drives itself on a thread of its own, once: stopped, it stays so.
class CYvTimerThread : public CYvTimerMgr, public CYvThread
{
public:
    CYvTimerThread() : CYvTimerMgr(true) {}

    int Start() override { return CYvThread::Start(); }
    void Run() override;
    void Stop() override;
    boost::shared_ptr<CYvTimerThread> shared_from_this();
};

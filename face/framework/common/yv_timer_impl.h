#pragma once

#include "face/framework/common/yv_timer.h"

// One registered timer. Only its manager's map owns it: neither the manager, to which it points
// back, nor a wait that is still queued keeps it alive.
class CYvTimerImpl : boost::noncopyable, public boost::enable_shared_from_this<CYvTimerImpl>
{
public:
    CYvTimerImpl(YvTimerHandlePtr handle, ETimerType type, int millSeconds, void *pArg,
                 const YvTimerMgrPtr &timerMgr, long lTimerID);
    virtual ~CYvTimerImpl() { cancel(); }

    void update(PTime startTime); // sets it, for one interval after that time
    void cancel();
    void timeOut(const boost::system::error_code &error);

private:
    void Call();

    const YvTimerHandlePtr m_pHandle;
    const ETimerType m_TimerType;
    const int m_millSeconds;
    void *const m_pArg;
    const boost::weak_ptr<CYvTimerMgr> m_timerMgr;
    const bool m_bUsingMutex;
    IOServiceTimer m_deadlineTimer;
    long m_lTimerID;
    std::recursive_mutex m_mutex; // for setting and cancelling
    std::atomic<bool> m_bRunning{true};
};

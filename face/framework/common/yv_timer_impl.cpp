#include "face/framework/common/yv_timer_impl.h"

#include "face/framework/log/yv_log.h"

#include <boost/asio/error.hpp>
#include <boost/date_time/posix_time/posix_time.hpp>

CYvTimerImpl::CYvTimerImpl(YvTimerHandlePtr handle, ETimerType type, int millSeconds, void *pArg,
                           const YvTimerMgrPtr &timerMgr, long lTimerID)
    : m_pHandle(handle),
      m_TimerType(type),
      m_millSeconds(millSeconds),
      m_pArg(pArg),
      m_timerMgr(timerMgr),
      m_bUsingMutex(timerMgr->bUsingMutex()),
      m_deadlineTimer(timerMgr->ioService()),
      m_lTimerID(lTimerID)
{
}

void CYvTimerImpl::update(PTime startTime)
{
    std::unique_lock<std::recursive_mutex> lock(m_mutex, std::defer_lock);
    if (m_bUsingMutex)
        lock.lock();
    if (!m_bRunning)
        return;
    m_deadlineTimer.expires_at(startTime + boost::posix_time::milliseconds(m_millSeconds));
    m_deadlineTimer.async_wait([timer = boost::weak_ptr<CYvTimerImpl>(shared_from_this())](
                                   const boost::system::error_code &error) {
        if (const YvTimerImplPtr self = timer.lock())
            self->timeOut(error);
    });
}

void CYvTimerImpl::cancel()
{
    std::unique_lock<std::recursive_mutex> lock(m_mutex, std::defer_lock);
    if (m_bUsingMutex)
        lock.lock();
    if (!m_bRunning.exchange(false))
        return;
    boost::system::error_code ignored;
    m_deadlineTimer.cancel(ignored);
}

void CYvTimerImpl::timeOut(const boost::system::error_code &error)
{
    if (!m_bRunning)
        return;
    const PTime now = boost::posix_time::microsec_clock::universal_time();
    if (error == boost::asio::error::operation_aborted) {
        YV_LOG("[CYvTimerImpl::timeOut]Timer(%ld) has been cancelled!", m_lTimerID);
        return;
    }
    Call();
    if (m_TimerType == TIMER_LOOP)
        update(now);
    else if (const YvTimerMgrPtr manager = m_timerMgr.lock())
        manager->cancelTimer(m_lTimerID);
}

// An error of the handle must not end the thread that serves all timers.
void CYvTimerImpl::Call()
{
    try {
        m_pHandle->OnTime(m_pArg);
    } catch (const std::exception &error) {
        YV_LOG("std exception: %s", error.what());
    }
}

#include "face/framework/common/yv_timer.h"

#include "face/framework/common/yv_timer_impl.h"
#include "face/framework/log/yv_log.h"

#include <boost/make_shared.hpp>
#include <boost/pointer_cast.hpp>
#include <limits>

std::unique_lock<std::recursive_mutex> CYvTimerMgr::Lock(std::recursive_mutex &mutex) const
{
    return m_bUsingMutex ? std::unique_lock(mutex) : std::unique_lock(mutex, std::defer_lock);
}

YvTimerMgrPtr CYvTimerMgr::shared_from_this()
{
    return boost::dynamic_pointer_cast<CYvTimerMgr>(CYvSharedFromThis::shared_from_this());
}

long CYvTimerMgr::NextTimerID()
{
    do {
        m_lPreTimerID = m_lPreTimerID == std::numeric_limits<long>::max() ? 1 : m_lPreTimerID + 1;
    } while (m_mapTimerInfo.count(m_lPreTimerID) != 0);
    return m_lPreTimerID;
}

long CYvTimerMgr::registerTimer(YvTimerHandlePtr handle, ETimerType type, void *arg,
                                int millSeconds, PTime startTime)
{
    const auto lock = Lock(m_mutex);
    const long id = NextTimerID();
    try {
        const auto timer = boost::make_shared<CYvTimerImpl>(handle, type, millSeconds, arg,
                                                            shared_from_this(), id);
        timer->update(startTime);
        m_mapTimerInfo[id] = timer;
        return id;
    } catch (const std::exception &error) {
        m_mapTimerInfo.erase(id);
        YV_LOG("std exception: %s", error.what());
        return -1;
    }
}

void CYvTimerMgr::cancelTimer(long &timerID)
{
    const auto lock = Lock(m_mutex);
    const auto found = m_mapTimerInfo.find(timerID);
    if (found == m_mapTimerInfo.end()) {
        if (CYvLogImpl::m_YvLogLevel > 0)
            YV_LOG("[CYvTimerMgr::cancelTimer]Unable to find the timer id(%ld)", timerID);
        return;
    }
    // The id may be a member of the timer, which goes with the last of these.
    const YvTimerImplPtr timer = found->second;
    timer->cancel();
    m_mapTimerInfo.erase(found);
    timerID = -1;
}

void CYvTimerMgr::cancelAllTimers()
{
    const auto lock = Lock(m_mutex);
    const std::map<long, YvTimerImplPtr> timers = std::move(m_mapTimerInfo);
    m_mapTimerInfo.clear();
    for (const auto &[id, timer] : timers)
        timer->cancel();
}

void CYvTimerMgr::driverTimer()
{
    m_ioService.poll();
    if (m_ioService.stopped()) // it ran out of work, and would stay deaf for new timers
        m_ioService.restart();
}

boost::shared_ptr<CYvTimerThread> CYvTimerThread::shared_from_this()
{
    return boost::dynamic_pointer_cast<CYvTimerThread>(CYvSharedFromThis::shared_from_this());
}

void CYvTimerThread::Run()
{
    while (IsRunning() && !m_ioService.stopped()) {
        const boost::asio::io_service::work work(m_ioService);
        m_ioService.run();
    }
}

void CYvTimerThread::Stop()
{
    m_ioService.stop();
    CYvThread::Stop();
}

// The thread that looks after the trees.
#include "face/framework/imagelog/yv_file_rotate.h"

#include "face/framework/log/yv_log.h"

#include <boost/date_time/c_local_time_adjustor.hpp>
#include <boost/date_time/posix_time/posix_time.hpp>
#include <boost/filesystem/operations.hpp>
#include <boost/make_shared.hpp>
#include <boost/pointer_cast.hpp>

namespace fs = boost::filesystem;
namespace pt = boost::posix_time;

namespace
{

constexpr int kDayMs = 24 * 60 * 60 * 1000;

// The last time that the hour began, in UTC.
PTime LastStartOf(int hour)
{
    const PTime now = pt::second_clock::local_time();
    PTime start(now.date(), pt::hours(hour));
    if (now.time_of_day().hours() < hour)
        start -= pt::hours(24);
    const PTime asUtc = boost::date_time::c_local_adjustor<PTime>::utc_to_local(start);
    return start - (asUtc - start);
}

} // namespace

YvFileRotateThreadPtr CYvFileRotateThread::Instance()
{
    const std::lock_guard<std::mutex> lock(m_instanceLock);
    if (!m_pInstance)
        m_pInstance = boost::make_shared<CYvFileRotateThread>();
    return m_pInstance;
}

void CYvFileRotateThread::Destory()
{
    YvFileRotateThreadPtr instance;
    {
        const std::lock_guard<std::mutex> lock(m_instanceLock);
        instance = m_pInstance;
    }
    if (!instance)
        return;
    instance->Stop();
    if (instance->m_pThread)
        instance->WaitThreadDone();
    instance->cancelAllTimers(); // they call, and hold, this object
    const std::lock_guard<std::mutex> lock(m_instanceLock);
    m_pInstance.reset();
}

YvFileRotateThreadPtr CYvFileRotateThread::shared_from_this()
{
    return boost::dynamic_pointer_cast<CYvFileRotateThread>(CYvSharedFromThis::shared_from_this());
}

void CYvFileRotateThread::CreateTask(const std::string &strLabel, const std::string &strLogDir,
                                     int iDateLabel, int iClock, int iMaxSaveDay,
                                     int64_t lMaxDirSize)
{
    const auto task = boost::make_shared<CYvFileRotateInfo>(strLabel, strLogDir, iDateLabel, iClock,
                                                            iMaxSaveDay, lMaxDirSize);
    long id = 0;
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        id = ++m_lLastRotateID;
        m_mapFileRotateInfo[id] = task;
        task->SetTimerID(registerTimer(shared_from_this(), TIMER_LOOP, reinterpret_cast<void *>(id),
                                       kDayMs, LastStartOf(iClock)));
    }
    YV_LOG("[CYvFileRotateThread::createTask]strLogDir=%s, iDateLabel=%d, iClock=%d, rotateId=%d",
           strLogDir.c_str(), iDateLabel, iClock, int(id));
}

void CYvFileRotateThread::Run()
{
    ScanDir();
    CYvTimerThread::Run();
}

void CYvFileRotateThread::ScanDir()
{
    const std::lock_guard<std::mutex> lock(m_lock);
    m_bScaning = true;
    int counts = 0;
    for (const auto &[id, task] : m_mapFileRotateInfo) {
        try {
            if (IsRunning())
                task->ScanDir(counts);
        } catch (const std::exception &error) {
            YV_LOG("[CYvFileRotateThread::ScanDir]Catch std exception: %s", error.what());
        }
    }
    m_bScaning = false;
}

void CYvFileRotateThread::AddFile(const std::string &strLabel, const fs::path &filepath,
                                  const fs::path &datePath)
{
    if (m_bScaning) // counts it
        return;
    boost::system::error_code error;
    const uint64_t size = fs::file_size(filepath, error);
    if (error)
        return;
    try {
        const std::lock_guard<std::mutex> lock(m_lock);
        for (const auto &[id, task] : m_mapFileRotateInfo) {
            if (task->GetLabel() == strLabel) {
                task->AddFile(size, datePath);
                break;
            }
        }
    } catch (const std::exception &failure) {
        YV_LOG("[CYvFileRotateThread::AddFile]Catch std exception: %s", failure.what());
    }
}

void CYvFileRotateThread::OnTime(void *pArg)
{
    const long id = reinterpret_cast<long>(pArg);
    try {
        const std::lock_guard<std::mutex> lock(m_lock);
        const auto found = m_mapFileRotateInfo.find(id);
        if (found == m_mapFileRotateInfo.end())
            YV_LOG("[CYvFileRotateThread::OnTime]failed to find the rotateId[%ld]", id);
        else
            found->second->CheckDate();
    } catch (const std::exception &error) {
        YV_LOG("[CYvFileRotateThread::OnTime]Catch std exception: %s", error.what());
    }
}

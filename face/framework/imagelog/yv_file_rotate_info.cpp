// The trees and their dates.
#include "face/framework/common/yv_util.h"
#include "face/framework/imagelog/date_folder.h"
#include "face/framework/imagelog/yv_file_rotate.h"
#include "face/framework/log/yv_log.h"

#include <algorithm>
#include <boost/date_time/gregorian/gregorian.hpp>
#include <boost/filesystem/operations.hpp>
#include <boost/make_shared.hpp>

namespace fs = boost::filesystem;

namespace
{

constexpr int kEntriesBetweenPauses = 10000;
constexpr int kPauseMs = 10;

bool IsRunning()
{
    return CYvFileRotateThread::Instance()->IsRunning();
}

// Calls visit with the size of each file below the folder until that answers false. Throws when a
// folder can't be read.
template <typename Visit>
void VisitFiles(const fs::path &folder, const Visit &visit)
{
    for (const fs::directory_entry &entry : fs::recursive_directory_iterator(folder)) {
        boost::system::error_code error;
        const bool isFile = fs::is_regular_file(entry.path(), error);
        const uint64_t size = isFile ? fs::file_size(entry.path(), error) : 0;
        if (!visit(error ? 0 : size))
            return;
    }
}

} // namespace

// ---- One date

uint64_t CYvDateDirInfo::ScanDir(int &iCounts)
{
    m_lTotalFileSize = 0;
    for (const fs::path &dir : m_vDirs) {
        uint64_t size = 0;
        try {
            VisitFiles(dir, [&](uint64_t fileSize) {
                size += fileSize;
                if (++iCounts >= kEntriesBetweenPauses) { // leaves the disk to others
                    CYvUtil::SleepMs(kPauseMs);
                    iCounts = 0;
                }
                return IsRunning();
            });
        } catch (const std::exception &error) {
            YV_LOG("[CYvDateDirInfo::ScanDir]Catch std exception: %s", error.what());
        }
        if (CYvLogImpl::m_YvLogLevel > 0)
            YV_LOG("[CYvDateDirInfo::ScanDir]dir=%s, totalSize=%llu", dir.c_str(),
                   static_cast<unsigned long long>(size));
        m_lTotalFileSize += size;
    }
    return m_lTotalFileSize;
}

uint64_t CYvDateDirInfo::AddFile(uint64_t lFileSize, const fs::path &datePath)
{
    uint64_t added = lFileSize;
    if (std::find(m_vDirs.begin(), m_vDirs.end(), datePath) == m_vDirs.end()) {
        m_vDirs.push_back(datePath);
        added = 0;
        try {
            VisitFiles(datePath, [&](uint64_t size) {
                added += size;
                return true;
            });
        } catch (const std::exception &error) {
            YV_LOG("[CYvDateDirInfo::AddFile]Catch std exception: %s", error.what());
        }
    }
    m_lTotalFileSize += added;
    return added;
}

uint64_t CYvDateDirInfo::Remove()
{
    for (const fs::path &dir : m_vDirs) {
        YV_LOG("Remove directory[%s]", dir.c_str());
        RemoveDateFolder(dir);
    }
    return m_lTotalFileSize;
}

// ---- One tree

CYvFileRotateInfo::CYvFileRotateInfo(const std::string &strLabel, const std::string &strLogDir,
                                     int iDateLable, int iCheckClock, int iMaxSaveDay,
                                     int64_t lMaxDirSize)
    : m_strLabel(strLabel),
      m_strLogDir(strLogDir),
      m_iDateLable(iDateLable),
      m_iCheckClock(iCheckClock),
      m_iMaxSaveDay(iMaxSaveDay),
      m_lMaxDirSize(uint64_t(lMaxDirSize))
{
}

bool CYvFileRotateInfo::IsExpired(const boost::gregorian::date &date) const
{
    return date + boost::gregorian::days(m_iMaxSaveDay) < boost::gregorian::day_clock::local_day();
}

void CYvFileRotateInfo::ScanDir(int &iCounts)
{
    m_mapDateDirInfo.clear();
    m_lTotalSize = 0;
    for (const fs::path &folder : FoldersAboveDates())
        ScanDateFolder(folder);
    for (const auto &[date, info] : m_mapDateDirInfo)
        if (IsRunning())
            m_lTotalSize += info->ScanDir(iCounts);
}

// Those at the level above the date folders.
std::vector<fs::path> CYvFileRotateInfo::FoldersAboveDates() const
{
    std::vector<fs::path> folders;
    if (m_iDateLable > 0 && fs::is_directory(m_strLogDir))
        folders.push_back(m_strLogDir);
    for (int level = 1; level < m_iDateLable; ++level) {
        std::vector<fs::path> next;
        for (const fs::path &folder : folders) {
            for (const fs::directory_entry &entry : fs::directory_iterator(folder)) {
                if (!IsRunning())
                    return {};
                if (fs::is_directory(entry.symlink_status()))
                    next.push_back(entry.path());
                else if (CYvLogImpl::m_YvLogLevel > 0)
                    YV_LOG("[CYvFileRotateInfo::ScanDir]%s is not a directory, ingnore it...",
                           entry.path().c_str());
            }
        }
        folders = std::move(next);
    }
    return folders;
}

void CYvFileRotateInfo::ScanDateFolder(const fs::path &folder)
{
    // The list first: folders are deleted while it is gone through.
    const std::vector<fs::directory_entry> entries(fs::directory_iterator(folder),
                                                   fs::directory_iterator{});
    for (const fs::directory_entry &entry : entries) {
        if (!IsRunning())
            return;
        const auto date = DateOf(entry.path());
        if (!date || !fs::is_directory(entry.symlink_status())) {
            YV_LOG("[CYvFileRotateInfo::ScanDir]%s is not a directory named by date, leave it",
                   entry.path().c_str());
        } else if (IsExpired(*date)) {
            YV_LOG("[CYvFileRotateInfo::ScanDir]%s is an expired directory[maxSaveDay=%d], remove "
                   "it...",
                   entry.path().c_str(), m_iMaxSaveDay);
            RemoveDateFolder(entry.path());
        } else {
            auto &info = m_mapDateDirInfo[*date];
            if (!info)
                info = boost::make_shared<CYvDateDirInfo>();
            info->AddDateDir(entry.path());
        }
    }
}

void CYvFileRotateInfo::AddFile(uint64_t lFileSize, const fs::path &datePath)
{
    const auto date = DateOf(datePath);
    if (!date)
        return;
    auto &info = m_mapDateDirInfo[*date];
    if (!info)
        info = boost::make_shared<CYvDateDirInfo>();
    m_lTotalSize += info->AddFile(lFileSize, datePath);
    CheckSize();
}

void CYvFileRotateInfo::RemoveOldest()
{
    const auto oldest = m_mapDateDirInfo.begin();
    m_lTotalSize -= std::min(m_lTotalSize, oldest->second->Remove());
    m_mapDateDirInfo.erase(oldest);
}

void CYvFileRotateInfo::CheckSize()
{
    while (m_lTotalSize >> 20 >= m_lMaxDirSize && !m_mapDateDirInfo.empty())
        RemoveOldest();
}

void CYvFileRotateInfo::CheckDate()
{
    YV_LOG("[CYvFileRotateInfo::CheckDate]logDir[%s], maxSaveDay[%d]", m_strLogDir.c_str(),
           m_iMaxSaveDay);
    while (!m_mapDateDirInfo.empty() && IsExpired(m_mapDateDirInfo.begin()->first))
        RemoveOldest();
}

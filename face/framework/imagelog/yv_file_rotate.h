#pragma once

#include "face/framework/common/yv_timer.h"

#include <boost/date_time/gregorian/gregorian_types.hpp>
#include <boost/filesystem/path.hpp>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

// Keeps trees of logged files from growing without bound. At a fixed depth below its root each tree
// has folders that are named by a date (2024-03-05); those that are too old go, and the oldest when
// the tree is too large.
//
// Only real folders whose whole name is a date are ever deleted: the root is a setting, and may be
// somebody's home.

// The folders of one date.
class CYvDateDirInfo
{
public:
    void AddDateDir(const boost::filesystem::path &dir) { m_vDirs.push_back(dir); }
    // These give the bytes that the date has, or has got.
    uint64_t ScanDir(int &iCounts);
    uint64_t AddFile(uint64_t lFileSize, const boost::filesystem::path &datePath);
    uint64_t Remove();

private:
    std::vector<boost::filesystem::path> m_vDirs;
    uint64_t m_lTotalFileSize = 0;
};

// One tree. Its thread's lock guards it.
class CYvFileRotateInfo
{
public:
    CYvFileRotateInfo(const std::string &strLabel, const std::string &strLogDir, int iDateLable,
                      int iCheckClock, int iMaxSaveDay, int64_t lMaxDirSize);

    void ScanDir(int &iCounts);
    void AddFile(uint64_t lFileSize, const boost::filesystem::path &datePath);
    void CheckSize();
    void CheckDate();
    void SetTimerID(long lTimerID) { m_lTimerID = lTimerID; }
    std::string GetLabel() const { return m_strLabel; }

private:
    using DateDirs = std::map<boost::gregorian::date, boost::shared_ptr<CYvDateDirInfo>>;

    std::vector<boost::filesystem::path> FoldersAboveDates() const;
    void ScanDateFolder(const boost::filesystem::path &folder);
    bool IsExpired(const boost::gregorian::date &date) const;
    void RemoveOldest();

    const std::string m_strLabel; // by which files are reported
    const std::string m_strLogDir;
    const int m_iDateLable;       // depth of the date folders; 1 for those in the root itself
    const int m_iCheckClock;      // hour of the daily check
    const int m_iMaxSaveDay;      // so many days after its date a folder stays
    const uint64_t m_lMaxDirSize; // MiB
    DateDirs m_mapDateDirInfo;
    long m_lTimerID = -1;
    uint64_t m_lTotalSize = 0;
};

class CYvFileRotateThread;
using YvFileRotateThreadPtr = boost::shared_ptr<CYvFileRotateThread>;

// Looks after all trees, on a thread of its own. Add the trees, then start it: it scans them once,
// afterwards it learns of new files from those who write them, and looks at the dates once a day.
// Destory it before the library that holds it is unloaded.
class CYvFileRotateThread : public CYvTimerThread, public CYvTimerHandle
{
public:
    static YvFileRotateThreadPtr Instance();
    static void Destory(); // returns when the thread has ended

    // The size is in MiB. With 0 each file goes with its date as soon as it is reported.
    void CreateTask(const std::string &strLabel, const std::string &strLogDir, int iDateLabel,
                    int iClock, int iMaxSaveDay, int64_t lMaxDirSize);
    // datePath is the date folder that holds the file.
    void AddFile(const std::string &strLabel, const boost::filesystem::path &filepath,
                 const boost::filesystem::path &datePath);
    void ScanDir();

    void OnTime(void *pArg) override;
    void Run() override;
    YvFileRotateThreadPtr shared_from_this();

private:
    static inline YvFileRotateThreadPtr m_pInstance;
    static inline std::mutex m_instanceLock;

    std::atomic<bool> m_bScaning{false};
    std::mutex m_lock;
    long m_lLastRotateID = 0;
    std::map<long, boost::shared_ptr<CYvFileRotateInfo>> m_mapFileRotateInfo;
};

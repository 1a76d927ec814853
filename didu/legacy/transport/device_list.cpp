#include "didu/legacy/transport/device_list.h"

#include "common/file_descriptor.h"
#include "didu/legacy/transport/didu_sc.h"
#include "didu/shared/shared_file.h"
#include "didu/shared/unlock_at_end_linux.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <sys/shm.h>

namespace
{

constexpr key_t kSegmentKey = 0x3A59;
using Records = std::array<DIDU_INFO, kScMostKeys>;

std::mutex ukeysc_info_mutex;
Records g_pDIduInfo{}; // this process's copy, guarded by the mutex

// Any program can write the segment: texts in it may lack their end.
void CloseTexts(Records &records)
{
    for (DIDU_INFO &record : records) {
        record.szDevicePath[sizeof record.szDevicePath - 1] = 0;
        record.szKeyName[sizeof record.szKeyName - 1] = 0;
    }
}

class Segment
{
public:
    explicit Segment(int flags)
    {
        const int id = shmget(kSegmentKey, sizeof(Records), 0666 | flags);
        void *const memory = id < 0 ? reinterpret_cast<void *>(-1) : shmat(id, nullptr, 0);
        if (memory != reinterpret_cast<void *>(-1))
            m_records = static_cast<Records *>(memory);
    }
    ~Segment()
    {
        if (m_records)
            shmdt(m_records);
    }
    Segment(const Segment &) = delete;
    Segment &operator=(const Segment &) = delete;

    void Read() const
    {
        if (!m_records)
            return;
        memcpy(&g_pDIduInfo, m_records, sizeof(Records));
        CloseTexts(g_pDIduInfo);
    }
    void Write() const
    {
        if (m_records)
            memcpy(m_records, &g_pDIduInfo, sizeof(Records));
    }

private:
    Records *m_records = nullptr;
};

// One process at a time changes the list. Without the lock a listing may lose what another one
// changes at the same moment; the next listing mends that.
class ListLock
{
public:
    ListLock() : m_file(OpenSharedFile("didu-older-keys.lock", [](int) { return true; }))
    {
        while (m_file.IsOpen() && flock(m_file, LOCK_EX) != 0 && errno == EINTR) {
        }
    }

private:
    const FileDescriptor m_file;
    const UnlockAtEnd m_unlock{m_file};
};

bool IsTaken(const DIDU_INFO &record)
{
    return record.ulIndex != 0 && *record.szDevicePath != 0;
}

// Another key may have come to the same node.
bool IsSame(const DIDU_INFO &one, const DIDU_INFO &other)
{
    return strcmp(one.szDevicePath, other.szDevicePath) == 0 && one.ulDevType == other.ulDevType &&
           one.bitLen == other.bitLen && one.ulProtocolType == other.ulProtocolType;
}

void SaveDIduInfo(const DIDU_INFO &key)
{
    const auto place = std::find_if(g_pDIduInfo.begin(), g_pDIduInfo.end(),
                                    [](const DIDU_INFO &record) { return record.ulIndex == 0; });
    if (place == g_pDIduInfo.end())
        return;
    *place = key;
    place->ulIndex = static_cast<uint64_t>(place - g_pDIduInfo.begin()) + 1;
    snprintf(place->szKeyName, sizeof place->szKeyName, "%.20s%02d", key.szKeyName,
             static_cast<int>(place->ulIndex));
}

// Where nodes answer, each key with a disk has one. It may have been seen over USB before that
// came, and nobody searches there any more.
bool IsSearched(const DIDU_INFO &record, Search search, bool isAnyFound)
{
    if (search == Search::Usb)
        return record.ulProtocolType != kScsiNode;
    return record.ulProtocolType == kScsiNode ||
           (record.ulProtocolType == kUsbBulkOnly && isAnyFound);
}

} // namespace

void MergeDIduInfo(const std::vector<DIDU_INFO> &found, Search search)
{
    const std::lock_guard<std::mutex> guard(ukeysc_info_mutex);
    const ListLock lock;
    const Segment segment(IPC_CREAT); // a new one is full of zeros
    segment.Read();
    const auto isListed = [](const auto &list, const DIDU_INFO &key) {
        return std::any_of(list.begin(), list.end(),
                           [&](const DIDU_INFO &other) { return IsSame(key, other); });
    };
    for (DIDU_INFO &record : g_pDIduInfo)
        if (IsTaken(record) && IsSearched(record, search, !found.empty()) &&
            !isListed(found, record))
            record = {};
    for (const DIDU_INFO &key : found)
        if (!isListed(g_pDIduInfo, key))
            SaveDIduInfo(key);
    segment.Write();
}

std::string GetAllDevs(unsigned long &number)
{
    const std::lock_guard<std::mutex> guard(ukeysc_info_mutex);
    std::string names;
    number = 0;
    for (const DIDU_INFO &record : g_pDIduInfo) {
        if (record.ulIndex == 0 || *record.szKeyName == 0)
            continue;
        names.append(record.szKeyName).push_back('\0');
        ++number;
    }
    names.push_back('\0');
    return names;
}

bool GetDIduInfo(const char *name, DIDU_INFO &key)
{
    const std::lock_guard<std::mutex> guard(ukeysc_info_mutex);
    Segment(0).Read();
    for (const DIDU_INFO &record : g_pDIduInfo) {
        if (record.ulIndex == 0 || *name == 0 || strcmp(record.szKeyName, name) != 0)
            continue;
        key = record;
        return true;
    }
    return false;
}

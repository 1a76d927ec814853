#include "didu/legacy/hafs/volume.h"

#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_commands.h"

namespace
{
constexpr size_t kMostKeptClusters = 16; // of directories
}

Volume::Volume(Connection key, Header header, bool isMounting)
    : m_key(std::move(key)), m_lock(m_key->szDevSN, m_key->chip)
{
    // Who connected before the PIN was verified finds the file system only now.
    const bool isFirst = !m_key->FatInfo;
    if (header == Header::Read || isFirst)
        ReadHeader();
    m_shared = std::make_unique<SharedTable>(m_key->szDevSN, m_key->szDevName,
                                             Layout().TableLength(), m_lock.facts.sharedTable);
    m_table = std::make_unique<ClusterTable>(Layout(), *m_shared);
    m_journal = std::make_unique<Journal>(m_key->hDevice, Layout(), m_lock);

    // Others may have changed the key since: a program that died over it, one with an older copy of
    // the library, another machine.
    const bool isKnown = m_journal->PageIsKnown();
    const bool mustRefresh =
        isMounting || isFirst || !isKnown || m_lock.facts.isDirty || m_shared->IsNew();
    Join();
    if (mustRefresh)
        Refresh();
    if (m_key->generation != Generation()) {
        m_key->directories.clear();
        m_key->generation = Generation();
    }
}

void Volume::ReadHeader()
{
    Geometry geometry;
    Check(COM_GetFATInfo(m_key->hDevice, geometry));
    m_key->FatInfo = geometry;
}

// Puts this process among the users of the shared table. A forked one is another user.
void Volume::Join()
{
    const int32_t process = ThisUser().process;
    const bool isCounted = m_key->countedProcess == process;
    if (!isCounted || !m_lock.HasThisUser()) {
        m_lock.AddThisUser();
        m_lock.Store();
    }
    if (!isCounted && !m_shared->IsNew())
        m_shared->Count(1);
    m_key->countedProcess = process;
}

void Volume::Refresh()
{
    m_journal->PLP_Recovery();
    // Who is counted but not listed has an older copy of the library. In a new table nobody else
    // has counted yet.
    const uint32_t dead = m_lock.StrikeDeadUsers();
    if (!m_shared->IsNew())
        m_shared->Count(-int64_t(dead));
    const bool hasOlder = m_shared->UseCount() > (m_shared->IsNew() ? 0 : m_lock.Users());
    m_table->Load(*m_journal,
                  hasOlder ? ClusterTable::Older::MayBeConnected : ClusterTable::Older::AreNot);
    m_journal->AcknowledgePage();
    m_lock.facts.sharedTable = m_shared->Id();
    m_lock.facts.isDirty = 0;
    ++m_lock.facts.generation;
    m_lock.Store();
    if (m_shared->IsNew())
        m_shared->Count(m_lock.Users());
}

void Volume::Leave(HAFS_DEV_INFO &key, KeyLock::Patience patience)
{
    if (key.countedProcess != ThisUser().process)
        return;
    key.countedProcess = 0;
    KeyLock lock(key.szDevSN, patience);
    SharedTable shared(key.szDevSN, key.szDevName, key.FatInfo->TableLength(),
                       lock.facts.sharedTable);
    const int64_t gone = int64_t(lock.StrikeDeadUsers()) + 1;
    lock.RemoveThisUser();
    lock.Store();
    if (!shared.IsNew())
        shared.Count(-gone);
    if (shared.UseCount() == 0 && lock.Users() == 0)
        lock.SEMMutexDestroy();
    shared.SDFsDeleteSHM();
}

std::shared_ptr<const Bytes> Volume::ReadDirectory(uint32_t cluster)
{
    const auto written = m_written.find(cluster);
    if (written != m_written.end())
        return written->second;
    auto &kept = m_key->directories;
    const auto found = kept.find(cluster);
    if (found != kept.end())
        return found->second;
    Require(cluster < Layout().Clusters(), HAFS_UNKNOWN_ERROR);
    auto data = std::make_shared<const Bytes>(
        m_journal->PLP_ReadData(Layout().SectorOfCluster(cluster), Layout().ClusterLength()));
    if (kept.size() >= kMostKeptClusters)
        kept.clear();
    kept[cluster] = data;
    return data;
}

void Volume::WriteDirectory(uint32_t cluster, Bytes data)
{
    m_journal->PLP_AddPLPE(Layout().SectorOfCluster(cluster), data, false);
    m_written[cluster] = std::make_shared<const Bytes>(std::move(data));
}

void Volume::Commit(uint32_t anchor, ClusterTable::Anchor place)
{
    const bool mustTell = !m_written.empty() || m_table->HasFreed();
    m_table->FAT_UpdateFATTable(*m_journal, anchor, place);
    m_journal->PLP_FlushPLPE();
    m_table->Publish();
    for (const auto &[cluster, data] : m_written)
        m_key->directories[cluster] = data;
    m_written.clear();
    if (mustTell)
        m_key->generation = ++m_lock.facts.generation;
    m_lock.facts.isDirty = 0;
    m_lock.Store();
}

uint32_t HAFS_PowerLossProtection(int device)
{
    return Export("HAFS_PowerLossProtection", [&] { Volume::Mount(ConnectionOf(device)); });
}

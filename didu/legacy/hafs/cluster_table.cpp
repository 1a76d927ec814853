#include "didu/legacy/hafs/cluster_table.h"

#include "didu/legacy/hafs/export.h"

#include <cstring>

// What an older program has only in memory makes a chain longer, by clusters that are free on the
// key. Whatever else differs is out of date.
uint32_t ClusterTable::Merge(uint32_t shared, uint32_t stored, const std::vector<uint32_t> &all)
{
    const bool mayBeLonger = stored == kFreeCluster || stored == kEndCluster;
    if (!mayBeLonger || shared == kFreeCluster)
        return stored;
    const bool leadsToFreeOnes = shared < all.size() && all[shared] == kFreeCluster;
    return leadsToFreeOnes ? shared : kEndCluster;
}

void ClusterTable::Load(const Journal &journal, Older older)
{
    const uint32_t inPage = m_geometry.EntriesInPage();
    std::vector<uint32_t> stored(m_geometry.TableLength() / sizeof(uint32_t));
    for (uint32_t page = 0; page < m_geometry.TablePages(); ++page) {
        const Bytes data =
            journal.PLP_ReadData(m_geometry.SectorOfTablePage(page), m_geometry.PageLength());
        memcpy(&stored[page * inPage], data.data(), data.size());
    }
    // The root's entry comes last: without it the table counts as not filled.
    uint32_t *const entries = m_shared.Entries();
    for (size_t i = stored.size(); i-- > 0;)
        entries[i] = older == Older::AreNot ? stored[i] : Merge(entries[i], stored[i], stored);
}

uint32_t ClusterTable::ValueOf(uint32_t cluster) const
{
    const auto changed = m_changes.find(cluster);
    return changed != m_changes.end() ? changed->second : m_shared.Entries()[cluster];
}

uint32_t ClusterTable::IN_FindNextCluster(uint32_t cluster) const
{
    Require(cluster < m_geometry.Clusters(), HAFS_UNKNOWN_ERROR);
    const uint32_t next = ValueOf(cluster);
    Require(next != kFreeCluster, HAFS_UNKNOWN_ERROR);
    return next;
}

std::vector<uint32_t> ClusterTable::Chain(uint32_t first) const
{
    std::vector<uint32_t> chain;
    for (uint32_t cluster = first; cluster != kEndCluster; cluster = IN_FindNextCluster(cluster)) {
        Require(chain.size() < m_geometry.Clusters(), HAFS_UNKNOWN_ERROR);
        chain.push_back(cluster);
    }
    return chain;
}

uint32_t ClusterTable::Follow(uint32_t first, uint32_t &place) const
{
    uint32_t cluster = first;
    for (uint32_t i = 0; i < place; ++i) {
        const uint32_t next = IN_FindNextCluster(cluster);
        if (next == kEndCluster) {
            place = i;
            break;
        }
        cluster = next;
    }
    return cluster;
}

uint32_t ClusterTable::CountFree() const
{
    uint32_t free = 0;
    for (uint32_t i = 0; i < m_geometry.Clusters(); ++i)
        free += ValueOf(i) == kFreeCluster;
    return free;
}

std::vector<uint32_t> ClusterTable::FAT_FindBlankClusterChain(uint32_t last, size_t number)
{
    const uint32_t all = m_geometry.Clusters();
    std::vector<uint32_t> taken;
    for (uint32_t i = 1; i < all && taken.size() < number; ++i) {
        const uint32_t cluster = (last + i) % all;
        if (cluster != kRootCluster && ValueOf(cluster) == kFreeCluster)
            taken.push_back(cluster);
    }
    Require(taken.size() == number, HAFS_NO_SPACE);
    for (size_t i = 0; i < taken.size(); ++i)
        m_changes[taken[i]] = i + 1 < taken.size() ? taken[i + 1] : kEndCluster;
    return taken;
}

void ClusterTable::AddNewClusterToChain(uint32_t last, uint32_t next)
{
    m_changes[last] = next;
}

void ClusterTable::IN_SetEndCluster(uint32_t cluster)
{
    m_changes[cluster] = kEndCluster;
}

void ClusterTable::FAT_FreeClusterChain(uint32_t first)
{
    for (const uint32_t cluster : Chain(first))
        m_changes[cluster] = kFreeCluster;
    m_hasFreed = true;
}

Bytes ClusterTable::Page(uint32_t page) const
{
    const uint32_t inPage = m_geometry.EntriesInPage(), first = page * inPage;
    Bytes data(m_geometry.PageLength());
    memcpy(data.data(), m_shared.Entries() + first, data.size());
    for (auto change = m_changes.lower_bound(first);
         change != m_changes.end() && change->first < first + inPage; ++change)
        memcpy(&data[(change->first - first) * sizeof change->second], &change->second,
               sizeof change->second);
    return data;
}

void ClusterTable::FAT_UpdateFATTable(Journal &journal, uint32_t anchor, Anchor place)
{
    std::set<uint32_t> pages;
    for (const auto &change : m_changes)
        pages.insert(change.first / m_geometry.EntriesInPage());
    const uint32_t anchored = anchor / m_geometry.EntriesInPage();
    const bool hasAnchor = pages.erase(anchored) > 0;
    const auto stage = [&](uint32_t page) {
        journal.PLP_AddPLPE(m_geometry.SectorOfTablePage(page), Page(page), true);
    };
    if (hasAnchor && place == Anchor::First)
        stage(anchored);
    for (const uint32_t page : pages)
        stage(page);
    if (hasAnchor && place == Anchor::Last)
        stage(anchored);
}

void ClusterTable::Publish()
{
    for (const auto &[cluster, value] : m_changes)
        m_shared.Entries()[cluster] = value;
    m_changes.clear();
    m_hasFreed = false;
}

#pragma once

#include "didu/legacy/hafs/journal.h"
#include "didu/legacy/hafs/shared_table.h"

#include <map>
#include <set>

// The chains of clusters that files and directories consist of. Changes stay here until they have
// reached the key; only then the shared table gets them, so that it never tells of what failed.
class ClusterTable
{
public:
    ClusterTable(const Geometry &geometry, SharedTable &shared)
        : m_geometry(geometry), m_shared(shared)
    {
    }

    // Fills the shared table from the key. Programs with older copies of the library may have
    // changes in it that the key hasn't got: then those stay.
    enum class Older
    {
        MayBeConnected,
        AreNot
    };
    void Load(const Journal &journal, Older older);

    uint32_t IN_FindNextCluster(uint32_t cluster) const; // refuses what is no cluster in use
    std::vector<uint32_t> Chain(uint32_t first) const;   // refuses one that never ends
    // The cluster at that place of the chain, or its last one; `place` tells which it is.
    uint32_t Follow(uint32_t first, uint32_t &place) const;
    uint32_t CountFree() const;

    // Takes free clusters, from the one behind `last` on and around to the beginning, and makes
    // them a chain of their own. Throws HAFS_NO_SPACE, and takes none, when there are too few.
    std::vector<uint32_t> FAT_FindBlankClusterChain(uint32_t last, size_t number);
    void AddNewClusterToChain(uint32_t last, uint32_t next);
    void IN_SetEndCluster(uint32_t cluster);
    void FAT_FreeClusterChain(uint32_t first);
    bool HasFreed() const { return m_hasFreed; }

    // Hands the changes to the journal. Should it not take them at once, the page of the anchor
    // comes first or last: what hangs on it is gone before its clusters are free, or there before
    // it is linked.
    enum class Anchor
    {
        First,
        Last
    };
    void FAT_UpdateFATTable(Journal &journal, uint32_t anchor, Anchor place);
    void Publish(); // when they have reached the key

private:
    static uint32_t Merge(uint32_t shared, uint32_t stored, const std::vector<uint32_t> &all);
    uint32_t ValueOf(uint32_t cluster) const;
    Bytes Page(uint32_t page) const;

    const Geometry m_geometry;
    SharedTable &m_shared;
    std::map<uint32_t, uint32_t> m_changes;
    bool m_hasFreed = false;
};

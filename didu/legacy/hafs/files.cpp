#include "didu/legacy/hafs/files.h"

#include "didu/legacy/hafs/export.h"

#include <cstring>

DirectoryEntry HAFS_FILE_INFO::LookAgain(Volume &volume)
{
    // A new file of this name may have come to the same place.
    Require(!volume.Lock().IsFreedSince(generation, dwStartCluster), HAFS_FILE_NOT_FOUND);
    const DirectoryEntry entry = FindEntry(volume, fullName);
    Require(!entry.IsDirectory() && entry.data.dwFirstCluster == dwStartCluster,
            HAFS_FILE_NOT_FOUND);
    // What this object has added counts, unless somebody cut it off in the meantime. Older programs
    // don't tell of that, but then clusters are missing.
    const uint64_t room =
        volume.Table().Chain(dwStartCluster).size() * volume.Layout().ClusterLength() - 1;
    const bool isOwnLength = hasGrown && !volume.Lock().IsCutSince(generation, dwStartCluster);
    const uint64_t own = isOwnLength ? std::min<uint64_t>(dwFileLength, room) : 0;
    dwFileLength = std::max(entry.data.dwFileLen, static_cast<uint32_t>(own));
    generation = volume.Generation();
    return entry;
}

void HAFS_FILE_INFO::KeepUp(Volume &volume)
{
    if (generation != volume.Generation())
        LookAgain(volume);
}

void HAFS_FILE_INFO::KeepUp()
{
    Volume volume(key);
    KeepUp(volume);
}

uint32_t HAFS_FILE_INFO::ReadFile(uint8_t *data, uint32_t length)
{
    Volume volume(key, Volume::Header::Known);
    KeepUp(volume);
    Require(dwByteOffset < dwFileLength, HAFS_END_OF_FILE);
    length = std::min(length, dwFileLength - dwByteOffset);
    const size_t clusterLength = volume.Layout().ClusterLength(),
                 pageLength = volume.Layout().PageLength();
    const auto first = static_cast<uint32_t>(dwByteOffset / clusterLength);
    uint32_t place = first, cluster = volume.Table().Follow(dwStartCluster, place);
    Require(place == first, HAFS_UNKNOWN_ERROR);
    size_t from = dwByteOffset % clusterLength, done = 0;
    while (done < length) {
        Require(cluster != kEndCluster, HAFS_UNKNOWN_ERROR);
        const size_t piece = std::min(length - done, clusterLength - from);
        const size_t begin = from / pageLength * pageLength,
                     end = (from + piece + pageLength - 1) / pageLength * pageLength;
        const Bytes pages = volume.Changes().PLP_ReadData(
            volume.Layout().SectorOfCluster(cluster) + static_cast<uint32_t>(begin / kSector),
            end - begin);
        memcpy(data + done, &pages[from - begin], piece);
        done += piece;
        from = 0;
        cluster = volume.Table().IN_FindNextCluster(cluster);
    }
    dwByteOffset += length;
    return length;
}

void HAFS_FILE_INFO::WriteFile(const uint8_t *data, uint32_t length)
{
    Volume volume(key, Volume::Header::Known);
    KeepUp(volume);
    ClusterTable &table = volume.Table();
    const size_t clusterLength = volume.Layout().ClusterLength();
    const uint32_t end = dwByteOffset + length;

    // There is always a cluster for the byte behind the last one.
    const auto needed = static_cast<uint32_t>(end / clusterLength);
    uint32_t place = needed;
    const uint32_t last = table.Follow(dwStartCluster, place);
    if (place < needed)
        table.AddNewClusterToChain(last, table.FAT_FindBlankClusterChain(last, needed - place)[0]);

    WriteClusters(volume, (uint64_t{place} + 1) * clusterLength, data, length);
    volume.Commit(last, ClusterTable::Anchor::Last);
    hasGrown |= end > dwFileLength;
    dwFileLength = std::max(dwFileLength, end);
    dwByteOffset = end;
}

// A gap in front of the position becomes zeros. Whatever else the clusters hold stays: others may
// have appended it, and not told its length yet. Only clusters behind the old room are new.
void HAFS_FILE_INFO::WriteClusters(Volume &volume, uint64_t oldRoom, const uint8_t *data,
                                   uint32_t length)
{
    const Geometry &layout = volume.Layout();
    const size_t clusterLength = layout.ClusterLength(), pageLength = layout.PageLength();
    const uint64_t start = dwByteOffset, end = start + length;
    const uint64_t begin = std::min<uint64_t>(dwFileLength, start);
    auto place = static_cast<uint32_t>(begin / clusterLength);
    uint32_t cluster = volume.Table().Follow(dwStartCluster, place);
    for (uint64_t at = place * clusterLength; at < end; at += clusterLength) {
        const auto within = [&](uint64_t position) {
            return position > at ? std::min<uint64_t>(position - at, clusterLength) : 0;
        };
        const size_t gap = within(begin), from = within(start), to = within(end);
        const bool isLive = at < dwFileLength;
        const uint32_t sector = layout.SectorOfCluster(cluster);
        Bytes content(isLive ? clusterLength : (to + pageLength - 1) / pageLength * pageLength);
        if (at < oldRoom && (gap > 0 || to < content.size()))
            content = volume.Changes().PLP_ReadData(sector, content.size());
        std::fill(content.data() + gap, content.data() + from, uint8_t{0});
        if (from < to)
            memcpy(&content[from], data + (at + from - start), to - from);
        if (isLive)
            volume.Changes().PLP_AddPLPE(sector, std::move(content), false);
        else
            volume.Changes().WriteDirectly(sector, content);
        cluster = volume.Table().IN_FindNextCluster(cluster);
    }
}

void HAFS_FILE_INFO::Truncate(uint32_t length)
{
    Volume volume(key);
    DirectoryEntry entry = LookAgain(volume);
    Require(length <= dwFileLength && length >= dwByteOffset, HAFS_INVALID_PARAMETER);
    entry.data.dwFileLen = length;
    WriteEntryData(volume, entry);

    ClusterTable &table = volume.Table();
    const auto needed = static_cast<uint32_t>(length / volume.Layout().ClusterLength());
    uint32_t place = needed;
    const uint32_t last = table.Follow(dwStartCluster, place);
    Require(place == needed, HAFS_UNKNOWN_ERROR);
    const uint32_t rest = table.IN_FindNextCluster(last);
    if (rest != kEndCluster) {
        table.FAT_FreeClusterChain(rest);
        table.IN_SetEndCluster(last);
    }
    volume.Commit(last, ClusterTable::Anchor::First);
    volume.Lock().TellCut(dwStartCluster);
    dwFileLength = length;
    hasGrown = false;
    generation = volume.Generation();
}

void HAFS_FILE_INFO::IN_Flush_File_Len()
{
    if (!hasGrown)
        return;
    Volume volume(key, Volume::Header::Known);
    DirectoryEntry entry = LookAgain(volume);
    if (dwFileLength == entry.data.dwFileLen)
        return;
    entry.data.dwFileLen = dwFileLength;
    WriteEntryData(volume, entry);
    volume.Commit(dwStartCluster, ClusterTable::Anchor::Last);
}

void HAFS_FILE_INFO::Delete()
{
    Volume volume(key);
    DeleteEntry(volume, LookAgain(volume));
}

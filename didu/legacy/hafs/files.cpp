#include "didu/legacy/hafs/files.h"

#include "didu/legacy/hafs/export.h"

#include <cstring>

DirectoryEntry HAFS_FILE_INFO::LookAgain(Volume &volume)
{
    const DirectoryEntry entry = FindEntry(volume, fullName);
    Require(!entry.IsDirectory() && entry.data.dwFirstCluster == dwStartCluster,
            HAFS_FILE_NOT_FOUND);
    // What this object has added counts, unless somebody cut it off in the meantime.
    const uint64_t room =
        volume.Table().Chain(dwStartCluster).size() * volume.Layout().ClusterLength() - 1;
    const uint32_t own = hasGrown ? dwFileLength : 0;
    dwFileLength =
        std::max(entry.data.dwFileLen, static_cast<uint32_t>(std::min<uint64_t>(own, room)));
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
    Volume volume(key, Volume::For::Reading);
    KeepUp(volume);
}

uint32_t HAFS_FILE_INFO::ReadFile(uint8_t *data, uint32_t length)
{
    Volume volume(key, Volume::For::Reading, Volume::Header::Known);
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
    Volume volume(key, Volume::For::Writing, Volume::Header::Known);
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

    WriteClusters(volume, end, data, length);
    volume.Commit(last, ClusterTable::Anchor::Last);
    hasGrown |= end > dwFileLength;
    dwFileLength = std::max(dwFileLength, end);
    dwByteOffset = end;
}

// Everything from the position to the end; a gap in front of it becomes zeros.
void HAFS_FILE_INFO::WriteClusters(Volume &volume, uint32_t end, const uint8_t *data,
                                   uint32_t length)
{
    const Geometry &layout = volume.Layout();
    const size_t clusterLength = layout.ClusterLength(), pageLength = layout.PageLength();
    uint32_t place = static_cast<uint32_t>(std::min(dwFileLength, dwByteOffset) / clusterLength);
    uint32_t cluster = volume.Table().Follow(dwStartCluster, place);
    const uint64_t start = end - length;
    for (uint64_t at = place * clusterLength; at < end; at += clusterLength) {
        const size_t live = at < dwFileLength ? std::min(dwFileLength - at, clusterLength) : 0;
        const size_t from = start > at ? std::min<uint64_t>(start - at, clusterLength) : 0,
                     to = std::min(end - at, clusterLength);
        const uint32_t sector = layout.SectorOfCluster(cluster);
        Bytes content(clusterLength);
        if (live > 0 && (from > 0 || to < live)) {
            content = volume.Changes().PLP_ReadData(sector, clusterLength);
            std::fill(content.begin() + static_cast<std::ptrdiff_t>(live), content.end(),
                      uint8_t{0}); // what deleted files have left
        }
        if (from < to)
            memcpy(&content[from], data + (at + from - start), to - from);
        if (live > 0) {
            volume.Changes().PLP_AddPLPE(sector, std::move(content), false);
        } else {
            content.resize((to + pageLength - 1) / pageLength * pageLength);
            volume.Changes().WriteDirectly(sector, content);
        }
        cluster = volume.Table().IN_FindNextCluster(cluster);
    }
}

void HAFS_FILE_INFO::Truncate(uint32_t length)
{
    Volume volume(key, Volume::For::Writing);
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
    dwFileLength = length;
    hasGrown = false;
    generation = volume.Generation();
}

void HAFS_FILE_INFO::IN_Flush_File_Len()
{
    if (!hasGrown)
        return;
    Volume volume(key, Volume::For::Writing, Volume::Header::Known);
    DirectoryEntry entry = LookAgain(volume);
    if (dwFileLength == entry.data.dwFileLen)
        return;
    entry.data.dwFileLen = dwFileLength;
    WriteEntryData(volume, entry);
    volume.Commit(dwStartCluster, ClusterTable::Anchor::Last);
}

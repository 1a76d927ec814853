#include "didu/legacy/hafs/format.h"

#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/journal.h"
#include "didu/legacy/hafs/key_commands.h"
#include "didu/legacy/hafs/shared_table.h"
#include "didu/legacy/hafs/volume.h"

#include <cstring>

namespace
{

// Only the root directory has a cluster. Both copies are written, page by page.
void WriteTable(Journal &journal, const Geometry &layout)
{
    for (uint32_t page = 0; page < layout.TablePages(); ++page) {
        Bytes entries(layout.PageLength());
        if (page == 0)
            memcpy(entries.data(), &kEndCluster, sizeof kEndCluster);
        for (uint32_t copy = 0; copy < layout.bFATNums; ++copy)
            journal.WriteDirectly(layout.SectorOfTablePage(page) + copy * layout.dwSecPerFAT,
                                  entries);
    }
}

} // namespace

// When the power goes, the key has either an old file system whose root is empty, or none: the
// header of a new one is written last.
void HAFSFormat(const Connection &key, bool wipesFiles, const uint8_t *areaKey)
{
    {
        KeyLock lock(key->szDevSN, key->chip);
        Geometry layout{};
        bool isNew = false;
        Check(areaKey ? COM_GetFATInfo(key->hDevice, layout)
                      : COM_GetFATInfoForce(key->hDevice, layout, isNew));
        const SharedTable shared(key->szDevSN, key->szDevName, layout.TableLength(),
                                 lock.facts.sharedTable);
        Journal journal(key->hDevice, layout, lock);
        lock.TellFreed(kRootCluster);
        journal.Clear();
        if (areaKey) {
            Check(COM_SetHAKey(key->hDevice, areaKey, kAreaKeyLength));
            Check(COM_WriteFATInfo(key->hDevice, layout));
        }
        const Bytes empty(layout.ClusterLength());
        journal.WriteDirectly(layout.SectorOfCluster(kRootCluster), empty);
        WriteTable(journal, layout);
        for (uint32_t i = 1; wipesFiles && i < layout.Clusters(); ++i)
            journal.WriteDirectly(layout.SectorOfCluster(i), empty);
        if (isNew)
            Check(COM_WriteFATInfo(key->hDevice, layout));

        memset(shared.Entries(), 0, layout.TableLength());
        shared.Entries()[kRootCluster] = kEndCluster;
        lock.facts.isDirty = 0;
        ++lock.facts.generation;
        lock.Store();
    }
    Volume::Mount(key);
}

/*
 * Finds the plugged-in keys, translates between their names and the ids that callers use, and
 * connects and disconnects them. ListKeys turns names into ids and NameOf goes the other way; for
 * id 513 it relies on the name that the last ListKeys remembered. That shared name is why
 * enumerating, connecting and asking for a state all take a LibraryHold first. Connected devices
 * are kept in the table of Devices(), whose handles the other functions take.
 */
#include "didu/legacy/skf/core/devices.h"

#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <algorithm>
#include <cstring>

namespace
{

// Callers know keys by numbers. Those with a usual name have the one at its end, and 768; the first
// of the others is 513 in one set of the library, and in the other they have their names.
constexpr char kUsualName[] = "DUDAZI  MSCA";
constexpr long kOther = 513, kLastOther = 767, kUsual = 768;
constexpr size_t kLongestId = 127;

struct ListedKey
{
    std::string id, name;
};

std::string g_szSKFDevName; // of key 513; to be used under the library's lock

// Text that doesn't begin with a number gives 0, which NameOf then treats as a name and not as an
// id.
long NumberIn(const char *text)
{
    return strtol(text, nullptr, 10);
}

bool HasUsualName(const std::string &name)
{
    return name.compare(0, strlen(kUsualName), kUsualName) == 0;
}

// A key named "DUDAZI  MSCA03" gets the id 771, which is 768 + 3. Where unnumbered keys are
// hidden, only the first of the others is listed, as 513; else their names are their ids.
std::vector<ListedKey> ListKeys()
{
    const std::vector<std::string> names = ZNCryptListDevs();
    // Forgets the key of an earlier listing, which may have been unplugged since.
    g_szSKFDevName.clear();
    std::vector<ListedKey> keys;
    for (const std::string &name : names) {
        if (HasUsualName(name))
            keys.push_back({std::to_string(kUsual + NumberIn(&name[strlen(kUsualName)])), name});
        else if (!g_librarySet.hidesUnnumberedKeys)
            keys.push_back({name, name});
        else if (g_szSKFDevName.empty())
            keys.push_back({std::to_string(kOther), g_szSKFDevName = name});
    }
    return keys;
}

std::string NameOf(const std::string &id)
{
    const long number = NumberIn(id.c_str());
    if (number >= kOther && number <= kLastOther)
        return g_szSKFDevName;
    if (number <= kUsual)
        return id;
    char name[64];
    // The reverse of ListKeys: 771 gives 3, written with two digits as 03.
    snprintf(name, sizeof name, "%s%02ld", kUsualName, number - kUsual);
    return name;
}

// A key that was only just plugged in may not be in the machine's list yet.
std::shared_ptr<SKF_DEV_HANDLE> Connect(const std::string &id)
{
    const long number = NumberIn(id.c_str());
    try {
        return std::make_shared<SKF_DEV_HANDLE>(NameOf(id), number);
    } catch (const CardError &) {
        // Called for its effects, not its result. NameOf has to run again afterwards, as the
        // listing may have changed the name that belongs to 513.
        CardResultOf(ListKeys);
        return std::make_shared<SKF_DEV_HANDLE>(NameOf(id), number);
    }
}

} // namespace

std::vector<std::string> IN_EnumDev()
{
    const LibraryHold hold;
    std::vector<std::string> ids;
    for (const ListedKey &key : ListKeys())
        ids.push_back(key.id);
    return ids;
}

ULONG SKF_EnumDev(BOOL bPresent, LPSTR szNameList, ULONG *pulSize)
{
    SKF_Log_SetInitLogData();
    return Export(__func__, {{"bPresent", bPresent}}, [&] {
        if (bPresent && pulSize)
            GiveNames(IN_EnumDev(), szNameList, pulSize);
    });
}

ULONG SKF_ConnectDev(const char *szDevName, DEVHANDLE *phDev)
{
    SKF_Log_SetInitLogData();
    return Export(__func__, {Traced::Name("szName", szDevName)}, [&] {
        Require(phDev != nullptr);
        const std::string id = TakeText(szDevName, 1, kLongestId);
        const LibraryHold hold;
        *phDev = Devices().Add(Connect(id));
    });
}

ULONG SKF_DisConnectDev(DEVHANDLE hDev)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        Require(hDev != nullptr);
        // Must succeed before the handle is removed; if it throws, the table stays as it is.
        const DeviceCall call(hDev, SAR_INVALIDHANDLEERR);
        Devices().Remove(hDev);
    });
}

ULONG SKF_GetDevState(const char *szDevName, ULONG *pulDevState)
{
    SKF_Log_SetInitLogData();
    return Export(__func__, {Traced::Name("szDevName", szDevName)}, [&] {
        Require(pulDevState != nullptr);
        const std::string id = TakeText(szDevName, 0, kLongestId);
        *pulDevState = 0;
        const long number = NumberIn(id.c_str());
        // From the special numbers 513 and those above 768 go on to the search; 514 to 768 end
        // here with state 0.
        if (id.empty() || (number > kOther && number <= kUsual))
            return; // nobody has such a number
        const LibraryHold hold;
        // Listed before NameOf is used, so that 513 is compared with the current name. Names are
        // compared instead of ids, and a match gives state 1.
        const std::vector<ListedKey> keys = ListKeys();
        *pulDevState = std::any_of(keys.begin(), keys.end(),
                                   [&](const ListedKey &key) { return key.name == NameOf(id); });
    });
}

#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/legacy/hafs/shared_table.h"
#include "didu/shared/shared_windows.h"

#include <map>
#include <mutex>
#include <winternl.h>

namespace
{

// A mapping lives as long as any program has a handle to it, so each keeps one while it is
// connected. That also tells how many they are.
std::mutex g_mutex;
std::map<std::string, WindowsHandle> &g_handles = *new std::map<std::string, WindowsHandle>;

HANDLE HandleOf(const std::string &name, size_t length)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    WindowsHandle &handle = g_handles[name];
    if (!handle.IsOpen()) {
        ForEverybody everybody;
        handle =
            WindowsHandle(CreateFileMappingA(INVALID_HANDLE_VALUE, everybody.Get(), PAGE_READWRITE,
                                             0, static_cast<DWORD>(length), name.c_str()));
    }
    return handle.Get();
}

ULONG CountHandles(HANDLE handle)
{
    using Query = NTSTATUS(NTAPI *)(HANDLE, OBJECT_INFORMATION_CLASS, PVOID, ULONG, PULONG);
    const auto query = reinterpret_cast<Query>(
        reinterpret_cast<void *>(GetProcAddress(GetModuleHandleA("ntdll.dll"), "NtQueryObject")));
    PUBLIC_OBJECT_BASIC_INFORMATION information{};
    if (!query ||
        query(handle, ObjectBasicInformation, &information, sizeof information, nullptr) < 0)
        return 0;
    return information.HandleCount;
}

} // namespace

SharedTable::SharedTable(const std::string &, const std::string &keyName, size_t length, uint32_t &)
    : m_name(SharedNameOf(keyName.back() == ':' ? keyName.substr(0, keyName.size() - 1) : keyName))
{
    const HANDLE handle = HandleOf(m_name, length);
    m_entries = static_cast<uint32_t *>(
        handle ? MapViewOfFile(handle, FILE_MAP_ALL_ACCESS, 0, 0, length) : nullptr);
    Require(m_entries != nullptr, HAFS_UNKNOWN_ERROR);
    m_isNew = m_entries[0] == 0; // the root directory always has its cluster
}

SharedTable::~SharedTable()
{
    UnmapViewOfFile(m_entries);
}

uint32_t SharedTable::UseCount() const
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    return CountHandles(g_handles[m_name].Get());
}

void SharedTable::Count(int64_t) {}

void SharedTable::SDFsDeleteSHM()
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    g_handles.erase(m_name);
}

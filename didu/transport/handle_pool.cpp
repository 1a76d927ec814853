#include "didu/transport/keylink.h"
#include "didu/transport/transport.h"

#include <array>
#include <cstring>
#include <mutex>
#include <vector>

// A handle is the number of a place in the pool (the low byte, from 1) below the count of handles
// that the place has had: one that was destroyed never names what came after it.
namespace
{

struct Entry
{
    int type = 0; // 0 while free
    uintptr_t generation = 0;
    msc_handle *transport = nullptr;
    uint32_t firmwareHandle = 0;
    void *data = nullptr;
    handle_destructor destructor = nullptr;
};

// What an entry leaves behind. Destructors run after the pool's lock is released: they may call
// the pool themselves.
struct Remains
{
    void *data;
    handle_destructor destructor;

    void Destroy() const
    {
        if (destructor && data)
            destructor(data);
    }
};

constexpr size_t kPlaces = 64;
constexpr int kPlaceBits = 8;

std::mutex g_mutex;
std::array<Entry, kPlaces> g_entries; // guarded by g_mutex

void *HandleOf(const Entry &entry)
{
    const uintptr_t place = &entry - g_entries.data() + 1;
    return reinterpret_cast<void *>(entry.generation << kPlaceBits | place);
}

Entry *Find(void *handle)
{
    const uintptr_t place = reinterpret_cast<uintptr_t>(handle) & ((1u << kPlaceBits) - 1);
    if (place == 0 || place > kPlaces)
        return nullptr;
    Entry &entry = g_entries[place - 1];
    return entry.type != 0 && HandleOf(entry) == handle ? &entry : nullptr;
}

Remains Free(Entry &entry)
{
    const Remains remains{entry.data, entry.destructor};
    const uintptr_t generation = entry.generation;
    entry = Entry();
    entry.generation = generation;
    return remains;
}

template <typename Field>
Field Read(void *handle, Field Entry::*field)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    const Entry *entry = Find(handle);
    return entry ? entry->*field : Field();
}

template <typename Predicate>
void *FindFirst(Predicate isWanted)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    for (const Entry &entry : g_entries)
        if (entry.type != 0 && isWanted(entry))
            return HandleOf(entry);
    return nullptr;
}

template <typename Predicate>
void DestroyAll(Predicate isOver)
{
    std::vector<Remains> remains;
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        for (Entry &entry : g_entries)
            if (entry.type != 0 && isOver(entry))
                remains.push_back(Free(entry));
    }
    for (const Remains &one : remains)
        one.Destroy();
}

} // namespace

void *handle_create(int type, msc_handle *transport, uint32_t firmwareHandle)
{
    if (type < HANDLE_DEVICE || type > HANDLE_MAC)
        return nullptr;
    const std::lock_guard<std::mutex> lock(g_mutex);
    for (Entry &entry : g_entries) {
        if (entry.type != 0)
            continue;
        entry.type = type;
        ++entry.generation;
        entry.transport = transport;
        entry.firmwareHandle = firmwareHandle;
        return HandleOf(entry);
    }
    return nullptr;
}

void handle_destroy(void *handle)
{
    Remains remains{};
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        if (Entry *entry = Find(handle))
            remains = Free(*entry);
    }
    remains.Destroy();
}

void *handle_validate(void *handle, int type)
{
    const int actual = handle_get_type(handle);
    return actual != 0 && (type == HANDLE_ANY || type == actual) ? handle : nullptr;
}

msc_handle *handle_get_transport(void *handle)
{
    return Read(handle, &Entry::transport);
}

uint32_t handle_get_fw_handle(void *handle)
{
    return Read(handle, &Entry::firmwareHandle);
}

int handle_get_type(void *handle)
{
    return Read(handle, &Entry::type);
}

void *handle_get_private_data(void *handle)
{
    return Read(handle, &Entry::data);
}

int handle_set_private_data(void *handle, void *data, handle_destructor destructor)
{
    Remains previous{};
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        Entry *entry = Find(handle);
        if (!entry)
            return -1;
        previous = {entry->data, entry->destructor};
        entry->data = data;
        entry->destructor = destructor;
    }
    previous.Destroy();
    return 0;
}

void handle_destroy_by_transport(msc_handle *transport)
{
    DestroyAll([transport](const Entry &entry) { return entry.transport == transport; });
}

int handle_count_by_transport(msc_handle *transport)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    int count = 0;
    for (const Entry &entry : g_entries)
        count += entry.type != 0 && entry.transport == transport;
    return count;
}

msc_handle *handle_find_transport_by_path(int type, const char *path)
{
    if (!path)
        return nullptr;
    return handle_get_transport(FindFirst([&](const Entry &entry) {
        if (entry.type != type)
            return false;
        const std::shared_ptr<Transport> transport = Transport::Find(entry.transport);
        return transport && transport->Path() == path;
    }));
}

void *handle_find(int type, msc_handle *transport, const char *name)
{
    return FindFirst([&](const Entry &entry) {
        if (entry.type != type || entry.transport != transport)
            return false;
        return type == HANDLE_DEVICE ||
               (name && entry.data && strcmp(static_cast<const char *>(entry.data), name) == 0);
    });
}

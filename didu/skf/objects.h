#pragma once

#include "didu/shared/skf_failure.h"
#include "didu/transport/keylink.h"

#include <memory>
#include <mutex>

// The library's own objects behind handles. Whoever asks for one keeps it alive: pulling out a key
// destroys handles while other threads work with what is behind them.

void KeepObject(std::shared_ptr<void> object);
std::shared_ptr<void> FindObject(void *address);
void ReleaseObject(void *address); // a handle_destructor

// A new handle with the object behind it.
template <typename Object>
void *NewHandle(int type, msc_handle *transport, std::shared_ptr<Object> object,
                uint32_t number = 0)
{
    void *address = object.get();
    KeepObject(std::move(object));
    void *handle = handle_create(type, transport, number);
    if (handle && handle_set_private_data(handle, address, ReleaseObject) == 0)
        return handle;
    ReleaseObject(address);
    handle_destroy(handle);
    Fail(SAR_MEMORYERR);
}

// Null when the handle is stale, is of another type or has no object.
template <typename Object>
std::shared_ptr<Object> ObjectOf(void *handle, int type)
{
    void *address = handle_get_private_data(handle);
    std::shared_ptr<void> object = address ? FindObject(address) : nullptr;
    // An object lives at this address as long as the handle does: what was found is its own.
    if (!handle_validate(handle, type) || handle_get_private_data(handle) != address)
        return nullptr;
    return std::static_pointer_cast<Object>(object);
}

// What is behind a session key, digest or MAC, for one thread at a time: others wait meanwhile.
// False without an object.
template <typename Object>
class Held
{
public:
    explicit Held(std::shared_ptr<Object> object) : m_object(std::move(object))
    {
        if (m_object)
            m_turn = std::unique_lock<std::mutex>(m_object->mutex);
    }
    explicit operator bool() const { return m_object != nullptr; }
    Object &operator*() const { return *m_object; }
    Object *operator->() const { return m_object.get(); }

private:
    std::shared_ptr<Object> m_object;
    std::unique_lock<std::mutex> m_turn; // ends before the object may
};

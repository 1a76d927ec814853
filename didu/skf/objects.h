#pragma once

#include "didu/transport/keylink.h"

#include <memory>
#include <mutex>

// The library's own objects behind handles. Whoever asks for one keeps it alive: pulling out a key
// destroys handles while other threads work with what is behind them.

void KeepObject(std::shared_ptr<void> object);
std::shared_ptr<void> FindObject(void *address);
void ReleaseObject(void *address); // a handle_destructor

// False when the handle is gone already.
template <typename Object>
bool AttachObject(void *handle, std::shared_ptr<Object> object)
{
    void *address = object.get();
    KeepObject(std::move(object));
    if (handle_set_private_data(handle, address, ReleaseObject) == 0)
        return true;
    ReleaseObject(address);
    return false;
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

#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <unordered_map>

uintptr_t NextHandleNumber(); // never 0

// The objects behind handles that callers hold. A handle is a number that is never given twice in a
// process, for no type of object: a stale or mistaken one finds nothing. Whoever found an object
// keeps it alive, so that closing it in another thread harms nobody. Any thread may call.
template <typename Object>
class HandleTable
{
public:
    void *Add(std::shared_ptr<Object> object)
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        const uintptr_t number = NextHandleNumber();
        m_objects.emplace(number, std::move(object));
        return reinterpret_cast<void *>(number);
    }

    // Makes an object and adds it; null without memory.
    template <typename... Parts>
    void *Create(Parts &&...parts)
    try {
        return Add(std::shared_ptr<Object>(new Object{std::forward<Parts>(parts)...}));
    } catch (const std::bad_alloc &) {
        return nullptr;
    }

    std::shared_ptr<Object> Find(void *handle) const
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        const auto found = m_objects.find(reinterpret_cast<uintptr_t>(handle));
        return found == m_objects.end() ? nullptr : found->second;
    }

    std::shared_ptr<Object> Remove(void *handle)
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        const auto found = m_objects.find(reinterpret_cast<uintptr_t>(handle));
        if (found == m_objects.end())
            return nullptr;
        std::shared_ptr<Object> object = std::move(found->second);
        m_objects.erase(found);
        return object;
    }

    template <typename Visit>
    void ForEach(Visit visit) const
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        for (const auto &[number, object] : m_objects)
            visit(*object);
    }

    template <typename Predicate>
    void RemoveIf(Predicate isOver)
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        for (auto at = m_objects.begin(); at != m_objects.end();)
            at = isOver(*at->second) ? m_objects.erase(at) : std::next(at);
    }

private:
    mutable std::mutex m_mutex;
    std::unordered_map<uintptr_t, std::shared_ptr<Object>> m_objects;
};

#pragma once

#include "didu/transport/keylink.h"

#include <algorithm>
#include <cstring>

// The keys that are plugged in, as programs may choose from them.
class KeyList
{
public:
    KeyList() : m_count(msc_enumerate(m_keys, kMostKeys)) {}

    bool IsRead() const { return m_count >= 0; } // else keys or their names can't be had
    const msc_device_entry *begin() const { return m_keys; }
    const msc_device_entry *end() const { return m_keys + std::max(m_count, 0); }
    const msc_device_entry *Find(const char *name) const // null when there is none
    {
        const msc_device_entry *found = std::find_if(
            begin(), end(), [name](const auto &key) { return strcmp(key.name, name) == 0; });
        return found == end() ? nullptr : found;
    }

private:
    static constexpr int kMostKeys = 8;
    msc_device_entry m_keys[kMostKeys];
    int m_count;
};

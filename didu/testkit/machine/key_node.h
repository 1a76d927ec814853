#pragma once

#include "testkit/machine/request_handler.h"

#include <atomic>

// The node of a key, which can be pulled out while programs have it open.
class KeyNode : public DeviceNode
{
public:
    void Unplug() { m_gone = true; } // every request fails from now on
    int OpenCount() const { return m_open; }

    void Connected(const void *) override { ++m_open; }
    void Vanished(const void *) override { --m_open; }

protected:
    bool IsGone() const { return m_gone; }

private:
    std::atomic<int> m_open{0};
    std::atomic<bool> m_gone{false};
};

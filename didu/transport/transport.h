#pragma once

#include "didu/transport/keylink.h"
#include "didu/transport/pal.h"

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

class KeyArbiter;

// One open connection to a key. Callers hold an msc_handle, which is a number and no address:
// msc_close takes the connection out of reach, and it goes when the last thread that still talks
// through it has finished. Any thread may call.
class Transport : public std::enable_shared_from_this<Transport>
{
public:
    Transport(std::string path, std::unique_ptr<ScsiDevice> device)
        : m_path(std::move(path)), m_device(std::move(device))
    {
    }

    static msc_handle *Register(std::shared_ptr<Transport> transport);
    static std::shared_ptr<Transport> Find(msc_handle *handle); // null when it was closed
    static std::shared_ptr<Transport> Remove(msc_handle *handle);

    const std::string &Path() const { return m_path; }

    // Null while the key has no naming key: then only this connection keeps its commands apart.
    std::shared_ptr<KeyArbiter> Arbiter() const;
    void SetDeviceKey(const char *namingKey);
    void WarnOnceOfOthers();
    void SetBootNonce(const uint8_t *nonce);
    int CheckBootNonce(const uint8_t *nonce) const;

    int Exchange(const uint8_t *command, size_t commandLength, uint8_t *response,
                 size_t *responseLength, uint32_t timeoutMs);
    // The first four bytes of data that the key answered last, as a number; 0 when it sent fewer.
    uint32_t LastNumber() const { return m_lastNumber; }

    // Moves data of a hidden-area file; `length` is what was asked for, then what was moved.
    ScsiDevice::Result Move(uint8_t operation, uint32_t file, uint32_t position, uint8_t *data,
                            uint32_t &length, uint32_t timeoutMs);
    bool IsDead() const { return m_dead; }
    ScsiDevice &Device() const { return *m_device; }

private:
    ScsiDevice::Result Run(const uint8_t *block, ScsiDevice::Direction direction, uint8_t *data,
                           uint32_t &length, uint32_t timeoutMs);
    int Fetch(uint8_t *response, size_t *responseLength, uint32_t timeoutMs);

    const std::string m_path;
    const std::unique_ptr<ScsiDevice> m_device;
    std::atomic<bool> m_dead{false};
    std::atomic<bool> m_warned{false};
    std::atomic<uint32_t> m_lastNumber{0};

    std::mutex m_exchange; // a command and its answer belong together

    mutable std::mutex m_state; // guards what follows
    std::string m_deviceKey;
    std::shared_ptr<KeyArbiter> m_arbiter;
    std::array<uint8_t, 8> m_nonce{};
    bool m_hasNonce = false;
};

#include "didu/transport/transport.h"

#include "didu/shared/byte_order.h"
#include "didu/shared/handle_table.h"
#include "didu/transport/arbiter.h"
#include "didu/transport/key_wire.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kStatusLength = 2;
constexpr size_t kLongestDeviceKey = 63;
constexpr int kFetchTries = 2;
constexpr uint32_t kBetweenFetchesMs = 150;
constexpr uint32_t kFirmwareRestMs = 2000; // what a key gets that was too busy to take a command

// Never destroyed: threads may still talk to keys while the program ends.
HandleTable<Transport> &Transports()
{
    static auto &transports = *new HandleTable<Transport>;
    return transports;
}

bool SaysTryAgain(const uint8_t *response, size_t length)
{
    return length == kStatusLength && response[0] == 0x64 && response[1] == 0x00;
}

} // namespace

msc_handle *Transport::Register(std::shared_ptr<Transport> transport)
{
    return static_cast<msc_handle *>(Transports().Add(std::move(transport)));
}

std::shared_ptr<Transport> Transport::Find(msc_handle *handle)
{
    return Transports().Find(handle);
}

std::shared_ptr<Transport> Transport::Remove(msc_handle *handle)
{
    return Transports().Remove(handle);
}

std::shared_ptr<KeyArbiter> Transport::Arbiter() const
{
    const std::lock_guard<std::mutex> lock(m_state);
    return m_arbiter;
}

void Transport::SetDeviceKey(const char *namingKey)
{
    const std::string key = namingKey ? std::string(namingKey).substr(0, kLongestDeviceKey) : "";
    const std::lock_guard<std::mutex> lock(m_state);
    if (key == m_deviceKey)
        return;
    m_deviceKey = key;
    m_arbiter = key.empty() ? nullptr : KeyArbiter::Of(key);
}

void Transport::WarnOnceOfOthers()
{
    if (!m_warned.exchange(true))
        fprintf(stderr, "KeyLink: %s has no naming key, other programs may disturb its commands\n",
                m_path.c_str());
}

void Transport::SetBootNonce(const uint8_t *nonce)
{
    const std::lock_guard<std::mutex> lock(m_state);
    m_hasNonce = nonce != nullptr;
    if (nonce)
        std::copy_n(nonce, m_nonce.size(), m_nonce.begin());
}

int Transport::CheckBootNonce(const uint8_t *nonce) const
{
    const std::lock_guard<std::mutex> lock(m_state);
    if (!nonce || !m_hasNonce)
        return 0;
    return std::equal(m_nonce.begin(), m_nonce.end(), nonce) ? 1 : -1;
}

ScsiDevice::Result Transport::Run(const uint8_t *block, ScsiDevice::Direction direction,
                                  uint8_t *data, uint32_t &length, uint32_t timeoutMs)
{
    if (m_dead)
        return ScsiDevice::Result::Gone;
    const ScsiDevice::Result result =
        m_device->Execute(block, key_wire::kBlockLength, direction, data, length, timeoutMs);
    if (result == ScsiDevice::Result::Gone)
        m_dead = true;
    return result;
}

int Transport::Exchange(const uint8_t *command, size_t commandLength, uint8_t *response,
                        size_t *responseLength, uint32_t timeoutMs)
{
    const std::lock_guard<std::mutex> lock(m_exchange);
    m_lastNumber = 0;
    uint8_t block[key_wire::kBlockLength] = {key_wire::kExchange, key_wire::kSend};
    write_be32(block + key_wire::kExchangeLengthAt, static_cast<uint32_t>(commandLength));
    auto length = static_cast<uint32_t>(commandLength);
    switch (Run(block, ScsiDevice::Direction::ToDevice, const_cast<uint8_t *>(command), length,
                timeoutMs)) {
    case ScsiDevice::Result::Done:
        break;
    case ScsiDevice::Result::TimedOut:
        pal_sleep_ms(kFirmwareRestMs);
        break;
    case ScsiDevice::Result::Broken:
        return MSC_NO_ANSWER;
    case ScsiDevice::Result::Gone:
        return MSC_GONE;
    default:
        return MSC_FAILED;
    }
    return Fetch(response, responseLength, timeoutMs);
}

int Transport::Fetch(uint8_t *response, size_t *responseLength, uint32_t timeoutMs)
{
    uint8_t block[key_wire::kBlockLength] = {key_wire::kExchange, key_wire::kFetch};
    write_be32(block + key_wire::kExchangeLengthAt, static_cast<uint32_t>(*responseLength));
    for (int attempt = 1; attempt <= kFetchTries; ++attempt) {
        if (attempt > 1)
            pal_sleep_ms(kBetweenFetchesMs);
        auto length = static_cast<uint32_t>(*responseLength);
        const ScsiDevice::Result fetched =
            Run(block, ScsiDevice::Direction::FromDevice, response, length, timeoutMs);
        if (fetched == ScsiDevice::Result::Gone)
            return MSC_GONE;
        if (fetched != ScsiDevice::Result::Done)
            continue;
        if (SaysTryAgain(response, length) && attempt < kFetchTries)
            continue;
        *responseLength = length;
        if (length >= kStatusLength + 4)
            m_lastNumber = read_le32(response);
        return MSC_OK;
    }
    return MSC_NO_ANSWER;
}

ScsiDevice::Result Transport::Move(uint8_t operation, uint32_t file, uint32_t position,
                                   uint8_t *data, uint32_t &length, uint32_t timeoutMs)
{
    uint8_t block[key_wire::kBlockLength] = {key_wire::kBulk, operation};
    write_be32(block + key_wire::kBulkHandleAt, file);
    write_be32(block + key_wire::kBulkPositionAt, position);
    write_be32(block + key_wire::kBulkLengthAt, length);
    const std::lock_guard<std::mutex> lock(m_exchange);
    return Run(block,
               operation == key_wire::kBulkRead ? ScsiDevice::Direction::FromDevice
                                                : ScsiDevice::Direction::ToDevice,
               data, length, timeoutMs);
}

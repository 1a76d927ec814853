#include "didu/transport/arbiter.h"
#include "didu/transport/enumerate.h"
#include "didu/transport/key_wire.h"
#include "didu/transport/transport.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace
{

constexpr size_t kLargestCommand = key_wire::kLargestTransfer;
constexpr size_t kUsualAnswer = 64;
constexpr uint32_t kProbeTimeoutMs = 5000;

int Gone(msc_handle *handle)
{
    handle_destroy_by_transport(handle);
    return -1;
}

int MoveFileData(uint8_t operation, msc_handle *handle, uint32_t file, uint32_t position,
                 uint8_t *data, uint32_t length, uint32_t *transferred, uint32_t timeoutMs)
{
    if (transferred)
        *transferred = 0;
    const std::shared_ptr<Transport> transport = Transport::Find(handle);
    if (!transport || !data || !transferred || length == 0 || length > key_wire::kLargestTransfer)
        return -1;
    const std::shared_ptr<KeyArbiter> arbiter = transport->Arbiter();
    if (arbiter && file != 0 && !arbiter->References().Has(handle, LongLock::Kind::File, file))
        return 1;
    const ScsiDevice::Result result =
        transport->Move(operation, file, position, data, length, timeoutMs);
    if (result == ScsiDevice::Result::Gone)
        return Gone(handle);
    if (result != ScsiDevice::Result::Done && result != ScsiDevice::Result::Refused)
        return -1;
    *transferred = length;
    return result == ScsiDevice::Result::Done ? 0 : 1;
}

} // namespace

int msc_transact_apdu(msc_handle *handle, const uint8_t *command, size_t commandLength,
                      uint8_t *response, size_t *responseLength, uint32_t timeoutMs)
{
    const std::shared_ptr<Transport> transport = Transport::Find(handle);
    if (!transport)
        return MSC_GONE;
    if (!command || commandLength == 0 || commandLength > kLargestCommand)
        return MSC_FAILED;
    const size_t wanted = response && responseLength ? *responseLength : 0;
    if (wanted >= 2) {
        *responseLength = std::min(wanted, key_wire::kLargestTransfer);
        return transport->Exchange(command, commandLength, response, responseLength, timeoutMs);
    }

    // Nobody has room for a status word, but the key's answer must be fetched all the same.
    uint8_t unread[kUsualAnswer];
    size_t length = wanted == 0 ? 2 : sizeof unread;
    const int result = transport->Exchange(command, commandLength, unread, &length, timeoutMs);
    if (result == MSC_OK && wanted > 0) {
        *responseLength = std::min(wanted, length);
        memcpy(response, unread, *responseLength);
    }
    return result;
}

int msc_bulk_read(msc_handle *handle, uint32_t file, uint32_t position, uint8_t *data,
                  uint32_t length, uint32_t *transferred, uint32_t timeoutMs)
{
    return MoveFileData(key_wire::kBulkRead, handle, file, position, data, length, transferred,
                        timeoutMs);
}

int msc_bulk_write(msc_handle *handle, uint32_t file, uint32_t position, const uint8_t *data,
                   uint32_t length, uint32_t *transferred, uint32_t timeoutMs)
{
    return MoveFileData(key_wire::kBulkWrite, handle, file, position, const_cast<uint8_t *>(data),
                        length, transferred, timeoutMs);
}

int msc_bulk_supported(msc_handle *handle)
{
    uint8_t byte = 0;
    uint32_t transferred = 0;
    return msc_bulk_read(handle, 0, 0, &byte, 1, &transferred, kProbeTimeoutMs) == 0;
}

void msc_set_device_key(msc_handle *handle, const char *namingKey)
{
    if (const std::shared_ptr<Transport> transport = Transport::Find(handle))
        transport->SetDeviceKey(namingKey);
}

void msc_set_boot_nonce(msc_handle *handle, const uint8_t *nonce)
{
    if (const std::shared_ptr<Transport> transport = Transport::Find(handle))
        transport->SetBootNonce(nonce);
}

int msc_check_boot_nonce(msc_handle *handle, const uint8_t *nonce)
{
    const std::shared_ptr<Transport> transport = Transport::Find(handle);
    return transport ? transport->CheckBootNonce(nonce) : 0;
}

msc_handle *msc_open(const char *path)
try {
    std::unique_ptr<ScsiDevice> device = ScsiDevice::Open(path);
    if (!device)
        return nullptr;
    auto transport = std::make_shared<Transport>(path, std::move(device));
    std::vector<msc_device_entry> keys;
    ListKeys(keys);
    for (const msc_device_entry &key : keys)
        if (transport->Path() == key.path)
            transport->SetDeviceKey(key.naming_key);
    return Transport::Register(std::move(transport));
} catch (const std::bad_alloc &) {
    return nullptr;
}

void msc_close(msc_handle *handle)
{
    const std::shared_ptr<Transport> transport = Transport::Remove(handle);
    if (const std::shared_ptr<KeyArbiter> arbiter = transport ? transport->Arbiter() : nullptr)
        arbiter->References().DropAll(handle);
}

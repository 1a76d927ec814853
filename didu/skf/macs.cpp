#include "didu/skf/connections.h"
#include "didu/skf/host_sym.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <algorithm>
#include <cstring>

namespace
{

// The last block of a message's CBC encryption.
struct host_mac
{
    ~host_mac() { WipeMemory(value, sizeof value); }

    std::mutex mutex;
    std::unique_ptr<Sm4Cipher> context; // none once it is finished
    uint8_t value[kSm4Block];           // after the blocks so far
};

uint32_t host_mac_process(host_mac &mac, const BYTE *data, size_t length)
{
    if (!mac.context)
        return SAR_INVALIDHANDLEERR;
    if (length == 0 || length % kSm4Block != 0)
        return SAR_INDATALENERR;
    if (!data)
        return SAR_INVALIDPARAMERR;
    uint8_t encrypted[4096];
    const WipeAtEnd wipe(encrypted, std::min(length, sizeof encrypted));
    while (length > 0) {
        const size_t piece = std::min(length, sizeof encrypted);
        if (!mac.context->Update(data, piece, encrypted))
            return SAR_FAIL;
        memcpy(mac.value, encrypted + piece - kSm4Block, kSm4Block);
        data += piece;
        length -= piece;
    }
    return SAR_OK;
}

Held<host_mac> MacOf(HANDLE handle)
{
    return Held(ObjectOf<host_mac>(handle, HANDLE_MAC));
}

bool IsTooSmall(ULONG *length)
{
    const bool isTooSmall = *length < kSm4Block;
    *length = kSm4Block;
    return isTooSmall;
}

} // namespace

ULONG SKF_MacInit(HANDLE hKey, const BLOCKCIPHERPARAM *pMacParam, HANDLE *phMac)
{
    if (!handle_validate(hKey, HANDLE_SESSION_KEY))
        return SAR_INVALIDHANDLEERR;
    if (!pMacParam || !phMac)
        return SAR_INVALIDPARAMERR;
    const std::shared_ptr<host_sym> sym = ObjectOf<host_sym>(hKey, HANDLE_SESSION_KEY);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    auto mac = std::make_shared<host_mac>();
    memcpy(mac->value, pMacParam->IV, sizeof mac->value);
    mac->context = Sm4Cipher::Make(Sm4Cipher::Mode::Cbc, true, sym->key);
    if (!mac->context || !mac->context->Begin(mac->value))
        return SAR_FAIL;
    const HANDLE handle = handle_create(HANDLE_MAC, handle_get_transport(hKey), 0);
    if (!handle || !AttachObject(handle, std::move(mac))) {
        handle_destroy(handle);
        return SAR_MEMORYERR;
    }
    *phMac = handle;
    return SAR_OK;
}

ULONG SKF_Mac(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen, BYTE *pbMacData, ULONG *pulMacLen)
{
    if (!handle_validate(hMac, HANDLE_MAC))
        return SAR_INVALIDHANDLEERR;
    if (!pulMacLen)
        return SAR_INVALIDPARAMERR;
    if (!pbMacData) {
        *pulMacLen = kSm4Block;
        return SAR_OK;
    }
    const Held<host_mac> mac = MacOf(hMac);
    if (!mac || !mac->context)
        return SAR_INVALIDHANDLEERR;
    if (IsTooSmall(pulMacLen))
        return SAR_BUFFER_TOO_SMALL;
    const uint32_t result = host_mac_process(*mac, pbData, ulDataLen);
    if (result == SAR_OK || result == SAR_INDATALENERR)
        mac->context.reset();
    if (result == SAR_OK)
        memcpy(pbMacData, mac->value, kSm4Block);
    return result;
}

ULONG SKF_MacUpdate(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen)
{
    if (!handle_validate(hMac, HANDLE_MAC))
        return SAR_INVALIDHANDLEERR;
    if (!pbData || ulDataLen == 0)
        return SAR_INVALIDPARAMERR;
    const Held<host_mac> mac = MacOf(hMac);
    return mac ? host_mac_process(*mac, pbData, ulDataLen) : uint32_t{SAR_INVALIDHANDLEERR};
}

ULONG SKF_MacFinal(HANDLE hMac, BYTE *pbMacData, ULONG *pulMacDataLen)
{
    if (!handle_validate(hMac, HANDLE_MAC))
        return SAR_INVALIDHANDLEERR;
    if (!pulMacDataLen)
        return SAR_INVALIDPARAMERR;
    if (!pbMacData) {
        *pulMacDataLen = kSm4Block;
        return SAR_OK;
    }
    const Held<host_mac> mac = MacOf(hMac);
    const bool isOpen = mac && mac->context;
    if (isOpen && IsTooSmall(pulMacDataLen))
        return SAR_BUFFER_TOO_SMALL; // the value can still be fetched
    if (isOpen)
        memcpy(pbMacData, mac->value, kSm4Block);
    msc_handle *transport = handle_get_transport(hMac);
    handle_destroy(hMac);
    CloseIfUnused(transport);
    return isOpen ? SAR_OK : SAR_INVALIDHANDLEERR;
}

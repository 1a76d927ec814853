#include "didu/shared/give_bytes.h"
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

void host_mac_process(host_mac &mac, const BYTE *data, size_t length)
{
    Require(length > 0 && length % kSm4Block == 0, SAR_INDATALENERR);
    Require(data);
    uint8_t encrypted[4096];
    const WipeAtEnd wipe(encrypted, std::min(length, sizeof encrypted));
    while (length > 0) {
        const size_t piece = std::min(length, sizeof encrypted);
        Require(mac.context->Update(data, piece, encrypted), SAR_FAIL);
        memcpy(mac.value, encrypted + piece - kSm4Block, kSm4Block);
        data += piece;
        length -= piece;
    }
}

// One that isn't finished.
Held<host_mac> MacOf(HANDLE handle)
{
    Held<host_mac> mac(ObjectOf<host_mac>(handle, HANDLE_MAC));
    Require(mac && mac->context, SAR_INVALIDHANDLEERR);
    return mac;
}

} // namespace

ULONG SKF_MacInit(HANDLE hKey, const BLOCKCIPHERPARAM *pMacParam, HANDLE *phMac)
{
    return SkfResultOf([&] {
        Require(handle_validate(hKey, HANDLE_SESSION_KEY), SAR_INVALIDHANDLEERR);
        Require(pMacParam && phMac);
        const std::shared_ptr<host_sym> sym = ObjectOf<host_sym>(hKey, HANDLE_SESSION_KEY);
        Require(sym != nullptr, SAR_INVALIDHANDLEERR);
        auto mac = std::make_shared<host_mac>();
        memcpy(mac->value, pMacParam->IV, sizeof mac->value);
        mac->context = Sm4Cipher::Make(Sm4Cipher::Mode::Cbc, true, sym->key);
        Require(mac->context && mac->context->Begin(mac->value), SAR_FAIL);
        *phMac = NewHandle(HANDLE_MAC, handle_get_transport(hKey), std::move(mac));
    });
}

ULONG SKF_Mac(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen, BYTE *pbMacData, ULONG *pulMacLen)
{
    return SkfResultOf([&] {
        Require(handle_validate(hMac, HANDLE_MAC), SAR_INVALIDHANDLEERR);
        Require(pulMacLen);
        if (!pbMacData) {
            *pulMacLen = kSm4Block;
            return;
        }
        const Held<host_mac> mac = MacOf(hMac);
        const bool hasRoom = *pulMacLen >= kSm4Block;
        *pulMacLen = kSm4Block;
        Require(hasRoom, SAR_BUFFER_TOO_SMALL);
        const uint32_t result = SkfResultOf([&] { host_mac_process(*mac, pbData, ulDataLen); });
        if (result == SAR_OK || result == SAR_INDATALENERR)
            mac->context.reset();
        Check(result);
        memcpy(pbMacData, mac->value, kSm4Block);
    });
}

ULONG SKF_MacUpdate(HANDLE hMac, const BYTE *pbData, ULONG ulDataLen)
{
    return SkfResultOf([&] {
        Require(handle_validate(hMac, HANDLE_MAC), SAR_INVALIDHANDLEERR);
        Require(pbData && ulDataLen > 0);
        host_mac_process(*MacOf(hMac), pbData, ulDataLen);
    });
}

ULONG SKF_MacFinal(HANDLE hMac, BYTE *pbMacData, ULONG *pulMacDataLen)
{
    return SkfResultOf([&] {
        Require(handle_validate(hMac, HANDLE_MAC), SAR_INVALIDHANDLEERR);
        Require(pulMacDataLen);
        if (!pbMacData) {
            *pulMacDataLen = kSm4Block;
            return;
        }
        const Held<host_mac> mac(ObjectOf<host_mac>(hMac, HANDLE_MAC));
        const bool isOpen = mac && mac->context;
        if (isOpen) // with too small a buffer it stays so
            GiveBytes({mac->value, kSm4Block}, pbMacData, pulMacDataLen);
        msc_handle *transport = handle_get_transport(hMac);
        handle_destroy(hMac);
        CloseIfUnused(transport);
        Require(isOpen, SAR_INVALIDHANDLEERR);
    });
}

#include "didu/shared/skf_commands.h"
#include "didu/skf/compact_cipher.h"
#include "didu/skf/connections.h"
#include "didu/skf/host_sym.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <algorithm>
#include <cstring>

namespace
{

uint32_t MakeHandle(msc_handle *transport, ULONG algorithm, const uint8_t *key, HANDLE *made)
{
    const HANDLE handle = handle_create(HANDLE_SESSION_KEY, transport, 0);
    if (!handle || !AttachObject(handle, std::make_shared<host_sym>(algorithm, key))) {
        handle_destroy(handle);
        return SAR_MEMORYERR;
    }
    *made = handle;
    return SAR_OK;
}

// Null also for a handle whose key never left its device.
Held<host_sym> SymOf(HANDLE key)
{
    return Held(ObjectOf<host_sym>(key, HANDLE_SESSION_KEY));
}

uint32_t Init(HANDLE key, const BLOCKCIPHERPARAM &parameters, int encrypts)
{
    const Held<host_sym> sym = SymOf(key);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (parameters.IVLen > sizeof sym->iv)
        return SAR_INVALIDPARAMERR;
    if (parameters.IVLen > 0) {
        memset(sym->iv, 0, sizeof sym->iv);
        memcpy(sym->iv, parameters.IV, parameters.IVLen);
    }
    sym->padding = parameters.PaddingType;
    return host_sym_begin(*sym, encrypts);
}

} // namespace

ULONG SKF_SetSymmKey(DEVHANDLE hDev, const BYTE *pbKey, ULONG ulAlgID, HANDLE *phKey)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbKey || !phKey)
        return SAR_INVALIDPARAMERR;
    if (sm4_mode(ulAlgID) == 0)
        return SAR_NOTSUPPORTYETERR;
    return MakeHandle(device.Transport(), ulAlgID, pbKey, phKey);
}

ULONG SKF_ImportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const BYTE *pbWrappedData,
                           ULONG ulWrappedLen, HANDLE *phKey)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbWrappedData || !phKey || ulWrappedLen == 0)
        return SAR_INVALIDPARAMERR;
    if (sm4_mode(ulAlgId) == 0)
        return SAR_NOTSUPPORTYETERR;
    const auto &wrapped = *reinterpret_cast<const ECCCIPHERBLOB *>(pbWrappedData);
    if (ulWrappedLen < kCipherBlobHeader || wrapped.CipherLen > kLongestCipher ||
        ulWrappedLen < kCipherBlobHeader + wrapped.CipherLen)
        return SAR_INDATALENERR;

    const size_t compactLength = kCompactHeader + wrapped.CipherLen;
    Command command(skf_commands::kImportSessionKey, 8 + compactLength);
    command.Number(container.Number()).Number(static_cast<uint32_t>(compactLength));
    uint8_t key[2 * kSm4Block]; // a longer answer is no key, either
    const WipeAtEnd wipe(key, sizeof key);
    size_t length = sizeof key;
    if (const uint32_t result = container.Send(AppendCompact(command, wrapped), key, length))
        return result;
    return length == kSm4Block ? MakeHandle(container.Transport(), ulAlgId, key, phKey)
                               : uint32_t{SAR_FAIL};
}

ULONG SKF_EncryptInit(HANDLE hKey, BLOCKCIPHERPARAM EncryptParam)
{
    return Init(hKey, EncryptParam, 1);
}

ULONG SKF_DecryptInit(HANDLE hKey, BLOCKCIPHERPARAM DecryptParam)
{
    return Init(hKey, DecryptParam, 0);
}

ULONG SKF_Encrypt(HANDLE hKey, const BYTE *pbData, ULONG ulDataLen, BYTE *pbEncryptedData,
                  ULONG *pulEncryptedLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pbData || !pulEncryptedLen)
        return SAR_INVALIDPARAMERR;
    if (pbEncryptedData)
        return host_sym_oneshot(*sym, 1, pbData, ulDataLen, pbEncryptedData, pulEncryptedLen);
    const size_t blocks = (size_t{ulDataLen} + kSm4Block - 1) / kSm4Block;
    *pulEncryptedLen = static_cast<ULONG>(blocks * kSm4Block);
    return SAR_OK;
}

ULONG SKF_Decrypt(HANDLE hKey, const BYTE *pbEncryptedData, ULONG ulEncryptedLen, BYTE *pbData,
                  ULONG *pulDataLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pbEncryptedData || !pulDataLen)
        return SAR_INVALIDPARAMERR;
    if (pbData)
        return host_sym_oneshot(*sym, 0, pbEncryptedData, ulEncryptedLen, pbData, pulDataLen);
    *pulDataLen = ulEncryptedLen;
    return SAR_OK;
}

ULONG SKF_EncryptUpdate(HANDLE hKey, const BYTE *pbData, ULONG ulDataLen, BYTE *pbEncryptedData,
                        ULONG *pulEncryptedLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pbData || !pulEncryptedLen)
        return SAR_INVALIDPARAMERR;
    return host_sym_update(*sym, 1, pbData, ulDataLen, pbEncryptedData, pulEncryptedLen);
}

ULONG SKF_DecryptUpdate(HANDLE hKey, const BYTE *pbEncryptedData, ULONG ulEncryptedLen,
                        BYTE *pbData, ULONG *pulDataLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pbEncryptedData || !pulDataLen)
        return SAR_INVALIDPARAMERR;
    return host_sym_update(*sym, 0, pbEncryptedData, ulEncryptedLen, pbData, pulDataLen);
}

ULONG SKF_EncryptFinal(HANDLE hKey, BYTE *pbEncryptedData, ULONG *pulEncryptedDataLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pulEncryptedDataLen)
        return SAR_INVALIDPARAMERR;
    return host_sym_finish(*sym, pbEncryptedData, pulEncryptedDataLen);
}

// Updates have handed over every block; padding stays in the data.
ULONG SKF_DecryptFinal(HANDLE hKey, BYTE *, ULONG *pulDecryptedDataLen)
{
    const Held<host_sym> sym = SymOf(hKey);
    if (!sym)
        return SAR_INVALIDHANDLEERR;
    if (!pulDecryptedDataLen)
        return SAR_INVALIDPARAMERR;
    *pulDecryptedDataLen = 0;
    sym->context.reset();
    return SAR_OK;
}

ULONG SKF_CloseHandle(HANDLE hHandle)
{
    msc_handle *transport = handle_get_transport(hHandle);
    if (!transport)
        return SAR_INVALIDHANDLEERR;
    const int type = handle_get_type(hHandle);
    const bool isOnHost = type >= HANDLE_SESSION_KEY && handle_get_fw_handle(hHandle) == 0 &&
                          handle_get_private_data(hHandle);
    if (!isOnHost) {
        const Target target = Target::Any(hHandle);
        if (target.IsValid())
            target.Close(skf_commands::kCloseHandle);
    }
    handle_destroy(hHandle);
    CloseIfUnused(transport);
    return SAR_OK;
}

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

HANDLE MakeHandle(const Target &target, ULONG algorithm, const uint8_t *key)
{
    return NewHandle(HANDLE_SESSION_KEY, target.Transport(),
                     std::make_shared<host_sym>(algorithm, key));
}

// There is none behind a handle whose key never left its device.
Held<host_sym> SymOf(HANDLE key)
{
    Held<host_sym> sym(ObjectOf<host_sym>(key, HANDLE_SESSION_KEY));
    Require(static_cast<bool>(sym), SAR_INVALIDHANDLEERR);
    return sym;
}

void Init(HANDLE key, const BLOCKCIPHERPARAM &parameters, int encrypts)
{
    const Held<host_sym> sym = SymOf(key);
    Require(parameters.IVLen <= sizeof sym->iv);
    if (parameters.IVLen > 0) {
        memset(sym->iv, 0, sizeof sym->iv);
        memcpy(sym->iv, parameters.IV, parameters.IVLen);
    }
    sym->padding = parameters.PaddingType;
    host_sym_begin(*sym, encrypts);
}

} // namespace

ULONG SKF_SetSymmKey(DEVHANDLE hDev, const BYTE *pbKey, ULONG ulAlgID, HANDLE *phKey)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pbKey && phKey);
        Require(sm4_mode(ulAlgID) > 0, SAR_NOTSUPPORTYETERR);
        *phKey = MakeHandle(device, ulAlgID, pbKey);
    });
}

ULONG SKF_ImportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const BYTE *pbWrappedData,
                           ULONG ulWrappedLen, HANDLE *phKey)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pbWrappedData && phKey && ulWrappedLen > 0);
        Require(sm4_mode(ulAlgId) > 0, SAR_NOTSUPPORTYETERR);
        const auto &wrapped = *reinterpret_cast<const ECCCIPHERBLOB *>(pbWrappedData);
        Require(ulWrappedLen >= kCipherBlobHeader && wrapped.CipherLen <= kLongestCipher &&
                    ulWrappedLen >= kCipherBlobHeader + wrapped.CipherLen,
                SAR_INDATALENERR);

        const size_t compactLength = kCompactHeader + wrapped.CipherLen;
        Command command(skf_commands::kImportSessionKey, 8 + compactLength);
        command.Number(container.Number()).Number(static_cast<uint32_t>(compactLength));
        uint8_t key[2 * kSm4Block]; // a longer answer is no key, either
        const WipeAtEnd wipe(key, sizeof key);
        size_t length = sizeof key;
        container.Send(AppendCompact(command, wrapped), key, length);
        Require(length == kSm4Block, SAR_FAIL);
        *phKey = MakeHandle(container, ulAlgId, key);
    });
}

ULONG SKF_EncryptInit(HANDLE hKey, BLOCKCIPHERPARAM EncryptParam)
{
    return SkfResultOf([&] { Init(hKey, EncryptParam, 1); });
}

ULONG SKF_DecryptInit(HANDLE hKey, BLOCKCIPHERPARAM DecryptParam)
{
    return SkfResultOf([&] { Init(hKey, DecryptParam, 0); });
}

ULONG SKF_Encrypt(HANDLE hKey, const BYTE *pbData, ULONG ulDataLen, BYTE *pbEncryptedData,
                  ULONG *pulEncryptedLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pbData && pulEncryptedLen);
        if (pbEncryptedData)
            return host_sym_oneshot(*sym, 1, pbData, ulDataLen, pbEncryptedData, pulEncryptedLen);
        const size_t blocks = (size_t{ulDataLen} + kSm4Block - 1) / kSm4Block;
        *pulEncryptedLen = static_cast<ULONG>(blocks * kSm4Block);
    });
}

ULONG SKF_Decrypt(HANDLE hKey, const BYTE *pbEncryptedData, ULONG ulEncryptedLen, BYTE *pbData,
                  ULONG *pulDataLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pbEncryptedData && pulDataLen);
        if (pbData)
            return host_sym_oneshot(*sym, 0, pbEncryptedData, ulEncryptedLen, pbData, pulDataLen);
        *pulDataLen = ulEncryptedLen;
    });
}

ULONG SKF_EncryptUpdate(HANDLE hKey, const BYTE *pbData, ULONG ulDataLen, BYTE *pbEncryptedData,
                        ULONG *pulEncryptedLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pbData && pulEncryptedLen);
        host_sym_update(*sym, 1, pbData, ulDataLen, pbEncryptedData, pulEncryptedLen);
    });
}

ULONG SKF_DecryptUpdate(HANDLE hKey, const BYTE *pbEncryptedData, ULONG ulEncryptedLen,
                        BYTE *pbData, ULONG *pulDataLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pbEncryptedData && pulDataLen);
        host_sym_update(*sym, 0, pbEncryptedData, ulEncryptedLen, pbData, pulDataLen);
    });
}

ULONG SKF_EncryptFinal(HANDLE hKey, BYTE *pbEncryptedData, ULONG *pulEncryptedDataLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pulEncryptedDataLen);
        host_sym_finish(*sym, pbEncryptedData, pulEncryptedDataLen);
    });
}

// Updates have handed over every block; padding stays in the data.
ULONG SKF_DecryptFinal(HANDLE hKey, BYTE *, ULONG *pulDecryptedDataLen)
{
    return SkfResultOf([&] {
        const Held<host_sym> sym = SymOf(hKey);
        Require(pulDecryptedDataLen);
        *pulDecryptedDataLen = 0;
        sym->context.reset();
    });
}

ULONG SKF_CloseHandle(HANDLE hHandle)
{
    return SkfResultOf([&] {
        msc_handle *transport = handle_get_transport(hHandle);
        Require(transport, SAR_INVALIDHANDLEERR);
        const int type = handle_get_type(hHandle);
        const bool isOnHost = type >= HANDLE_SESSION_KEY && handle_get_fw_handle(hHandle) == 0 &&
                              handle_get_private_data(hHandle);
        if (!isOnHost)
            Target::Any(hHandle).Close(skf_commands::kCloseHandle);
        handle_destroy(hHandle);
        CloseIfUnused(transport);
    });
}

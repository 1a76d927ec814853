#include "didu/legacy/skf/crypto/session_keys.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/sm2_records.h"
#include "didu/legacy/skf/keys/container_keys.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <cstddef>

namespace
{

constexpr size_t kPlainKey = 16;

// An ECCCIPHERBLOB that may end before its text does
SecretBytes CipherIn(const ByteView &bytes)
{
    constexpr size_t kHeader = offsetof(ECCCIPHERBLOB, Cipher);
    Require(bytes.size > kHeader);
    const auto &record = *reinterpret_cast<const ECCCIPHERBLOB *>(bytes.data);
    Require(record.CipherLen >= 1 && record.CipherLen <= bytes.size - kHeader);
    return CipherIn(record);
}

// Longer texts carry the key in front, unless the algorithm wants all of it.
ByteView KeyIn(const SecretBytes &text, const CipherChoice &choice)
{
    const bool isWhole = choice.algorithm == kTokenAes256 || choice.algorithm == kToken3Des ||
                         text.size() < kPlainKey;
    return isWhole ? ByteView(text) : ByteView(text).First(kPlainKey);
}

} // namespace

ULONG SKF_ImportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const BYTE *pbWrapedData,
                           ULONG ulWrapedLen, HANDLE *phKey)
{
    return Export(
        __func__, {{"hContainer", hContainer}, {"ulAlgId", ulAlgId}, {"ulWrapedLen", ulWrapedLen}},
        [&] {
            Require(hContainer && pbWrapedData && ulWrapedLen > 0 && phKey);
            const ByteView wrapped(pbWrapedData, ulWrapedLen);
            ContainerCall container(hContainer, g_librarySet.noExchangeKey);
            const uint16_t file = container.record.exchange.ulPriFileID;
            Require(file != 0, g_librarySet.noExchangeKey);
            const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgId);
            const SecretBytes text =
                container.record.bConType == kSm2Keys
                    ? ZNCryptSM2Decrypt(container.token, file, CipherIn(wrapped))
                    : ZNCryptRSADecrypt(container.token, file, RsaPadding::Pkcs1, wrapped);
            *phKey = Sym_ImportKey(container, choice, KeyIn(text, choice));
        });
}

ULONG SKF_SetSymmKey(DEVHANDLE hDev, const BYTE *pbKey, ULONG ulAlgID, HANDLE *phKey)
{
    return Export(__func__, {{"hDev", hDev}, {"ulAlgID", ulAlgID}}, [&] {
        Require(hDev && pbKey && phKey);
        const DeviceCall call(hDev);
        const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgID);
        *phKey = Sym_ImportKey(call, choice, {pbKey, choice.KeyLength()});
    });
}

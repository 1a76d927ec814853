#include "didu/shared/skf_commands.h"
#include "didu/skf/compact_cipher.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kDigestLength = 32;
constexpr size_t kLongestAnswer = 65535;
constexpr size_t kLongestWrappedKey = kCompactHeader + 324;

static_assert(sizeof(ECCPUBLICKEYBLOB) == 132 && sizeof(ECCPRIVATEKEYBLOB) == 68 &&
                  sizeof(ECCSIGNATUREBLOB) == 128 &&
                  offsetof(ENVELOPEDKEYBLOB, ECCCipherBlob) + kCipherBlobHeader == 372,
              "blobs travel as they lie in memory");

} // namespace

ULONG SKF_GenECCKeyPair(HCONTAINER hContainer, ULONG ulAlgId, ECCPUBLICKEYBLOB *pBlob)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pBlob)
        return SAR_INVALIDPARAMERR;
    ECCPUBLICKEYBLOB answer;
    Command command(skf_commands::kGenerateKeyPair);
    const uint32_t result = container.SendForAll(command.Number(container.Number()).Number(ulAlgId),
                                                 &answer, sizeof answer);
    if (result == SAR_OK)
        *pBlob = answer;
    return result;
}

ULONG SKF_ImportECCKeyPair(HCONTAINER hContainer, const ENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pEnvelopedKeyBlob || pEnvelopedKeyBlob->ECCCipherBlob.CipherLen > kLongestCipher)
        return SAR_INVALIDPARAMERR;
    const size_t length = offsetof(ENVELOPEDKEYBLOB, ECCCipherBlob) + kCipherBlobHeader +
                          pEnvelopedKeyBlob->ECCCipherBlob.CipherLen;
    Command command(skf_commands::kImportKeyPair, 4 + length);
    return container.Send(command.Number(container.Number()).Bytes(pEnvelopedKeyBlob, length));
}

ULONG SKF_ECCSignData(HCONTAINER hContainer, const BYTE *pbDigest, ULONG ulDigestLen,
                      ECCSIGNATUREBLOB *pSignature)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbDigest || !pSignature || ulDigestLen != kDigestLength)
        return SAR_INVALIDPARAMERR;
    ECCSIGNATUREBLOB answer;
    Command command(skf_commands::kSign);
    const uint32_t result = container.SendForAll(
        command.Number(container.Number()).Bytes(pbDigest, ulDigestLen), &answer, sizeof answer);
    if (result == SAR_OK)
        *pSignature = answer;
    return result;
}

ULONG SKF_ECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                    ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pECCPubKeyBlob || !pbData || !pSignature || ulDataLen != kDigestLength)
        return SAR_INVALIDPARAMERR;
    Command command(skf_commands::kVerify,
                    sizeof *pECCPubKeyBlob + kDigestLength + sizeof *pSignature);
    return device.Send(command.Bytes(pECCPubKeyBlob, sizeof *pECCPubKeyBlob)
                           .Bytes(pbData, ulDataLen)
                           .Bytes(pSignature, sizeof *pSignature));
}

ULONG SKF_ExtECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                       ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    return SKF_ECCVerify(hDev, pECCPubKeyBlob, pbData, ulDataLen, pSignature);
}

ULONG SKF_ECCExportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const ECCPUBLICKEYBLOB *pPubKey,
                              ECCCIPHERBLOB *pData, HANDLE *phSessionKey)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pPubKey || !pData || !phSessionKey)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[kLongestWrappedKey];
    size_t length = sizeof answer;
    Command command(skf_commands::kExportSessionKey);
    command.Number(container.Number()).Number(ulAlgId).Bytes(pPubKey, sizeof *pPubKey);
    if (const uint32_t result = container.Send(command, answer, length))
        return result;
    if (length < kCompactHeader)
        return SAR_FAIL;
    // The key itself stays in the device: the handle can't encrypt here.
    const HANDLE handle = handle_create(HANDLE_SESSION_KEY, container.Transport(), 0);
    if (!handle)
        return SAR_MEMORYERR;
    ToBlob(answer, length, *pData);
    *phSessionKey = handle;
    return SAR_OK;
}

ULONG SKF_ExtECCEncrypt(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob,
                        const BYTE *pbPlainText, ULONG ulPlainTextLen, ECCCIPHERBLOB *pCipherText)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pECCPubKeyBlob || !pbPlainText || ulPlainTextLen == 0 || !pCipherText)
        return SAR_INVALIDPARAMERR;
    Command command(skf_commands::kEncrypt, sizeof *pECCPubKeyBlob + 4 + size_t{ulPlainTextLen});
    command.Bytes(pECCPubKeyBlob, sizeof *pECCPubKeyBlob)
        .Number(ulPlainTextLen)
        .Bytes(pbPlainText, ulPlainTextLen);
    if (command.Result() != SAR_OK)
        return command.Result();

    const size_t expected = kCompactHeader + ulPlainTextLen;
    size_t length = std::min(kCipherBlobHeader + ulPlainTextLen, kLongestAnswer);
    SecretBuffer answer;
    if (!answer.Ensure(length))
        return SAR_MEMORYERR;
    if (const uint32_t result = device.Send(command, answer.Data(), length))
        return result;
    if (length != expected) // the caller's blob has room for the plain length only
        return SAR_FAIL;
    ToBlob(answer.Data(), length, *pCipherText);
    return SAR_OK;
}

ULONG SKF_ExtECCDecrypt(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob,
                        const ECCCIPHERBLOB *pCipherText, BYTE *pbPlainText, ULONG *pulPlainTextLen)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pECCPriKeyBlob || !pCipherText || !pbPlainText || !pulPlainTextLen)
        return SAR_INVALIDPARAMERR;
    if (pCipherText->CipherLen > kLongestCipher)
        return SAR_INDATALENERR;
    Command command(skf_commands::kDecrypt,
                    sizeof *pECCPriKeyBlob + kCompactHeader + pCipherText->CipherLen);
    command.Bytes(pECCPriKeyBlob, sizeof *pECCPriKeyBlob);
    AppendCompact(command, *pCipherText);

    // All of the plaintext is fetched, however small the caller's buffer: an answer that is cut
    // would lose its status word.
    const size_t room = *pulPlainTextLen;
    size_t length = std::min(std::max(room, size_t{pCipherText->CipherLen}), kLongestAnswer);
    SecretBuffer answer;
    if (!answer.Ensure(std::max<size_t>(length, 1)))
        return SAR_MEMORYERR;
    if (const uint32_t result = device.Send(command, answer.Data(), length))
        return result;
    *pulPlainTextLen = static_cast<ULONG>(length);
    if (length > room)
        return SAR_BUFFER_TOO_SMALL;
    memcpy(pbPlainText, answer.Data(), length);
    return SAR_OK;
}

ULONG SKF_ExtECCSign(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob, const BYTE *pbData,
                     ULONG ulDataLen, ECCSIGNATUREBLOB *pSignature)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pECCPriKeyBlob || !pbData || !pSignature || ulDataLen != kDigestLength)
        return SAR_INVALIDPARAMERR;
    ECCSIGNATUREBLOB answer;
    Command command(skf_commands::kSignWithKey);
    const uint32_t result = device.SendForAll(
        command.Bytes(pECCPriKeyBlob, sizeof *pECCPriKeyBlob).Bytes(pbData, ulDataLen), &answer,
        sizeof answer);
    if (result == SAR_OK)
        *pSignature = answer;
    return result;
}

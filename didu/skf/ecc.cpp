/*
 * Hands elliptic-curve work to the key: making and importing key pairs, signing, verifying,
 * wrapping a session key, encrypting and decrypting. Calls with a container handle work on that
 * container, and their commands begin with its number; calls with a device handle bring the key
 * along as a blob. Answers are received in local buffers and reach the caller's memory only after
 * the command has succeeded. Ciphertexts of the encrypting, decrypting and exporting calls travel
 * in a compact form, which ToBlob and AppendCompact translate, while an imported envelope goes out
 * as it lies in memory.
 */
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

// Whole structures are copied into commands and out of answers. A change of packing or of a
// field's width has to stop the build here, or the key would read shifted fields.
static_assert(sizeof(ECCPUBLICKEYBLOB) == 132 && sizeof(ECCPRIVATEKEYBLOB) == 68 &&
                  sizeof(ECCSIGNATUREBLOB) == 128 &&
                  offsetof(ENVELOPEDKEYBLOB, ECCCipherBlob) + kCipherBlobHeader == 372,
              "blobs travel as they lie in memory");

} // namespace

ULONG SKF_GenECCKeyPair(HCONTAINER hContainer, ULONG ulAlgId, ECCPUBLICKEYBLOB *pBlob)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pBlob);
        // Filled in place of the caller's blob, which keeps its contents when the command fails.
        ECCPUBLICKEYBLOB answer;
        Command command(skf_commands::kGenerateKeyPair);
        container.SendForAll(command.Number(container.Number()).Number(ulAlgId), &answer,
                             sizeof answer);
        *pBlob = answer;
    });
}

ULONG SKF_ImportECCKeyPair(HCONTAINER hContainer, const ENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        // CipherLen comes from the caller and enters the length below, so it is bounded first.
        Require(pEnvelopedKeyBlob && pEnvelopedKeyBlob->ECCCipherBlob.CipherLen <= kLongestCipher);
        // The blob ends in a cipher of variable length, so its size is counted and not taken from
        // sizeof. The fixed part is 372 bytes: a CipherLen of 16 gives 388, and 392 with the
        // container's number.
        const size_t length = offsetof(ENVELOPEDKEYBLOB, ECCCipherBlob) + kCipherBlobHeader +
                              pEnvelopedKeyBlob->ECCCipherBlob.CipherLen;
        Command command(skf_commands::kImportKeyPair, 4 + length);
        container.Send(command.Number(container.Number()).Bytes(pEnvelopedKeyBlob, length));
    });
}

ULONG SKF_ECCSignData(HCONTAINER hContainer, const BYTE *pbDigest, ULONG ulDigestLen,
                      ECCSIGNATUREBLOB *pSignature)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        // The caller hashes the message beforehand; anything but 32 bytes is refused.
        Require(pbDigest && pSignature && ulDigestLen == kDigestLength);
        ECCSIGNATUREBLOB answer;
        Command command(skf_commands::kSign);
        container.SendForAll(command.Number(container.Number()).Bytes(pbDigest, ulDigestLen),
                             &answer, sizeof answer);
        *pSignature = answer;
    });
}

ULONG SKF_ECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                    ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pECCPubKeyBlob && pbData && pSignature && ulDataLen == kDigestLength);
        // 132 bytes of key, 32 of digest and 128 of signature make 292.
        Command command(skf_commands::kVerify,
                        sizeof *pECCPubKeyBlob + kDigestLength + sizeof *pSignature);
        device.Send(command.Bytes(pECCPubKeyBlob, sizeof *pECCPubKeyBlob)
                        .Bytes(pbData, ulDataLen)
                        .Bytes(pSignature, sizeof *pSignature));
    });
}

ULONG SKF_ExtECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                       ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    // SKF_ECCVerify already takes the public key from its caller, so both calls are one operation.
    return SKF_ECCVerify(hDev, pECCPubKeyBlob, pbData, ulDataLen, pSignature);
}

ULONG SKF_ECCExportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const ECCPUBLICKEYBLOB *pPubKey,
                              ECCCIPHERBLOB *pData, HANDLE *phSessionKey)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pPubKey && pData && phSessionKey);
        uint8_t answer[kLongestWrappedKey];
        size_t length = sizeof answer;
        Command command(skf_commands::kExportSessionKey);
        command.Number(container.Number()).Number(ulAlgId).Bytes(pPubKey, sizeof *pPubKey);
        container.Send(command, answer, length);
        // ToBlob gets at least a whole header to take apart.
        Require(length >= kCompactHeader, SAR_FAIL);
        // The key itself stays in the device: the handle can't encrypt here.
        const HANDLE handle = handle_create(HANDLE_SESSION_KEY, container.Transport(), 0);
        // Checked before either output is written, so a failure here leaves both as they were.
        Require(handle, SAR_MEMORYERR);
        ToBlob(answer, length, *pData);
        *phSessionKey = handle;
    });
}

ULONG SKF_ExtECCEncrypt(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob,
                        const BYTE *pbPlainText, ULONG ulPlainTextLen, ECCCIPHERBLOB *pCipherText)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pECCPubKeyBlob && pbPlainText && ulPlainTextLen > 0 && pCipherText);
        // The four bytes are the plaintext's length, sent between key and text: 16 bytes of
        // plaintext make 132 + 4 + 16 = 152.
        Command command(skf_commands::kEncrypt,
                        sizeof *pECCPubKeyBlob + 4 + size_t{ulPlainTextLen});
        command.Bytes(pECCPubKeyBlob, sizeof *pECCPubKeyBlob)
            .Number(ulPlainTextLen)
            .Bytes(pbPlainText, ulPlainTextLen);

        // The exact size of a compact cipher for this plaintext, as the cipher part is as long as
        // the plaintext. The length below is only the room offered for receiving, at most 65535
        // bytes.
        const size_t expected = kCompactHeader + ulPlainTextLen;
        size_t length = std::min(kCipherBlobHeader + ulPlainTextLen, kLongestAnswer);
        SecretBuffer answer;
        Require(answer.Ensure(length), SAR_MEMORYERR);
        device.Send(command, answer.Data(), length);
        Require(length == expected,
                SAR_FAIL); // the caller's blob has room for the plain length only
        ToBlob(answer.Data(), length, *pCipherText);
    });
}

ULONG SKF_ExtECCDecrypt(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob,
                        const ECCCIPHERBLOB *pCipherText, BYTE *pbPlainText, ULONG *pulPlainTextLen)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        // A null output is refused here, so a caller who wants to learn the length passes a buffer
        // with length zero.
        Require(pECCPriKeyBlob && pCipherText && pbPlainText && pulPlainTextLen);
        // The length is used both to size the command and to read the caller's cipher, so it is
        // bounded before either.
        Require(pCipherText->CipherLen <= kLongestCipher, SAR_INDATALENERR);
        Command command(skf_commands::kDecrypt,
                        sizeof *pECCPriKeyBlob + kCompactHeader + pCipherText->CipherLen);
        command.Bytes(pECCPriKeyBlob, sizeof *pECCPriKeyBlob);
        AppendCompact(command, *pCipherText);

        // All of the plaintext is fetched, however small the caller's buffer: an answer that is cut
        // would lose its status word.
        const size_t room = *pulPlainTextLen;
        // With a CipherLen of 100, a caller's room of 16 gives 100 and a room of 200 gives 200.
        size_t length = std::min(std::max(room, size_t{pCipherText->CipherLen}), kLongestAnswer);
        SecretBuffer answer;
        // An empty cipher and a room of zero would otherwise ask for a buffer of no bytes.
        Require(answer.Ensure(std::max<size_t>(length, 1)), SAR_MEMORYERR);
        device.Send(command, answer.Data(), length);
        *pulPlainTextLen = static_cast<ULONG>(length);
        // The length is stored before this check: a caller with room for 16 bytes and a plaintext
        // of 100 gets the error, the number 100 and no plaintext.
        Require(length <= room, SAR_BUFFER_TOO_SMALL);
        memcpy(pbPlainText, answer.Data(), length);
    });
}

ULONG SKF_ExtECCSign(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob, const BYTE *pbData,
                     ULONG ulDataLen, ECCSIGNATUREBLOB *pSignature)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        // The private key comes from the caller and goes out in the command, 68 bytes ahead of the
        // 32 of the digest, so no container is needed.
        Require(pECCPriKeyBlob && pbData && pSignature && ulDataLen == kDigestLength);
        ECCSIGNATUREBLOB answer;
        Command command(skf_commands::kSignWithKey);
        device.SendForAll(
            command.Bytes(pECCPriKeyBlob, sizeof *pECCPriKeyBlob).Bytes(pbData, ulDataLen), &answer,
            sizeof answer);
        *pSignature = answer;
    });
}

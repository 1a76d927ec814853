/*
 * Moves session keys between their forms: into a running digest, out under an SM2 public key, and
 * in from bytes enciphered under another session key. It also encrypts and verifies with the SM2
 * key in a certificate that the caller brings. Each exported function runs its body within Export,
 * checks its arguments first and only then opens a KeyCall or DeviceCall. A filled bKey means that
 * the host has the key's bytes; an empty one sends the work to the card, through the session in
 * onCard.
 */
#include "didu/legacy/ciphers/key_secrets.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/certificates.h"
#include "didu/legacy/skf/crypto/digests.h"
#include "didu/legacy/skf/crypto/session_keys.h"
#include "didu/legacy/skf/crypto/sm2_records.h"

namespace
{

constexpr size_t kBlock = 16, kLongestKey = 32, kNumber = 32;

// Callers pass these numbers as ulKeyFormat, so they are part of the interface.
// VKF_DigestUpdateWithKey takes kUpperCaseHex for the upper limit: a format added behind it is
// refused until that check moves too.
enum KeyFormat : ULONG
{
    kRaw = 0,
    kBase64 = 1,
    kLowerCaseHex = 2,
    kUpperCaseHex = 3
};

// High half of the byte first: 0x3A becomes "3a" or "3A", depending on the digits given.
SecretBytes ToHex(const SecretBytes &key, const char *digits)
{
    SecretBytes text;
    for (const uint8_t byte : key) {
        text.push_back(static_cast<uint8_t>(digits[byte >> 4]));
        text.push_back(static_cast<uint8_t>(digits[byte & 15]));
    }
    return text;
}

SecretBytes ToBase64(const SecretBytes &key)
{
    // Four characters for each started group of three bytes: a 16-byte key gives (16 + 2) / 3 * 4
    // = 24 characters in a buffer of 25.
    SecretBytes text((key.size() + 2) / 3 * 4 + 1); // and a closing zero
    EVP_EncodeBlock(text.data(), key.data(), static_cast<int>(key.size()));
    // EVP_EncodeBlock closes the text with a zero, which must not get into the digest.
    text.pop_back();
    return text;
}

SecretBytes Format(const SecretBytes &key, ULONG format)
{
    switch (format) {
    case kBase64:
        return ToBase64(key);
    case kLowerCaseHex:
        return ToHex(key, "0123456789abcdef");
    case kUpperCaseHex:
        return ToHex(key, "0123456789ABCDEF");
    default:
        return key;
    }
}

SecretBytes ExportFromCard(const KeyCall &call, const SecretBytes &point)
{
    SecretBytes cipher;
    // The card gets the point without its first byte, the one that tells the point's form.
    const uint32_t result = CardResultOf([&] {
        cipher =
            ZNCryptSM2ExportSymKey(call.token, call.key.onCard->session, ByteView(point).From(1));
    });
    Require(result == kCardDone, SAR_FAIL);
    return cipher;
}

// A key that the card alone has comes out enciphered for a key pair of the library's own.
SecretBytes BytesOf(const KeyCall &call)
{
    if (!call.key.bKey.empty())
        return call.key.bKey;
    SecretBytes hostKey(kNumber);
    // Read on this path alone, so a missing host key does not matter for keys whose bytes the host
    // has.
    Require(ReadKeySecret("host_private_key", hostKey.data(), hostKey.size()),
            SAR_NOTSUPPORTYETERR);
    return OnHost([&] {
        return tcm_ecc_decrypt(ExportFromCard(call, tcm_ecc_point_from_privatekey(hostKey)),
                               hostKey);
    });
}

// By a run of its own: what the caller does with the key goes on undisturbed. One block has no
// padding.
SecretBytes Unwrap(const KeyCall &call, const ByteView &wrapped)
{
    // The second flag asks for padding to be taken off, from two blocks on.
    CipherStream stream(call.token, call.key.choice, call.key.onCard, call.key.bKey,
                        {false, wrapped.size != kBlock, {}});
    // Room for one block more than came in, then cut to what Update wrote, so that the rest from
    // Final joins on without a gap.
    SecretBytes key(wrapped.size + kBlock);
    key.resize(stream.Update(call.token, wrapped, key.data()));
    Append(key, stream.Final(call.token));
    return key;
}

SecretBytes Sm2KeyIn(const ByteView &certificate)
{
    SecretBytes point = KeyNumberIn(*ParseCertificate(certificate));
    // 0x04 marks an uncompressed point. Keys of another form or length stop here, before the SM2
    // functions see them.
    Require(point.size() == kPointString && point[0] == 0x04, SAR_KEYINFOTYPEERR);
    return point;
}

} // namespace

ULONG VKF_DigestUpdateWithKey(HANDLE hHash, HANDLE hKey, ULONG ulKeyFormat)
{
    return Export(__func__, {{"hHash", hHash}, {"hKey", hKey}, {"ulKeyFormat", ulKeyFormat}}, [&] {
        Require(hHash && hKey && ulKeyFormat <= kUpperCaseHex);
        const std::shared_ptr<HASH_ALG_INFO> hash = Digests().Find(hHash);
        Require(hash && Devices().Find(hash->hDev));
        const KeyCall call(hKey);
        // The digest takes the formatted text, not the key behind it: a 16-byte key adds 16 bytes
        // raw, 24 as Base64 and 32 as hexadecimal.
        hash->digest.Update(Format(BytesOf(call), ulKeyFormat));
    });
}

ULONG VKF_ImportKeyWithSessionKey(DEVHANDLE hDev, ULONG ulAlgId, HANDLE hSessionKeyHandle,
                                  const BYTE *pbWrappedData, ULONG ulWrappedLen, HANDLE *phKey)
{
    return Export(
        __func__, {{"hDev", hDev}, {"ulAlgId", ulAlgId}, {"hSessionKeyHandle", hSessionKeyHandle}},
        [&] {
            Require(hDev && hSessionKeyHandle && pbWrappedData && phKey && ulWrappedLen > 0 &&
                    ulWrappedLen % kBlock == 0 && Devices().Find(hDev));
            // The KeyCall is a temporary and ends with this statement, before the DeviceCall below
            // begins.
            const SecretBytes key =
                Unwrap(KeyCall(hSessionKeyHandle), {pbWrappedData, ulWrappedLen});
            // Measured after unwrapping: 48 wrapped bytes still pass if no more than 32 are left
            // without the padding.
            Require(key.size() <= kLongestKey, SAR_BUFFER_TOO_SMALL);
            const DeviceCall call(hDev);
            *phKey = Sym_ImportKey(call, IN_GetAlgIDAndMode(ulAlgId), key);
        });
}

ULONG VKF_ECCExportSessionKeyByHandle(HANDLE hSessionKey, const ECCPUBLICKEYBLOB *pPubKey,
                                      ECCCIPHERBLOB *pData)
{
    return Export(__func__, {{"hSessionKey", hSessionKey}}, [&] {
        Require(hSessionKey && pPubKey && pData);
        const KeyCall call(hSessionKey);
        const SecretBytes point = PointIn(*pPubKey);
        // The card enciphers its key for the caller's point directly. BytesOf would bring the
        // plain key to the host first.
        if (call.key.bKey.empty())
            FillCipher(*pData, ExportFromCard(call, point));
        else
            OnHost([&] { FillCipher(*pData, tcm_ecc_encrypt(call.key.bKey, point)); });
    });
}

ULONG VKF_ECCEncrypt(DEVHANDLE hDev, const BYTE *pbCert, ULONG ulCertLen, const BYTE *pbPlainText,
                     ULONG ulPlainTextLen, ECCCIPHERBLOB *pCipherText)
{
    return Export(__func__, {{"hDev", hDev}, {"ulPlainTextLen", ulPlainTextLen}}, [&] {
        Require(hDev && pbCert && ulCertLen > 0 && pbPlainText && ulPlainTextLen > 0 &&
                pCipherText);
        const DeviceCall call(hDev);
        const SecretBytes point = Sm2KeyIn({pbCert, ulCertLen});
        OnHost([&] {
            FillCipher(*pCipherText, tcm_ecc_encrypt({pbPlainText, ulPlainTextLen}, point));
        });
    });
}

ULONG VKF_ECCVerify(DEVHANDLE hDev, const BYTE *pbCert, ULONG ulCertLen, const BYTE *pbData,
                    ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    return Export(__func__, {{"hDev", hDev}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hDev && pbCert && ulCertLen > 0 && pbData && ulDataLen > 0 && pSignature);
        const DeviceCall call(hDev);
        const SecretBytes point = Sm2KeyIn({pbCert, ulCertLen});
        // The SM2 digest covers the default identity and the public key besides the data, so a
        // signature made under another identity does not match.
        const SecretBytes digest =
            tcm_get_message_hash({pbData, ulDataLen}, g_defaultIdentity, point);
        OnHost([&] { tcm_ecc_verify(digest, SignatureIn(*pSignature), point); });
    });
}

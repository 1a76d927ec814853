#include "didu/jni/skf_natives.h"
#include "didu/jni/skf_records.h"

// NativeSkf: SM2, session keys, digests and MACs.

namespace
{

constexpr size_t kLongestPlainText = 512;
constexpr size_t kLongestSessionKeyCipher = 324;
constexpr size_t kRoomForPadding = 32;
constexpr size_t kLongestDigest = 64;

// A ciphertext record of its true length, which `call` writes into room for `capacity` bytes of
// cipher.
template <typename Call>
jbyteArray GetCipher(JNIEnv *env, size_t capacity, Call call)
{
    return Collect(env, kCipherHeader + capacity, [&](BYTE *buffer, ULONG *length) -> ULONG {
        memset(buffer, 0, *length);
        auto *cipher = reinterpret_cast<ECCCIPHERBLOB *>(buffer);
        const ULONG result = call(cipher);
        if (result != SAR_OK)
            return result;
        if (cipher->CipherLen > capacity)
            return SAR_FAIL;
        *length = static_cast<ULONG>(kCipherHeader + cipher->CipherLen);
        cipher_blob_swap(*cipher);
        return SAR_OK;
    });
}

BLOCKCIPHERPARAM Parameters(JNIEnv *env, jbyteArray iv, jint paddingType)
{
    BLOCKCIPHERPARAM parameters = {};
    const JavaBytes bytes(env, iv);
    parameters.IVLen = bytes.Data() ? std::min<ULONG>(bytes.Length(), MAX_IV_LEN) : 0;
    if (parameters.IVLen > 0)
        memcpy(parameters.IV, bytes.Data(), parameters.IVLen);
    parameters.PaddingType = static_cast<ULONG>(paddingType);
    return parameters;
}

using Convert = ULONG (*)(HANDLE, const BYTE *, ULONG, BYTE *, ULONG *);
using Finish = ULONG (*)(HANDLE, BYTE *, ULONG *);

jbyteArray Run(JNIEnv *env, Convert convert, jlong handle, jbyteArray data, size_t capacity)
{
    const JavaBytes bytes(env, data);
    return Collect(env, capacity, [&](BYTE *buffer, ULONG *length) {
        return convert(Handle(handle), bytes.Data(), bytes.Length(), buffer, length);
    });
}

jbyteArray Encipher(JNIEnv *env, Convert convert, jlong key, jbyteArray data)
{
    const size_t length = data ? static_cast<size_t>(env->GetArrayLength(data)) : 0;
    return Run(env, convert, key, data, length + kRoomForPadding);
}

jbyteArray End(JNIEnv *env, Finish finish, jlong handle, size_t capacity)
{
    return Collect(env, capacity, [&](BYTE *buffer, ULONG *length) {
        return finish(Handle(handle), buffer, length);
    });
}

// The signature checks of both kinds of key take the same.
using Verify = ULONG (*)(HANDLE, const ECCPUBLICKEYBLOB *, const BYTE *, ULONG,
                         const ECCSIGNATUREBLOB *);

jint CheckSignature(JNIEnv *env, Verify verify, jlong device, jbyteArray publicKey, jbyteArray data,
                    jbyteArray signature)
{
    const JavaPublicKey key(env, publicKey);
    const JavaBytes bytes(env, data);
    const JavaRecord<ECCSIGNATUREBLOB> blob(env, signature);
    if (!key || !blob)
        return kNoRoom;
    return Result(verify(Handle(device), key, bytes.Data(), bytes.Length(), blob));
}

} // namespace

// ---- SM2 ----

NATIVE(jbyteArray, skfExportPublicKey)(JNIEnv *env, jclass, jlong container, jboolean sign)
{
    return GetRecord<ECCPUBLICKEYBLOB>(
        env,
        [&](ECCPUBLICKEYBLOB *key) {
            ULONG length = sizeof *key;
            return SKF_ExportPublicKey(Handle(container), sign, reinterpret_cast<BYTE *>(key),
                                       &length);
        },
        pubkey_blob_swap);
}

NATIVE(jbyteArray, skfGenECCKeyPair)(JNIEnv *env, jclass, jlong container, jint algorithm)
{
    return GetRecord<ECCPUBLICKEYBLOB>(
        env,
        [&](ECCPUBLICKEYBLOB *key) {
            return SKF_GenECCKeyPair(Handle(container), static_cast<ULONG>(algorithm), key);
        },
        pubkey_blob_swap);
}

NATIVE(jint, skfImportECCKeyPair)(JNIEnv *env, jclass, jlong container, jbyteArray envelopedKey)
{
    const JavaBytes bytes(env, envelopedKey);
    const ENVELOPEDKEYBLOB *key = ToLibrary(bytes, kEnvelopeHeader, enveloped_blob_swap);
    return key ? Result(SKF_ImportECCKeyPair(Handle(container), key)) : kNoRoom;
}

NATIVE(jbyteArray, skfECCSignData)(JNIEnv *env, jclass, jlong container, jbyteArray digest)
{
    const JavaBytes bytes(env, digest);
    return GetRecord<ECCSIGNATUREBLOB>(env, [&](ECCSIGNATUREBLOB *signature) {
        return SKF_ECCSignData(Handle(container), bytes.Data(), bytes.Length(), signature);
    });
}

NATIVE(jint, skfECCVerify)
(JNIEnv *env, jclass, jlong device, jbyteArray publicKey, jbyteArray data, jbyteArray signature)
{
    return CheckSignature(env, SKF_ECCVerify, device, publicKey, data, signature);
}

NATIVE(jbyteArray, skfExtECCSign)
(JNIEnv *env, jclass, jlong device, jbyteArray privateKey, jbyteArray data)
{
    const JavaPrivateKey key(env, privateKey);
    const JavaBytes bytes(env, data);
    if (!key)
        return nullptr;
    return GetRecord<ECCSIGNATUREBLOB>(env, [&](ECCSIGNATUREBLOB *signature) {
        return SKF_ExtECCSign(Handle(device), key, bytes.Data(), bytes.Length(), signature);
    });
}

NATIVE(jint, skfExtECCVerify)
(JNIEnv *env, jclass, jlong device, jbyteArray publicKey, jbyteArray data, jbyteArray signature)
{
    return CheckSignature(env, SKF_ExtECCVerify, device, publicKey, data, signature);
}

NATIVE(jbyteArray, skfExtECCEncrypt)
(JNIEnv *env, jclass, jlong device, jbyteArray publicKey, jbyteArray plain)
{
    const JavaPublicKey key(env, publicKey);
    const JavaBytes bytes(env, plain);
    if (!key)
        return nullptr;
    return GetCipher(env, bytes.Length(), [&](ECCCIPHERBLOB *cipher) {
        return SKF_ExtECCEncrypt(Handle(device), key, bytes.Data(), bytes.Length(), cipher);
    });
}

NATIVE(jbyteArray, skfExtECCDecrypt)
(JNIEnv *env, jclass, jlong device, jbyteArray privateKey, jbyteArray cipher)
{
    const JavaPrivateKey key(env, privateKey);
    const JavaBytes bytes(env, cipher);
    const ECCCIPHERBLOB *blob = ToLibrary(bytes, kCipherHeader, cipher_blob_swap);
    if (!key || !blob)
        return nullptr;
    return Collect(env, kLongestPlainText, [&](BYTE *buffer, ULONG *length) {
        return SKF_ExtECCDecrypt(Handle(device), key, blob, buffer, length);
    });
}

NATIVE(jbyteArray, skfECCExportSessionKey)
(JNIEnv *env, jclass, jlong container, jint algorithm, jbyteArray publicKey, jlongArray sessionKey)
{
    const JavaPublicKey key(env, publicKey);
    if (!key || !HaveRoom(env, sessionKey))
        return nullptr;
    HANDLE made = nullptr;
    const jbyteArray cipher = GetCipher(env, kLongestSessionKeyCipher, [&](ECCCIPHERBLOB *wrapped) {
        return SKF_ECCExportSessionKey(Handle(container), static_cast<ULONG>(algorithm), key,
                                       wrapped, &made);
    });
    if (cipher && sessionKey)
        SetFirst(env, sessionKey, static_cast<uint64_t>(Number(made)));
    else if (made)
        SKF_CloseHandle(made); // nobody will
    return cipher;
}

NATIVE(jlong, skfGenerateAgreementDataWithECC)
(JNIEnv *env, jclass, jlong container, jint algorithm, jbyteArray temporaryPublicKeyOut,
 jbyteArray id)
{
    const JavaBytes name(env, id);
    ECCPUBLICKEYBLOB temporary = {};
    const jlong agreement = MakeHandle([&](HANDLE *handle) {
        return SKF_GenerateAgreementDataWithECC(Handle(container), static_cast<ULONG>(algorithm),
                                                &temporary, name.Data(), name.Length(), handle);
    });
    pubkey_blob_swap(temporary);
    if (agreement != 0)
        CopyOut(env, temporaryPublicKeyOut, &temporary, sizeof temporary);
    return agreement;
}

NATIVE(jlong, skfGenerateAgreementDataAndKeyWithECC)
(JNIEnv *env, jclass, jlong container, jint algorithm, jbyteArray sponsorPublicKey,
 jbyteArray sponsorTemporaryPublicKey, jbyteArray temporaryPublicKeyOut, jbyteArray id,
 jbyteArray sponsorId)
{
    const JavaPublicKey sponsor(env, sponsorPublicKey);
    const JavaPublicKey sponsorTemporary(env, sponsorTemporaryPublicKey);
    const JavaBytes name(env, id);
    const JavaBytes sponsorName(env, sponsorId);
    ECCPUBLICKEYBLOB temporary = {};
    const jlong agreed = MakeHandle([&](HANDLE *key) {
        return SKF_GenerateAgreementDataAndKeyWithECC(
            Handle(container), static_cast<ULONG>(algorithm), sponsor, sponsorTemporary, &temporary,
            name.Data(), name.Length(), sponsorName.Data(), sponsorName.Length(), key);
    });
    pubkey_blob_swap(temporary);
    if (agreed != 0)
        CopyOut(env, temporaryPublicKeyOut, &temporary, sizeof temporary);
    return agreed;
}

NATIVE(jlong, skfGenerateKeyWithECC)
(JNIEnv *env, jclass, jlong agreement, jbyteArray publicKey, jbyteArray temporaryPublicKey,
 jbyteArray id)
{
    const JavaPublicKey partner(env, publicKey);
    const JavaPublicKey temporary(env, temporaryPublicKey);
    const JavaBytes name(env, id);
    return MakeHandle([&](HANDLE *key) {
        return SKF_GenerateKeyWithECC(Handle(agreement), partner, temporary, name.Data(),
                                      name.Length(), key);
    });
}

// ---- Session keys ----

NATIVE(jlong, skfSetSymmKey)(JNIEnv *env, jclass, jlong device, jbyteArray key, jint algorithm)
{
    constexpr uint32_t kKeyLength = 16; // of SM4; the library takes no length
    const JavaBytes bytes(env, key);
    if (bytes.Length() < kKeyLength)
        return 0;
    return MakeHandle([&](HANDLE *handle) {
        return SKF_SetSymmKey(Handle(device), bytes.Data(), static_cast<ULONG>(algorithm), handle);
    });
}

NATIVE(jlong, skfImportSessionKey)
(JNIEnv *env, jclass, jlong container, jint algorithm, jbyteArray wrapped)
{
    const JavaBytes bytes(env, wrapped);
    if (!ToLibrary(bytes, kCipherHeader, cipher_blob_swap))
        return 0;
    return MakeHandle([&](HANDLE *key) {
        return SKF_ImportSessionKey(Handle(container), static_cast<ULONG>(algorithm), bytes.Data(),
                                    bytes.Length(), key);
    });
}

NATIVE(jint, skfEncryptInit)(JNIEnv *env, jclass, jlong key, jbyteArray iv, jint, jint paddingType)
{
    return Result(SKF_EncryptInit(Handle(key), Parameters(env, iv, paddingType)));
}

NATIVE(jbyteArray, skfEncrypt)(JNIEnv *env, jclass, jlong key, jbyteArray data)
{
    return Encipher(env, SKF_Encrypt, key, data);
}

NATIVE(jbyteArray, skfEncryptUpdate)(JNIEnv *env, jclass, jlong key, jbyteArray data)
{
    return Encipher(env, SKF_EncryptUpdate, key, data);
}

NATIVE(jbyteArray, skfEncryptFinal)(JNIEnv *env, jclass, jlong key)
{
    return End(env, SKF_EncryptFinal, key, kRoomForPadding);
}

NATIVE(jint, skfDecryptInit)(JNIEnv *env, jclass, jlong key, jbyteArray iv, jint, jint paddingType)
{
    return Result(SKF_DecryptInit(Handle(key), Parameters(env, iv, paddingType)));
}

NATIVE(jbyteArray, skfDecrypt)(JNIEnv *env, jclass, jlong key, jbyteArray data)
{
    return Encipher(env, SKF_Decrypt, key, data);
}

NATIVE(jbyteArray, skfDecryptUpdate)(JNIEnv *env, jclass, jlong key, jbyteArray data)
{
    return Encipher(env, SKF_DecryptUpdate, key, data);
}

NATIVE(jbyteArray, skfDecryptFinal)(JNIEnv *env, jclass, jlong key)
{
    return End(env, SKF_DecryptFinal, key, kRoomForPadding);
}

// ---- Digests and MACs ----

NATIVE(jlong, skfDigestInit)(JNIEnv *, jclass, jlong device, jint algorithm)
{
    return MakeHandle([&](HANDLE *hash) {
        return SKF_DigestInit(Handle(device), static_cast<ULONG>(algorithm), nullptr, nullptr, 0,
                              hash);
    });
}

NATIVE(jlong, skfDigestInitWithZA)
(JNIEnv *env, jclass, jlong device, jint algorithm, jbyteArray publicKey, jbyteArray userId)
{
    const JavaRecord<ECCPUBLICKEYBLOB> key(env, publicKey); // only its coordinates are used
    const JavaBytes id(env, userId);
    if (publicKey && !key)
        return 0;
    return MakeHandle([&](HANDLE *hash) {
        return SKF_DigestInit(Handle(device), static_cast<ULONG>(algorithm), key, id.Data(),
                              id.Length(), hash);
    });
}

NATIVE(jbyteArray, skfDigest)(JNIEnv *env, jclass, jlong hash, jbyteArray data)
{
    return Run(env, SKF_Digest, hash, data, kLongestDigest);
}

NATIVE(jint, skfDigestUpdate)(JNIEnv *env, jclass, jlong hash, jbyteArray data)
{
    const JavaBytes bytes(env, data);
    return Result(SKF_DigestUpdate(Handle(hash), bytes.Data(), bytes.Length()));
}

NATIVE(jbyteArray, skfDigestFinal)(JNIEnv *env, jclass, jlong hash)
{
    return End(env, SKF_DigestFinal, hash, kLongestDigest);
}

NATIVE(jlong, skfMacInit)(JNIEnv *env, jclass, jlong key, jbyteArray iv, jint paddingType)
{
    const BLOCKCIPHERPARAM parameters = Parameters(env, iv, paddingType);
    return MakeHandle([&](HANDLE *mac) { return SKF_MacInit(Handle(key), &parameters, mac); });
}

NATIVE(jbyteArray, skfMac)(JNIEnv *env, jclass, jlong mac, jbyteArray data)
{
    return Run(env, SKF_Mac, mac, data, kLongestDigest);
}

NATIVE(jint, skfMacUpdate)(JNIEnv *env, jclass, jlong mac, jbyteArray data)
{
    const JavaBytes bytes(env, data);
    return Result(SKF_MacUpdate(Handle(mac), bytes.Data(), bytes.Length()));
}

NATIVE(jbyteArray, skfMacFinal)(JNIEnv *env, jclass, jlong mac)
{
    return End(env, SKF_MacFinal, mac, kLongestDigest);
}

NATIVE(jint, skfCloseHandle)(JNIEnv *, jclass, jlong handle)
{
    return Result(SKF_CloseHandle(Handle(handle)));
}

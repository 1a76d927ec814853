#include "didu/legacy/jni/skf/records.h"

#include <cstddef>

// Session keys, digests and MACs.

namespace
{

constexpr size_t kMoreRoom = 64, kPlainKey = 16, kLongestKey = 32;

using Whole = ULONG (*)(HANDLE, const BYTE *, ULONG, BYTE *, ULONG *);
using Last = ULONG (*)(HANDLE, BYTE *, ULONG *);

SecretBytes Run(const JavaCall &java, Whole function, jlong handle, jbyteArray data,
                size_t moreRoom)
{
    const SecretBytes bytes = java.Bytes(data);
    return java.Fetch(bytes.size() + moreRoom, [&](BYTE *output, ULONG *length) {
        return function(Handle(handle), bytes.data(), static_cast<ULONG>(bytes.size()), output,
                        length);
    });
}

SecretBytes Finish(const JavaCall &java, Last function, jlong handle)
{
    return java.Fetch(kMoreRoom, [&](BYTE *output, ULONG *length) {
        return function(Handle(handle), output, length);
    });
}

void Feed(const JavaCall &java, ULONG (*function)(HANDLE, const BYTE *, ULONG), jlong handle,
          jbyteArray data)
{
    const SecretBytes bytes = java.Bytes(data);
    java.Check(function(Handle(handle), bytes.data(), static_cast<ULONG>(bytes.size())));
}

jlong ImportSessionKey(const JavaCall &java, jlong hCon, jint algId, const SecretBytes &wrapped)
{
    return java.Make([&](HANDLE *key) {
        return java.Skf().SKF_ImportSessionKey(Handle(hCon), static_cast<ULONG>(algId),
                                               wrapped.data(), static_cast<ULONG>(wrapped.size()),
                                               key);
    });
}

} // namespace

SKF_NATIVE(jlong, ImportSessionKeyRSA)
(JNIEnv *env, jclass, jlong hCon, jint algId, jbyteArray wrappedData)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return ImportSessionKey(java, hCon, algId, java.Bytes(wrappedData));
    });
}

SKF_NATIVE(jlong, ImportSessionKeyECC)
(JNIEnv *env, jclass, jlong hCon, jint algId, jobject wrappedData)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        LongRecord<ECCCIPHERBLOB> cipher = GetECCCipherBlob(java, wrappedData);
        cipher.bytes.resize(offsetof(ECCCIPHERBLOB, Cipher) + cipher->CipherLen);
        return ImportSessionKey(java, hCon, algId, cipher.bytes);
    });
}

SKF_NATIVE(jlong, SetSymmKey)(JNIEnv *env, jclass, jlong hDev, jbyteArray key, jint algId)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        SecretBytes bytes = key ? java.Bytes(key) : SecretBytes();
        if (bytes.size() != kPlainKey)
            WriteBridgeLog("SAR_INVALIDPARAMERR", 0);
        java.Require(bytes.size() == kPlainKey);
        bytes.resize(kLongestKey); // the library reads as many as the algorithm has
        return java.Make([&](HANDLE *made) {
            const ULONG result = java.Skf().SKF_SetSymmKey(Handle(hDev), bytes.data(),
                                                           static_cast<ULONG>(algId), made);
            WriteBridgeLog("SKF_SetSymmKey", 0);
            if (result != SAR_OK)
                WriteBridgeLog("not SAR_OK", 0);
            return result;
        });
    });
}

SKF_NATIVE(void, EncryptInit)(JNIEnv *env, jclass, jlong hKey, jobject param)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_EncryptInit(Handle(hKey), GetBlockCipherParamBlob(java, param)));
    });
}

SKF_NATIVE(jbyteArray, Encrypt)(JNIEnv *env, jclass, jlong hKey, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Run(java, java.Skf().SKF_Encrypt, hKey, data, kMoreRoom));
    });
}

SKF_NATIVE(jbyteArray, EncryptUpdate)(JNIEnv *env, jclass, jlong hKey, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.ArrayOrNull(Run(java, java.Skf().SKF_EncryptUpdate, hKey, data, kMoreRoom));
    });
}

SKF_NATIVE(jbyteArray, EncryptFinal)(JNIEnv *env, jclass, jlong hKey)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.ArrayOrNull(Finish(java, java.Skf().SKF_EncryptFinal, hKey));
    });
}

SKF_NATIVE(void, DecryptInit)(JNIEnv *env, jclass, jlong hKey, jobject param)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_DecryptInit(Handle(hKey), GetBlockCipherParamBlob(java, param)));
    });
}

SKF_NATIVE(jbyteArray, Decrypt)(JNIEnv *env, jclass, jlong hKey, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Run(java, java.Skf().SKF_Decrypt, hKey, data, kMoreRoom));
    });
}

SKF_NATIVE(jbyteArray, DecryptUpdate)(JNIEnv *env, jclass, jlong hKey, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.ArrayOrNull(Run(java, java.Skf().SKF_DecryptUpdate, hKey, data, kMoreRoom));
    });
}

SKF_NATIVE(jbyteArray, DecryptFinal)(JNIEnv *env, jclass, jlong hKey)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.ArrayOrNull(Finish(java, java.Skf().SKF_DecryptFinal, hKey));
    });
}

// Without a key or an identity the library gets none, and says what it thinks of it.
SKF_NATIVE(jlong, DigestInit)
(JNIEnv *env, jclass, jlong hDev, jint algId, jobject key, jbyteArray id)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const ECCPUBLICKEYBLOB signer = key ? GetECCPublicKeyBlob(java, key) : ECCPUBLICKEYBLOB{};
        const SecretBytes identity = id ? java.Bytes(id) : SecretBytes();
        return java.Make([&](HANDLE *hash) {
            return java.Skf().SKF_DigestInit(Handle(hDev), static_cast<ULONG>(algId),
                                             key ? &signer : nullptr, identity.data(),
                                             static_cast<ULONG>(identity.size()), hash);
        });
    });
}

SKF_NATIVE(jbyteArray, Digest)(JNIEnv *env, jclass, jlong hHash, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Run(java, java.Skf().SKF_Digest, hHash, data, kMoreRoom));
    });
}

SKF_NATIVE(void, DigestUpdate)(JNIEnv *env, jclass, jlong hHash, jbyteArray data)
{
    Native(env, __func__,
           [&](const JavaCall &java) { Feed(java, java.Skf().SKF_DigestUpdate, hHash, data); });
}

SKF_NATIVE(jbyteArray, DigestFinal)(JNIEnv *env, jclass, jlong hHash)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Finish(java, java.Skf().SKF_DigestFinal, hHash));
    });
}

SKF_NATIVE(jlong, MacInit)(JNIEnv *env, jclass, jlong hKey, jobject param)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const BLOCKCIPHERPARAM start = GetBlockCipherParamBlob(java, param);
        return java.Make(
            [&](HANDLE *mac) { return java.Skf().SKF_MacInit(Handle(hKey), &start, mac); });
    });
}

SKF_NATIVE(jbyteArray, Mac)(JNIEnv *env, jclass, jlong hMac, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Run(java, java.Skf().SKF_Mac, hMac, data, kMoreRoom));
    });
}

SKF_NATIVE(void, MacUpdate)(JNIEnv *env, jclass, jlong hMac, jbyteArray data)
{
    Native(env, __func__,
           [&](const JavaCall &java) { Feed(java, java.Skf().SKF_MacUpdate, hMac, data); });
}

SKF_NATIVE(jbyteArray, MacFinal)(JNIEnv *env, jclass, jlong hMac)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(Finish(java, java.Skf().SKF_MacFinal, hMac));
    });
}

SKF_NATIVE(void, CloseHandle)(JNIEnv *env, jclass, jlong handle)
{
    Native(env, __func__,
           [&](const JavaCall &java) { java.Check(java.Skf().SKF_CloseHandle(Handle(handle))); });
}

#include "didu/legacy/jni/skf/records.h"

namespace
{

constexpr size_t kLongestNumber = 256;

ULONG Length(const SecretBytes &bytes)
{
    return static_cast<ULONG>(bytes.size());
}

} // namespace

SKF_NATIVE(jobject, GenExtRSAKey)(JNIEnv *env, jclass, jlong hDev, jint bitsLen)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        PrivateRecord<RSAPRIVATEKEYBLOB> key;
        java.Check(java.Skf().SKF_GenExtRSAKey(Handle(hDev), static_cast<ULONG>(bitsLen), &key));
        return GetRSAPrivateKeyObjec(java, key);
    });
}

SKF_NATIVE(jobject, GenRSAKeyPair)(JNIEnv *env, jclass, jlong hCon, jint bitsLen)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        RSAPUBLICKEYBLOB key{};
        java.Check(java.Skf().SKF_GenRSAKeyPair(Handle(hCon), static_cast<ULONG>(bitsLen), &key));
        return GetRSAPublicKeyObjec(java, key);
    });
}

SKF_NATIVE(void, ImportRSAKeyPair)
(JNIEnv *env, jclass, jlong hCon, jint symAlgId, jbyteArray wrappedKey, jbyteArray encryptedData)
{
    Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes key = java.Bytes(wrappedKey), pair = java.Bytes(encryptedData);
        java.Check(java.Skf().SKF_ImportRSAKeyPair(Handle(hCon), static_cast<ULONG>(symAlgId),
                                                   key.data(), Length(key), pair.data(),
                                                   Length(pair)));
    });
}

SKF_NATIVE(jbyteArray, RSASignData)(JNIEnv *env, jclass, jlong hCon, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes bytes = java.Bytes(data);
        return java.Array(java.Fetch(kLongestNumber, [&](BYTE *signature, ULONG *length) {
            return java.Skf().SKF_RSASignData(Handle(hCon), bytes.data(), Length(bytes), signature,
                                              length);
        }));
    });
}

SKF_NATIVE(void, RSAVerify)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray data, jbyteArray signature)
{
    Native(env, __func__, [&](const JavaCall &java) {
        const RSAPUBLICKEYBLOB publicKey = GetRSAPublicKeyBlob(java, key);
        const SecretBytes bytes = java.Bytes(data), signedBytes = java.Bytes(signature);
        java.Check(java.Skf().SKF_RSAVerify(Handle(hDev), &publicKey, bytes.data(), Length(bytes),
                                            signedBytes.data(), Length(signedBytes)));
    });
}

SKF_NATIVE(jobject, RSAExportSessionKey)(JNIEnv *env, jclass, jlong hCon, jint algId, jobject key)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const RSAPUBLICKEYBLOB publicKey = GetRSAPublicKeyBlob(java, key);
        HANDLE sessionKey = nullptr;
        const SecretBytes wrapped = java.Fetch(kLongestNumber, [&](BYTE *bytes, ULONG *length) {
            return java.Skf().SKF_RSAExportSessionKey(Handle(hCon), static_cast<ULONG>(algId),
                                                      &publicKey, bytes, length, &sessionKey);
        });
        return GetExportSessionKeyObjec(java, sessionKey, wrapped);
    });
}

SKF_NATIVE(jbyteArray, ExtRSAPubKeyOperation)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray input)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const RSAPUBLICKEYBLOB publicKey = GetRSAPublicKeyBlob(java, key);
        const SecretBytes bytes = java.Bytes(input);
        return java.Array(java.Fetch(kLongestNumber, [&](BYTE *output, ULONG *length) {
            return java.Skf().SKF_ExtRSAPubKeyOperation(Handle(hDev), &publicKey, bytes.data(),
                                                        Length(bytes), output, length);
        }));
    });
}

SKF_NATIVE(jbyteArray, ExtRSAPriKeyOperation)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray input)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        PrivateRecord<RSAPRIVATEKEYBLOB> privateKey;
        GetRSAPrivateKeyBlob(java, key, privateKey);
        const SecretBytes bytes = java.Bytes(input);
        return java.Array(java.Fetch(kLongestNumber, [&](BYTE *output, ULONG *length) {
            return java.Skf().SKF_ExtRSAPriKeyOperation(Handle(hDev), &privateKey, bytes.data(),
                                                        Length(bytes), output, length);
        }));
    });
}

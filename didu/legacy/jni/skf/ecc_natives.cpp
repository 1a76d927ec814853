#include "didu/legacy/jni/skf/records.h"

#include <functional>

namespace
{

constexpr size_t kLongestWrappedKey = 65;

ULONG Length(const SecretBytes &bytes)
{
    return static_cast<ULONG>(bytes.size());
}

jobject Sign(const JavaCall &java, jbyteArray data,
             const std::function<ULONG(const SecretBytes &, ECCSIGNATUREBLOB *)> &sign)
{
    ECCSIGNATUREBLOB signature{};
    java.Check(sign(java.Bytes(data), &signature));
    return GetECCSignatureObjec(java, signature);
}

void Verify(const JavaCall &java, jlong hDev, jobject key, jbyteArray data, jobject signature)
{
    const ECCPUBLICKEYBLOB publicKey = GetECCPublicKeyBlob(java, key);
    const ECCSIGNATUREBLOB numbers = GetECCSignatureBlob(java, signature);
    const SecretBytes bytes = java.Bytes(data);
    java.Check(
        java.Skf().SKF_ECCVerify(Handle(hDev), &publicKey, bytes.data(), Length(bytes), &numbers));
}

} // namespace

SKF_NATIVE(jobject, GenECCKeyPair)(JNIEnv *env, jclass, jlong hCon, jlong algId)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        ECCPUBLICKEYBLOB key{};
        java.Check(java.Skf().SKF_GenECCKeyPair(Handle(hCon), static_cast<ULONG>(algId), &key));
        return GetECCPublicKeyObjec(java, key);
    });
}

SKF_NATIVE(void, ImportECCKeyPair)(JNIEnv *env, jclass, jlong hCon, jobject key)
{
    Native(env, __func__, [&](const JavaCall &java) {
        LongRecord<ENVELOPEDKEYBLOB> envelope = GetEnvelopedKey(java, key);
        java.Check(java.Skf().SKF_ImportECCKeyPair(Handle(hCon), envelope.Get()));
    });
}

SKF_NATIVE(jobject, ECCSignData)(JNIEnv *env, jclass, jlong hCon, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return Sign(java, data, [&](const SecretBytes &bytes, ECCSIGNATUREBLOB *signature) {
            return java.Skf().SKF_ECCSignData(Handle(hCon), bytes.data(), Length(bytes), signature);
        });
    });
}

SKF_NATIVE(jobject, ExtECCSign)(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray data)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        PrivateRecord<ECCPRIVATEKEYBLOB> privateKey;
        GetECCPrivateKeyBlob(java, key, privateKey);
        return Sign(java, data, [&](const SecretBytes &bytes, ECCSIGNATUREBLOB *signature) {
            return java.Skf().SKF_ExtECCSign(Handle(hDev), &privateKey, bytes.data(), Length(bytes),
                                             signature);
        });
    });
}

SKF_NATIVE(void, ECCVerify)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray data, jobject signature)
{
    Native(env, __func__, [&](const JavaCall &java) { Verify(java, hDev, key, data, signature); });
}

SKF_NATIVE(void, ExtECCVerify)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray data, jobject signature)
{
    Native(env, __func__, [&](const JavaCall &java) { Verify(java, hDev, key, data, signature); });
}

SKF_NATIVE(jobject, ECCExportSessionKey)(JNIEnv *env, jclass, jlong hCon, jint algId, jobject key)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const ECCPUBLICKEYBLOB publicKey = GetECCPublicKeyBlob(java, key);
        LongRecord<ECCCIPHERBLOB> wrapped(kLongestWrappedKey);
        HANDLE sessionKey = nullptr;
        java.Check(java.Skf().SKF_ECCExportSessionKey(Handle(hCon), static_cast<ULONG>(algId),
                                                      &publicKey, wrapped.Get(), &sessionKey));
        return GetECCExportSessionKeyObjec(java, sessionKey, *wrapped.Get());
    });
}

SKF_NATIVE(jobject, ExtECCEncrypt)
(JNIEnv *env, jclass, jlong hDev, jobject key, jbyteArray plainText)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const ECCPUBLICKEYBLOB publicKey = GetECCPublicKeyBlob(java, key);
        const SecretBytes text = java.Bytes(plainText);
        LongRecord<ECCCIPHERBLOB> cipher(text.size());
        java.Check(java.Skf().SKF_ExtECCEncrypt(Handle(hDev), &publicKey, text.data(), Length(text),
                                                cipher.Get()));
        return GetECCCipherObjec(java, *cipher.Get());
    });
}

SKF_NATIVE(jbyteArray, ExtECCDecrypt)
(JNIEnv *env, jclass, jlong hDev, jobject key, jobject cipher)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        PrivateRecord<ECCPRIVATEKEYBLOB> privateKey;
        GetECCPrivateKeyBlob(java, key, privateKey);
        LongRecord<ECCCIPHERBLOB> record = GetECCCipherBlob(java, cipher);
        return java.Array(java.Fetch(record->CipherLen, [&](BYTE *text, ULONG *length) {
            return java.Skf().SKF_ExtECCDecrypt(Handle(hDev), &privateKey, record.Get(), text,
                                                length);
        }));
    });
}

SKF_NATIVE(jobject, GenerateAgreementDataWithECC)
(JNIEnv *env, jclass, jlong hCon, jint algId, jbyteArray id)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes identity = java.Bytes(id);
        ECCPUBLICKEYBLOB temporaryKey{};
        HANDLE agreement = nullptr;
        java.Check(java.Skf().SKF_GenerateAgreementDataWithECC(
            Handle(hCon), static_cast<ULONG>(algId), &temporaryKey, identity.data(),
            Length(identity), &agreement));
        return GetECCSponsorOutObjec(java, agreement, temporaryKey);
    });
}

SKF_NATIVE(jobject, GenerateAgreementDataAndKeyWithECC)
(JNIEnv *env, jclass, jlong hCon, jint algId, jobject sponsorKey, jobject sponsorTempKey,
 jbyteArray id, jbyteArray sponsorId)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const ECCPUBLICKEYBLOB sponsor = GetECCPublicKeyBlob(java, sponsorKey);
        const ECCPUBLICKEYBLOB sponsorTemporary = GetECCPublicKeyBlob(java, sponsorTempKey);
        const SecretBytes identity = java.Bytes(id), sponsorIdentity = java.Bytes(sponsorId);
        ECCPUBLICKEYBLOB temporaryKey{};
        HANDLE sessionKey = nullptr;
        java.Check(java.Skf().SKF_GenerateAgreementDataAndKeyWithECC(
            Handle(hCon), static_cast<ULONG>(algId), &sponsor, &sponsorTemporary, &temporaryKey,
            identity.data(), Length(identity), sponsorIdentity.data(), Length(sponsorIdentity),
            &sessionKey));
        return GetECCResponseOutObjec(java, sessionKey, temporaryKey);
    });
}

SKF_NATIVE(jlong, GenerateKeyWithECC)
(JNIEnv *env, jclass, jlong hAgreement, jobject key, jobject tempKey, jbyteArray id)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const ECCPUBLICKEYBLOB other = GetECCPublicKeyBlob(java, key);
        const ECCPUBLICKEYBLOB otherTemporary = GetECCPublicKeyBlob(java, tempKey);
        const SecretBytes identity = java.Bytes(id);
        return java.Make([&](HANDLE *sessionKey) {
            return java.Skf().SKF_GenerateKeyWithECC(Handle(hAgreement), &other, &otherTemporary,
                                                     identity.data(), Length(identity), sessionKey);
        });
    });
}

SKF_NATIVE(jobject, ExportPublicKey)(JNIEnv *env, jclass, jlong hCon, jboolean signFlag)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes blob =
            java.Fetch(sizeof(RSAPUBLICKEYBLOB), [&](BYTE *bytes, ULONG *length) {
                return java.Skf().SKF_ExportPublicKey(Handle(hCon), signFlag, bytes, length);
            });
        if (blob.size() == sizeof(ECCPUBLICKEYBLOB))
            return GetECCPublicKeyObjec(java,
                                        *reinterpret_cast<const ECCPUBLICKEYBLOB *>(blob.data()));
        java.Require(blob.size() == sizeof(RSAPUBLICKEYBLOB), SAR_FAIL);
        return GetRSAPublicKeyObjec(java, *reinterpret_cast<const RSAPUBLICKEYBLOB *>(blob.data()));
    });
}

#include "didu/legacy/jni/skf/records.h"

// Only programs on Windows decipher with keys of containers.

SKF_NATIVE(jbyteArray, ECCDecrypt)
(JNIEnv *env, jclass, jlong hCon, jboolean signFlag, jobject cipher)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        LongRecord<ECCCIPHERBLOB> record = GetECCCipherBlob(java, cipher);
        return java.Array(java.Fetch(record->CipherLen, [&](BYTE *text, ULONG *length) {
            return java.Skf().SKF_ECCDecrypt(Handle(hCon), signFlag, record.Get(), text, length);
        }));
    });
}

SKF_NATIVE(jbyteArray, RSADecrypt)
(JNIEnv *env, jclass, jlong hCon, jboolean signFlag, jbyteArray input)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes bytes = java.Bytes(input);
        const auto decrypt = [&](BYTE *text, ULONG *length) {
            return java.Skf().SKF_RSADecrypt(Handle(hCon), signFlag, bytes.data(),
                                             static_cast<ULONG>(bytes.size()), text, length);
        };
        ULONG length = 0;
        java.Check(decrypt(nullptr, &length));
        return java.Array(java.Fetch(length + 1, decrypt));
    });
}

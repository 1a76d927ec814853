#pragma once

#include "didu/jni/java_values.h"
#include "didu/skf/skf.h"

#include <cstddef>
#include <cstring>

// The records of keys and ciphertexts. Java programs see their 32-bit numbers big-endian.

constexpr uint32_t jni_swap32(uint32_t value)
{
    return value >> 24 | (value >> 8 & 0xFF00) | (value << 8 & 0xFF0000) | value << 24;
}

inline void pubkey_blob_swap(ECCPUBLICKEYBLOB &key)
{
    key.BitLen = jni_swap32(key.BitLen);
}

inline void privkey_blob_swap(ECCPRIVATEKEYBLOB &key)
{
    key.BitLen = jni_swap32(key.BitLen);
}

inline void cipher_blob_swap(ECCCIPHERBLOB &cipher)
{
    cipher.CipherLen = jni_swap32(cipher.CipherLen);
}

inline void enveloped_blob_swap(ENVELOPEDKEYBLOB &key)
{
    key.Version = jni_swap32(key.Version);
    key.ulSymmAlgID = jni_swap32(key.ulSymmAlgID);
    key.ulBits = jni_swap32(key.ulBits);
    pubkey_blob_swap(key.PubKey);
    cipher_blob_swap(key.ECCCipherBlob);
}

// A record of fixed size that Java gave; null when the array is missing or too short for it.
template <typename Record>
class JavaRecord
{
public:
    JavaRecord(JNIEnv *env, jbyteArray array, void (*toLibrary)(Record &) = nullptr)
        : m_isWhole(array && env->GetArrayLength(array) >= jsize(sizeof(Record)))
    {
        if (!m_isWhole)
            return;
        env->GetByteArrayRegion(array, 0, sizeof(Record), reinterpret_cast<jbyte *>(&m_record));
        if (toLibrary)
            toLibrary(m_record);
    }
    ~JavaRecord() { WipeMemory(&m_record, sizeof m_record); }
    JavaRecord(const JavaRecord &) = delete;
    JavaRecord &operator=(const JavaRecord &) = delete;

    operator const Record *() const { return m_isWhole ? &m_record : nullptr; }

private:
    Record m_record;
    bool m_isWhole;
};

struct JavaPublicKey : JavaRecord<ECCPUBLICKEYBLOB>
{
    JavaPublicKey(JNIEnv *env, jbyteArray array) : JavaRecord(env, array, pubkey_blob_swap) {}
};

struct JavaPrivateKey : JavaRecord<ECCPRIVATEKEYBLOB>
{
    JavaPrivateKey(JNIEnv *env, jbyteArray array) : JavaRecord(env, array, privkey_blob_swap) {}
};

// What stands before the ciphertext in a record that ends with one.
constexpr size_t kCipherHeader = offsetof(ECCCIPHERBLOB, Cipher);
constexpr size_t kEnvelopeHeader = offsetof(ENVELOPEDKEYBLOB, ECCCipherBlob) + kCipherHeader;

// Reads such a record in the bytes that Java gave; null unless they hold all of it. Its length is
// the last number of the header.
template <typename Record>
const Record *ToLibrary(const JavaBytes &bytes, size_t header, void (*swap)(Record &))
{
    if (!bytes.Data() || bytes.Length() < header)
        return nullptr;
    auto *record = reinterpret_cast<Record *>(bytes.Data());
    swap(*record);
    uint32_t cipherLength = 0;
    memcpy(&cipherLength, bytes.Data() + header - sizeof cipherLength, sizeof cipherLength);
    return cipherLength <= bytes.Length() - header ? record : nullptr;
}

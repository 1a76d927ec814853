#pragma once

#include "didu/legacy/jni/skf/native_call.h"

// Records of the library as objects of com.middleware.skf, and back. Big numbers stand at the end
// of the library's fields, after zeros; Java's have none. What Java gives wrong ends the native
// with SAR_INVALIDPARAMERR.

// ---- To Java ----

jobject GetDevInfoObjec(const JavaCall &java, const DEVINFO &info);
jobject GetPINInfoObjec(const JavaCall &java, ULONG most, ULONG left, bool isDefault);
jobject GetFileAttributeObjec(const JavaCall &java, const FILEATTRIBUTE &file);
jobject GetRSAPublicKeyObjec(const JavaCall &java, const RSAPUBLICKEYBLOB &key);
jobject GetRSAPrivateKeyObjec(const JavaCall &java, const RSAPRIVATEKEYBLOB &key);
jobject GetExportSessionKeyObjec(const JavaCall &java, HANDLE key, const SecretBytes &wrapped);
jobject GetECCPublicKeyObjec(const JavaCall &java, const ECCPUBLICKEYBLOB &key);
jobject GetECCPrivateKeyObjec(const JavaCall &java, const ECCPRIVATEKEYBLOB &key);
jobject GetECCSignatureObjec(const JavaCall &java, const ECCSIGNATUREBLOB &signature);
jobject GetECCCipherObjec(const JavaCall &java, const ECCCIPHERBLOB &cipher);
jobject GetECCExportSessionKeyObjec(const JavaCall &java, HANDLE key, const ECCCIPHERBLOB &wrapped);
jobject GetECCSponsorOutObjec(const JavaCall &java, HANDLE agreement, const ECCPUBLICKEYBLOB &key);
jobject GetECCResponseOutObjec(const JavaCall &java, HANDLE sessionKey,
                               const ECCPUBLICKEYBLOB &key);
// Names with a zero after each; null when there is none.
jobjectArray GetStringArrayFromC(const JavaCall &java, const SecretBytes &names);

// ---- From Java ----

RSAPUBLICKEYBLOB GetRSAPublicKeyBlob(const JavaCall &java, jobject key);
// Private keys are wiped when they go.
template <typename Record>
struct PrivateRecord : Record
{
    PrivateRecord() : Record() {}
    ~PrivateRecord() { WipeMemory(static_cast<Record *>(this), sizeof(Record)); }
};
void GetRSAPrivateKeyBlob(const JavaCall &java, jobject key, RSAPRIVATEKEYBLOB &blob);
ECCPUBLICKEYBLOB GetECCPublicKeyBlob(const JavaCall &java, jobject key);
void GetECCPrivateKeyBlob(const JavaCall &java, jobject key, ECCPRIVATEKEYBLOB &blob);
ECCSIGNATUREBLOB GetECCSignatureBlob(const JavaCall &java, jobject signature);
BLOCKCIPHERPARAM GetBlockCipherParamBlob(const JavaCall &java, jobject parameters); // null: zeros

// Records that end with a cipher of any length
template <typename Record>
struct LongRecord
{
    explicit LongRecord(size_t text) : bytes(sizeof(Record) + text) {}
    Record *Get() { return reinterpret_cast<Record *>(bytes.data()); }
    Record *operator->() { return Get(); }
    SecretBytes bytes;
};
LongRecord<ECCCIPHERBLOB> GetECCCipherBlob(const JavaCall &java, jobject cipher);
LongRecord<ENVELOPEDKEYBLOB> GetEnvelopedKey(const JavaCall &java, jobject key);

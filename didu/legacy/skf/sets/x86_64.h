/*
 * Declares the packed records in which SM9 keys, signatures and ciphers travel, and the C
 * functions that take them. Master public keys go with an application and users' private keys with
 * a container. A key agreement takes three calls: the sponsor gets a temporary public key and a
 * handle, the other side answers with its own temporary key and has its session key at once, and
 * the sponsor finishes with SKF_SM9GenerateKey. Session keys come out as handles, which the VKF
 * functions at the end also take.
 */
#ifndef DIDU_LEGACY_SKF_X86_64_H
#define DIDU_LEGACY_SKF_X86_64_H

/* What only the x86-64 set of the library has: SM9, and session keys beyond the standard. */

#include "didu/legacy/skf/skf.h"

#ifdef __cplusplus
extern "C" {
#endif

#pragma pack(push, 1)

/* SM9 signing master keys are points over the extension field, so each coordinate has two parts of
   32 bytes, 128 bytes in all. The packing leaves no gaps between the fields; changing it would
   break callers that were built with this layout. */
typedef struct
{
    ULONG ulCompressType;
    ULONG ulBitLen;
    BYTE cbXACoordinate[32];
    BYTE cbXBCoordinate[32];
    BYTE cbYACoordinate[32];
    BYTE cbYBCoordinate[32];
} SM9SIGNMASTPUBLICKEYBLOB, SM9KEYBLOB2;

/* Encryption master keys lie in the other SM9 group and need just one 32-byte number for each
   coordinate. Under the name SM9KEYBLOB1 the same record carries the temporary keys of an
   agreement. */
typedef struct
{
    ULONG ulCompressType;
    ULONG ulBitLen;
    BYTE cbXCoordinate[32];
    BYTE cbYCoordinate[32];
} SM9ENCMASTPUBLICKEYBLOB, SM9KEYBLOB1;

/* A number and a point, 96 bytes without gaps. */
typedef struct
{
    BYTE h[32];
    BYTE cbSXCoordinate[32];
    BYTE cbSYCoordinate[32];
} Struct_SM9SIGNATUREBLOB;

/* sizeof already counts one byte of cbC2, so 100 encrypted bytes need sizeof(SM9CIPHERBLOB) + 99
   bytes of memory. */
typedef struct
{
    ULONG ulAsymAlgId;
    BYTE cbXCoordinate[32];
    BYTE cbYCoordinate[32];
    BYTE cbC3[32];
    ULONG ulC2Len;
    BYTE cbC2[1]; /* ulC2Len bytes: callers reserve them after the record's header */
} SM9CIPHERBLOB;

/* Only a point of 64 bytes: the session key is not in it. SKF_SM9KeyEncapsulate gives that key as
   a handle, and SKF_SM9KeyDecapsulate gets it again from this point. */
typedef struct
{
    BYTE cbXCoordinate[32];
    BYTE cbYCoordinate[32];
} SM9KEYPACKAGEBLOB;

typedef struct
{
    ULONG Version;
    ULONG ulSymmAlgID;
    ULONG ulBits;
    /* An SM9 signing key is a point with two coordinates of 32 bytes, hence 64; the records for
       encryption keys below have 128. */
    BYTE cbEncryptedPriKey[64];
    SM9SIGNMASTPUBLICKEYBLOB signMastPubKey;
    SM9ENCMASTPUBLICKEYBLOB tmpEncMastPubKey;
    BYTE ucUserID[256];
    /* Tells how many of the 256 bytes before it count. */
    ULONG ulUserIDLen;
    SM9KEYPACKAGEBLOB keyPackageBlob;
} Struct_SM9SIGNENCAPSULATEDKEYBLOB;

/* Differs from the encapsulated form in its last field alone: a cipher of variable length takes
   the place of the fixed key package. */
typedef struct
{
    ULONG Version;
    ULONG ulSymmAlgID;
    ULONG ulBits;
    BYTE cbEncryptedPriKey[64];
    SM9SIGNMASTPUBLICKEYBLOB signMastPubKey;
    SM9ENCMASTPUBLICKEYBLOB tmpEncMastPubKey;
    BYTE ucUserID[256];
    ULONG ulUserIDLen;
    /* Has to stay last, since the bytes of cbC2 run on past the end of the record. A field behind
       it would lie in the midst of them. */
    SM9CIPHERBLOB cipherBlob;
} Struct_SM9SIGNENVELOPEDKEYBLOB;

typedef struct SKF_SM9ENCENCAPSULATEDKEYBLOB
{
    ULONG Version;
    ULONG ulSymmAlgID;
    ULONG ulBits;
    /* Encryption keys are points over the extension field: two coordinates with two parts of 32
       bytes each. */
    BYTE cbEncryptedPriKey[128];
    /* The master key that the user's key belongs to; the next field has the same type but is a
       temporary one, so the compiler does not notice when they are swapped. */
    SM9ENCMASTPUBLICKEYBLOB encMastPubKey;
    SM9ENCMASTPUBLICKEYBLOB tmpEncMastPubKey;
    BYTE ucUserID[256];
    ULONG ulUserIDLen;
    SM9KEYPACKAGEBLOB keyPackageBlob;
} SM9ENCENCAPSULATEDKEYBLOB, *PSM9AGREEENCAPSULATEDKEYBLOB;

/* Serves encryption and agreement keys alike, as the encapsulated record above does. */
typedef struct SKF_SM9ENCENVELOPEDKEYBLOB
{
    ULONG Version;
    ULONG ulSymmAlgID;
    ULONG ulBits;
    BYTE cbEncryptedPriKey[128];
    SM9ENCMASTPUBLICKEYBLOB encMastPubKey;
    SM9ENCMASTPUBLICKEYBLOB tmpEncMastPubKey;
    BYTE ucUserID[256];
    ULONG ulUserIDLen;
    /* Last for the same reason as in the signing record: its encrypted bytes go beyond sizeof. */
    SM9CIPHERBLOB cipherBlob;
} SM9ENCENVELOPEDKEYBLOB, *PSM9AGREEENVELOPEDKEYBLOB;

#pragma pack(pop)

ULONG SKF_ImportSM9SignMastPubKey(HAPPLICATION hApplication,
                                  const SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob);
ULONG SKF_ImportSM9EncMastPubKey(HAPPLICATION hApplication,
                                 const SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob);
ULONG SKF_ExportSM9SignMastPubKey(HAPPLICATION hApplication,
                                  SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob);
ULONG SKF_ExportSM9EncMastPubKey(HAPPLICATION hApplication,
                                 SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob);
ULONG SKF_GenSM9EncMastKeyPair(HAPPLICATION hApplication,
                               SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob);
ULONG SKF_ExportUserID(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pucUserID, ULONG *pulUserIDLen);
ULONG SKF_ImportSM9SignEncapsulatedKey(
    HCONTAINER hContainer, const Struct_SM9SIGNENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob);
ULONG SKF_ImportSM9SignEnvelopedKey(HCONTAINER hContainer,
                                    const Struct_SM9SIGNENVELOPEDKEYBLOB *pEnvelopedKeyBlob);
ULONG SKF_ImportSM9EncEncapsulatedKey(HCONTAINER hContainer,
                                      const SM9ENCENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob);
ULONG SKF_ImportSM9EncEnvelopedKey(HCONTAINER hContainer,
                                   const SM9ENCENVELOPEDKEYBLOB *pEnvelopedKeyBlob);
/* Takes the same record as the import of an encryption key. Only the choice of function tells the
   two uses apart. */
ULONG SKF_ImportSM9AgreeEncapsulatedKey(HCONTAINER hContainer,
                                        const SM9ENCENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob);
ULONG SKF_ImportSM9AgreeEnvelopedKey(HCONTAINER hContainer,
                                     const SM9ENCENVELOPEDKEYBLOB *pEnvelopedKeyBlob);
/* The container stands for the signer, so no user ID is passed. Whoever verifies has to name that
   ID, because in SM9 it takes the place of a public key of the user's own. */
ULONG SKF_SM9SignData(HCONTAINER hContainer, const BYTE *pucData, ULONG ulDataLen,
                      Struct_SM9SIGNATUREBLOB *pSignature);
/* Without a master public key the application's own is used; so in the next functions. */
ULONG SKF_SM9Verify(HAPPLICATION hApplication, const SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob,
                    const BYTE *pucUserID, ULONG ulUserIDLen, const BYTE *pucData, ULONG ulDataLen,
                    const Struct_SM9SIGNATUREBLOB *pSignature);
ULONG SKF_SM9KeyEncapsulate(HAPPLICATION hApplication, ULONG ulAlgId,
                            const SM9ENCMASTPUBLICKEYBLOB *pEncPubKeyBlob, const BYTE *pucUserID,
                            ULONG ulUserIDLen, SM9KEYPACKAGEBLOB *pKeyPackageBlob,
                            HANDLE *phSessionKey);
/* Needs the container, for the user's private key, where encapsulating needs only public values
   and an ID. */
ULONG SKF_SM9KeyDecapsulate(HCONTAINER hContainer, ULONG ulAlgId,
                            const SM9KEYPACKAGEBLOB *pKeyPackageBlob, HANDLE *phSessionKey);
/* pCipherText must have room for ulPlainTextLen encrypted bytes. */
ULONG SKF_SM9Encrypt(HAPPLICATION hApplication, const SM9ENCMASTPUBLICKEYBLOB *pEncPubKeyBlob,
                     const BYTE *pucUserID, ULONG ulUserIDLen, const BYTE *pucPlainText,
                     ULONG ulPlainTextLen, SM9CIPHERBLOB *pCipherText);
ULONG SKF_SM9Decrypt(HCONTAINER hContainer, const SM9CIPHERBLOB *pCipherText, BYTE *pucPlainText,
                     ULONG *pulPlainTextLen);
/* The handle stands for the sponsor's half of the agreement and is no session key yet;
   SKF_SM9GenerateKey turns it into one. */
ULONG SKF_SM9GenerateAgreementData(HCONTAINER hContainer, ULONG ulAlgId, const BYTE *pucResponsorID,
                                   ULONG ulResponsorIDLen, SM9KEYBLOB1 *pSponsorTempSM9PubKeyBlob,
                                   HANDLE *phAgreementHandle);
/* This side has both temporary keys within one call and so needs no agreement handle. */
ULONG SKF_SM9GenerateAgreementDataAndKey(HANDLE hContainer, ULONG ulAlgId,
                                         const SM9KEYBLOB1 *pSponsorTempSM9PubKeyBlob,
                                         const BYTE *pucSponsorID, ULONG ulSponsorIDLen,
                                         SM9KEYBLOB1 *pResponsorTempSM9PubKeyBlob,
                                         HANDLE *phKeyHandle);
ULONG SKF_SM9GenerateKey(HANDLE hAgreementHandle, const SM9KEYBLOB1 *pResponsorTempSM9PubKeyBlob,
                         HANDLE *phKeyHandle);

/* ulKeyFormat: 0 the key's bytes, 1 Base64, 2 and 3 lower- and upper-case hexadecimal text */
ULONG VKF_DigestUpdateWithKey(HANDLE hHash, HANDLE hKey, ULONG ulKeyFormat);
/* ulWrappedLen must be a multiple of 16 above zero, and the key inside may have 32 bytes at most. */
ULONG VKF_ImportKeyWithSessionKey(DEVHANDLE hDev, ULONG ulAlgId, HANDLE hSessionKeyHandle,
                                  const BYTE *pbWrappedData, ULONG ulWrappedLen, HANDLE *phKey);
ULONG VKF_ECCExportSessionKeyByHandle(HANDLE hSessionKey, const ECCPUBLICKEYBLOB *pPubKey,
                                      ECCCIPHERBLOB *pData);
/* The certificate must hold an SM2 key as an uncompressed point; SAR_KEYINFOTYPEERR otherwise. */
ULONG VKF_ECCEncrypt(DEVHANDLE hDev, const BYTE *pbCert, ULONG ulCertLen, const BYTE *pbPlainText,
                     ULONG ulPlainTextLen, ECCCIPHERBLOB *pCipherText);
ULONG VKF_ECCVerify(DEVHANDLE hDev, const BYTE *pbCert, ULONG ulCertLen, const BYTE *pbData,
                    ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature);

#ifdef __cplusplus
}
#endif

#endif

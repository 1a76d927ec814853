#ifndef DIDU_SKF_RECORDS_H
#define DIDU_SKF_RECORDS_H

/* Types, numbers and records of GM/T 0016, which the SKF libraries of both key generations share.
 * BOOL is not among them: it has another size in each. */

#include <stdint.h>

#ifdef _WIN32 /* the same types as in windows.h, which may be included, too */
typedef unsigned long ULONG;
typedef unsigned long DWORD;
#else
typedef uint32_t ULONG;
typedef uint32_t DWORD;
#endif
typedef unsigned char BYTE;
typedef char CHAR;
typedef char *LPSTR;
typedef void *HANDLE;
typedef HANDLE DEVHANDLE;
typedef HANDLE HAPPLICATION;
typedef HANDLE HCONTAINER;

enum
{
    ADMIN_TYPE = 0,
    USER_TYPE = 1
};

enum /* who may do something */
{
    SECURE_ADM_ACCOUNT = 0x01,
    SECURE_USER_ACCOUNT = 0x10,
    SECURE_ANYONE_ACCOUNT = 0xFF
};

enum
{
    SGD_SM4_ECB = 0x00000401,
    SGD_SM4_CBC = 0x00000402,
    SGD_SM4_MAC = 0x00000410,
    SGD_SM2_1 = 0x00020200, /* signature */
    SGD_SM2_2 = 0x00020400, /* key agreement */
    SGD_SM2_3 = 0x00020800, /* encryption */
    SGD_SM3 = 0x00000001,
    SGD_SHA1 = 0x00000002,
    SGD_SHA256 = 0x00000004
};

enum
{
    SKF_DEVICE_ARRIVED = 1,
    SKF_DEVICE_REMOVED = 2
};

#define MAX_IV_LEN 32
#define MAX_RSA_MODULUS_LEN 256
#define MAX_RSA_EXPONENT_LEN 4
#define ECC_MAX_COORDINATE_LEN 64 /* shorter numbers stand at the end, after zeros */
#define ECC_MAX_MODULUS_LEN 64

/* Texts that fill their field have no closing zero. */
#pragma pack(push, 1)

typedef struct
{
    BYTE major;
    BYTE minor;
} VERSION;

typedef struct
{
    VERSION Version;
    CHAR Manufacturer[64];
    CHAR Issuer[64];
    CHAR Label[32];
    CHAR SerialNumber[32];
    VERSION HWVersion;
    VERSION FirmwareVersion;
    ULONG AlgSymCap;
    ULONG AlgAsymCap;
    ULONG AlgHashCap;
    ULONG DevAuthAlgId;
    ULONG TotalSpace;
    ULONG FreeSpace;
    ULONG MaxECCBufferSize;
    ULONG MaxBufferSize;
    BYTE Reserved[64];
} DEVINFO, *PDEVINFO;

typedef struct
{
    ULONG AlgID;
    ULONG BitLen;
    BYTE Modulus[MAX_RSA_MODULUS_LEN];
    BYTE PublicExponent[MAX_RSA_EXPONENT_LEN];
} RSAPUBLICKEYBLOB, *PRSAPUBLICKEYBLOB;

typedef struct
{
    ULONG AlgID;
    ULONG BitLen;
    BYTE Modulus[MAX_RSA_MODULUS_LEN];
    BYTE PublicExponent[MAX_RSA_EXPONENT_LEN];
    BYTE PrivateExponent[MAX_RSA_MODULUS_LEN];
    BYTE Prime1[MAX_RSA_MODULUS_LEN / 2];
    BYTE Prime2[MAX_RSA_MODULUS_LEN / 2];
    BYTE Prime1Exponent[MAX_RSA_MODULUS_LEN / 2];
    BYTE Prime2Exponent[MAX_RSA_MODULUS_LEN / 2];
    BYTE Coefficient[MAX_RSA_MODULUS_LEN / 2];
} RSAPRIVATEKEYBLOB, *PRSAPRIVATEKEYBLOB;

typedef struct
{
    ULONG BitLen;
    BYTE XCoordinate[ECC_MAX_COORDINATE_LEN];
    BYTE YCoordinate[ECC_MAX_COORDINATE_LEN];
} ECCPUBLICKEYBLOB, *PECCPUBLICKEYBLOB;

typedef struct
{
    ULONG BitLen;
    BYTE PrivateKey[ECC_MAX_MODULUS_LEN];
} ECCPRIVATEKEYBLOB, *PECCPRIVATEKEYBLOB;

typedef struct
{
    BYTE XCoordinate[ECC_MAX_COORDINATE_LEN];
    BYTE YCoordinate[ECC_MAX_COORDINATE_LEN];
    BYTE HASH[32];
    ULONG CipherLen;
    BYTE Cipher[1]; /* CipherLen bytes: callers reserve them after the record's header */
} ECCCIPHERBLOB, *PECCCIPHERBLOB;

typedef struct
{
    BYTE r[ECC_MAX_COORDINATE_LEN];
    BYTE s[ECC_MAX_COORDINATE_LEN];
} ECCSIGNATUREBLOB, *PECCSIGNATUREBLOB;

typedef struct
{
    ULONG Version;
    ULONG ulSymmAlgID;
    ULONG ulBits;
    BYTE cbEncryptedPriKey[64];
    ECCPUBLICKEYBLOB PubKey;
    ECCCIPHERBLOB ECCCipherBlob;
} ENVELOPEDKEYBLOB, *PENVELOPEDKEYBLOB;

typedef struct
{
    BYTE IV[MAX_IV_LEN];
    ULONG IVLen;
    ULONG PaddingType; /* 0 none, 1 PKCS #7 */
    ULONG FeedBitLen;
} BLOCKCIPHERPARAM, *PBLOCKCIPHERPARAM;

typedef struct
{
    CHAR FileName[32];
    ULONG FileSize;
    ULONG ReadRights;
    ULONG WriteRights;
} FILEATTRIBUTE, *PFILEATTRIBUTE;

#pragma pack(pop)

#endif

#include "didu/skf/skf.h"

// These keys have no RSA, no key agreement and a device key that can't be changed.

ULONG SKF_ChangeDevAuthKey(DEVHANDLE, const BYTE *, ULONG)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_GenExtRSAKey(DEVHANDLE, ULONG, RSAPRIVATEKEYBLOB *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_GenRSAKeyPair(HCONTAINER, ULONG, RSAPUBLICKEYBLOB *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_ImportRSAKeyPair(HCONTAINER, ULONG, const BYTE *, ULONG, const BYTE *, ULONG)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_RSASignData(HCONTAINER, const BYTE *, ULONG, BYTE *, ULONG *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_RSAVerify(DEVHANDLE, const RSAPUBLICKEYBLOB *, const BYTE *, ULONG, const BYTE *, ULONG)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_RSAExportSessionKey(HCONTAINER, ULONG, const RSAPUBLICKEYBLOB *, BYTE *, ULONG *,
                              HANDLE *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_ExtRSAPubKeyOperation(DEVHANDLE, const RSAPUBLICKEYBLOB *, const BYTE *, ULONG, BYTE *,
                                ULONG *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_ExtRSAPriKeyOperation(DEVHANDLE, const RSAPRIVATEKEYBLOB *, const BYTE *, ULONG, BYTE *,
                                ULONG *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_GenerateAgreementDataWithECC(HCONTAINER, ULONG, ECCPUBLICKEYBLOB *, const BYTE *, ULONG,
                                       HANDLE *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_GenerateAgreementDataAndKeyWithECC(HANDLE, ULONG, const ECCPUBLICKEYBLOB *,
                                             const ECCPUBLICKEYBLOB *, ECCPUBLICKEYBLOB *,
                                             const BYTE *, ULONG, const BYTE *, ULONG, HANDLE *)
{
    return SAR_NOTSUPPORTYETERR;
}

ULONG SKF_GenerateKeyWithECC(HANDLE, const ECCPUBLICKEYBLOB *, const ECCPUBLICKEYBLOB *,
                             const BYTE *, ULONG, HANDLE *)
{
    return SAR_NOTSUPPORTYETERR;
}

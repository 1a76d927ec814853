/*
 * Declares a C interface that returns a status and hands results out through pointers.
 * SKF_HMacInit gives the handle that the other HMAC functions take, either for all data at once or
 * piece by piece with a final call.
 */
#ifndef DIDU_LEGACY_SKF_AARCH64_H
#define DIDU_LEGACY_SKF_AARCH64_H

/* What only the aarch64 set of the library has: HMACs, signed messages and certificate requests. */

#include "didu/legacy/skf/skf.h"

#ifdef __cplusplus
extern "C" {
#endif

ULONG SKF_HMacInit(DEVHANDLE hDev, ULONG ulAlgID, const BYTE *pbKey, ULONG ulKeyLen,
                   HANDLE *phHMac);
ULONG SKF_HMac(HANDLE hHMac, const BYTE *pbData, ULONG ulDataLen, BYTE *pbHMacData,
               ULONG *pulHMacLen);
ULONG SKF_HMacUpdate(HANDLE hHMac, const BYTE *pbData, ULONG ulDataLen);
ULONG SKF_HMacFinal(HANDLE hHMac, BYTE *pbHMacData, ULONG *pulHMacDataLen);
ULONG SKF_P7Sign(HCONTAINER hContainer, ULONG ulAlgID, BOOL bAttatch, const BYTE *pbData,
                 ULONG ulDataLen, BYTE *pbSignData, ULONG *pulSignDataLen);
ULONG SKF_P7AttachVerify(DEVHANDLE hDev, const BYTE *pbSignData, ULONG ulSignDataLen, BYTE *pbCert,
                         ULONG *pulCertLen, BYTE *pbData, ULONG *pulDataLen);
/* The caller brings the signed data here, while SKF_P7AttachVerify takes them from the message and
   gives them back. */
ULONG SKF_P7DetachVerify(DEVHANDLE hDev, const BYTE *pbData, ULONG ulDataLen,
                         const BYTE *pbSignData, ULONG ulSignDataLen, BYTE *pbCert,
                         ULONG *pulCertLen);
/* Asking for the length first costs a second signature with the container's key. */
ULONG SKF_GenCsr(HCONTAINER hContainer, const char *szDn, BYTE *pbOutput, ULONG *pulOutputLen);
/* PubKey is passed by value, so its layout is part of the calling convention. */
ULONG SKF_ExchangeEnveloped(HCONTAINER hContainer, ECCPUBLICKEYBLOB PubKey,
                            const ECCCIPHERBLOB *pCipherBlobIn, ECCCIPHERBLOB *pCipherBlobOut);

#ifdef __cplusplus
}
#endif

#endif

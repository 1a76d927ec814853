#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/session_keys.h"
#include "didu/legacy/skf/keys/container_keys.h"

// What RSA keys do: those of containers on the card, those that callers have on the host.

namespace
{

// The card signs also when only the length is asked for.
ULONG Sign(const char *function, HCONTAINER hContainer, bool isSignature, bool mayBeWhole,
           const ByteView &data, BYTE *signature, ULONG *length)
{
    return Export(function, {{"hContainer", hContainer}, {"length", data.size}}, [&] {
        Require(hContainer && data.data && data.size > 0 && length);
        ContainerCall container(hContainer);
        const Token &token = container.token;
        const uint16_t key = PrivateKeyOf(container, isSignature);
        RsaPadding padding = RsaPadding::Pkcs1;
        if (mayBeWhole && (data.size == 128 || data.size == 256)) {
            const uint16_t publicKey = container.record.Files(isSignature).ulPubFileID;
            Require(publicKey != 0, SAR_KEYNOTFOUNTERR);
            if (ZNCryptReadRSAPubKey(token, publicKey).modulus.size() == data.size)
                padding = RsaPadding::None;
        }
        GiveBytes(ZNCryptRSASign(token, key, padding, data), signature, length);
    });
}

ULONG Decrypt(const char *function, HCONTAINER hContainer, bool isSignature, const ByteView &cipher,
              BYTE *text, ULONG *length)
{
    return Export(function, {{"hContainer", hContainer}, {"length", cipher.size}}, [&] {
        Require(hContainer && cipher.data && length && (cipher.size == 128 || cipher.size == 256));
        ContainerCall container(hContainer);
        GiveBytes(ZNCryptRSADecrypt(container.token, PrivateKeyOf(container, isSignature),
                                    RsaPadding::Pkcs1, cipher),
                  text, length);
    });
}

} // namespace

ULONG SKF_RSASignData(HCONTAINER hContainer, const BYTE *pbData, ULONG ulDataLen, BYTE *pbSignature,
                      ULONG *pulSignLen)
{
    return Sign(__func__, hContainer, true, true, {pbData, ulDataLen}, pbSignature, pulSignLen);
}

ULONG SKF_RSASignDataExZN(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbData,
                          ULONG ulDataLen, BYTE *pbSignature, ULONG *pulSignLen)
{
    return Sign(__func__, hContainer, bSignFlag == 1, false, {pbData, ulDataLen}, pbSignature,
                pulSignLen);
}

ULONG SKF_RSAVerify(DEVHANDLE hDev, const RSAPUBLICKEYBLOB *pRSAPubKeyBlob, const BYTE *pbData,
                    ULONG ulDataLen, const BYTE *pbSignature, ULONG ulSignLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hDev && pRSAPubKeyBlob && pbData && ulDataLen > 0 && pbSignature && ulSignLen > 0 &&
                IsRsaLength(pRSAPubKeyBlob->BitLen) &&
                ulDataLen <= pRSAPubKeyBlob->BitLen / 8 - kLeastRsaPadding);
        const DeviceCall call(hDev);
        Require(IsRsaSignature(*pRSAPubKeyBlob, {pbData, ulDataLen}, {pbSignature, ulSignLen}),
                SAR_RSADECERR);
    });
}

ULONG SKF_RSAExportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const RSAPUBLICKEYBLOB *pPubKey,
                              BYTE *pbData, ULONG *pulDataLen, HANDLE *phSessionKey)
{
    return Export(__func__, {{"hContainer", hContainer}, {"ulAlgId", ulAlgId}}, [&] {
        Require(hContainer && pPubKey && pulDataLen && phSessionKey && pPubKey->BitLen >= 8 &&
                pPubKey->BitLen <= 8 * MAX_RSA_MODULUS_LEN && pPubKey->BitLen % 8 == 0);
        const bool fits = *pulDataLen >= pPubKey->BitLen / 8;
        *pulDataLen = pPubKey->BitLen / 8;
        if (!pbData)
            return;
        Require(fits, SAR_BUFFER_TOO_SMALL);
        const ContainerCall container(hContainer);
        const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgId);
        const SecretBytes key = NewSessionKey(container.token, choice);
        GiveBytes(RsaEncrypt(*pPubKey, key), pbData, pulDataLen);
        *phSessionKey = Sym_ImportKey(container, choice, key);
    });
}

ULONG SKF_ExtRSAPubKeyOperation(DEVHANDLE hDev, const RSAPUBLICKEYBLOB *pRSAPubKeyBlob,
                                const BYTE *pbInput, ULONG ulInputLen, BYTE *pbOutput,
                                ULONG *pulOutputLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulInputLen", ulInputLen}}, [&] {
        Require(hDev && pRSAPubKeyBlob && pbInput && pulOutputLen && ulInputLen > 0 &&
                IsRsaLength(pRSAPubKeyBlob->BitLen));
        const ByteView input(pbInput, ulInputLen);
        const size_t length = pRSAPubKeyBlob->BitLen / 8;
        Require(input.size == length || input.size + kLeastRsaPadding <= length);
        const DeviceCall call(hDev);
        GiveBytes(input.size == length ? RsaPublicOperation(*pRSAPubKeyBlob, input)
                                       : RsaEncrypt(*pRSAPubKeyBlob, input),
                  pbOutput, pulOutputLen);
    });
}

// pbOutput has room for a whole number: pulOutputLen only tells what came.
ULONG SKF_ExtRSAPriKeyOperation(DEVHANDLE hDev, const RSAPRIVATEKEYBLOB *pRSAPriKeyBlob,
                                const BYTE *pbInput, ULONG ulInputLen, BYTE *pbOutput,
                                ULONG *pulOutputLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulInputLen", ulInputLen}}, [&] {
        Require(hDev && pRSAPriKeyBlob && pbInput && pbOutput && pulOutputLen &&
                IsRsaLength(pRSAPriKeyBlob->BitLen));
        Require(ulInputLen == pRSAPriKeyBlob->BitLen / 8, SAR_RSADECERR);
        const DeviceCall call(hDev);
        *pulOutputLen = ulInputLen;
        GiveBytes(RsaPrivateOperation(*pRSAPriKeyBlob, {pbInput, ulInputLen}), pbOutput,
                  pulOutputLen);
    });
}

ULONG SKF_RSADecrypt(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbInput, ULONG ulInputLen,
                     BYTE *pbOutput, ULONG *pulOutputLen)
{
    return Decrypt(__func__, hContainer, bSignFlag == 1, {pbInput, ulInputLen}, pbOutput,
                   pulOutputLen);
}

ULONG SKF_RSADecryptExZN(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbInput,
                         ULONG ulInputLen, BYTE *pbOutput, ULONG *pulOutputLen)
{
    return Decrypt(__func__, hContainer, bSignFlag == 1, {pbInput, ulInputLen}, pbOutput,
                   pulOutputLen);
}

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/session_keys.h"
#include "didu/legacy/skf/crypto/sm2_records.h"
#include "didu/legacy/skf/keys/container_keys.h"

// What SM2 keys do: those of containers on the card, those that callers have on the host.

namespace
{

constexpr ULONG kLongestCardText =
    kScLongestCommand; // that one carries a cipher's other parts, too

bool IsSm2Length(ULONG bits)
{
    return bits == 256 || bits == 512; // the field's length counts as well
}

ULONG Sign(const char *function, HCONTAINER hContainer, bool isSignature, const ByteView &data,
           ECCSIGNATUREBLOB *signature)
{
    return Export(function, {{"hContainer", hContainer}, {"length", data.size}}, [&] {
        Require(hContainer && data.data && data.size > 0 && signature);
        ContainerCall container(hContainer);
        FillSignature(*signature,
                      ZNCryptSM2Sign(container.token, PrivateKeyOf(container, isSignature), data));
    });
}

ULONG Verify(const char *function, DEVHANDLE hDev, const ECCPUBLICKEYBLOB *key,
             const ByteView &digest, const ECCSIGNATUREBLOB *signature)
{
    return Export(function, {{"hDev", hDev}, {"length", digest.size}}, [&] {
        Require(hDev && key && digest.data && digest.size == kSm2Digest && signature &&
                IsSm2Length(key->BitLen));
        const DeviceCall call(hDev);
        OnHost([&] { tcm_ecc_verify(digest, SignatureIn(*signature), PointIn(*key)); });
    });
}

ULONG Decrypt(const char *function, HCONTAINER hContainer, bool isSignature,
              const ECCCIPHERBLOB *cipher, BYTE *text, ULONG *length)
{
    return Export(function, {{"hContainer", hContainer}}, [&] {
        Require(hContainer && cipher && length && cipher->CipherLen <= kLongestCardText);
        ContainerCall container(hContainer);
        GiveBytes(ZNCryptSM2Decrypt(container.token, PrivateKeyOf(container, isSignature),
                                    CipherIn(*cipher)),
                  text, length);
    });
}

} // namespace

ULONG SKF_ECCSignData(HCONTAINER hContainer, const BYTE *pbData, ULONG ulDataLen,
                      ECCSIGNATUREBLOB *pSignature)
{
    return Sign(__func__, hContainer, true, {pbData, ulDataLen}, pSignature);
}

ULONG SKF_ECCSignDataExZN(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbData,
                          ULONG ulDataLen, ECCSIGNATUREBLOB *pSignature)
{
    return Sign(__func__, hContainer, bSignFlag == 1, {pbData, ulDataLen}, pSignature);
}

ULONG SKF_ECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                    ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    return Verify(__func__, hDev, pECCPubKeyBlob, {pbData, ulDataLen}, pSignature);
}

ULONG SKF_ExtECCVerify(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob, const BYTE *pbData,
                       ULONG ulDataLen, const ECCSIGNATUREBLOB *pSignature)
{
    return Verify(__func__, hDev, pECCPubKeyBlob, {pbData, ulDataLen}, pSignature);
}

ULONG SKF_ExtECCSign(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob, const BYTE *pbData,
                     ULONG ulDataLen, ECCSIGNATUREBLOB *pSignature)
{
    return Export(__func__, {{"hDev", hDev}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hDev && pECCPriKeyBlob && pbData && ulDataLen > 0 && pSignature &&
                IsSm2Length(pECCPriKeyBlob->BitLen));
        const DeviceCall call(hDev);
        OnHost([&] {
            FillSignature(*pSignature,
                          tcm_ecc_signature({pbData, ulDataLen}, NumberIn(*pECCPriKeyBlob)));
        });
    });
}

ULONG SKF_ExtECCEncrypt(DEVHANDLE hDev, const ECCPUBLICKEYBLOB *pECCPubKeyBlob,
                        const BYTE *pbPlainText, ULONG ulPlainTextLen, ECCCIPHERBLOB *pCipherText)
{
    return Export(__func__, {{"hDev", hDev}, {"ulPlainTextLen", ulPlainTextLen}}, [&] {
        Require(hDev && pECCPubKeyBlob && pbPlainText && ulPlainTextLen > 0 && pCipherText &&
                IsSm2Length(pECCPubKeyBlob->BitLen));
        const DeviceCall call(hDev);
        OnHost([&] {
            FillCipher(*pCipherText,
                       tcm_ecc_encrypt({pbPlainText, ulPlainTextLen}, PointIn(*pECCPubKeyBlob)));
        });
    });
}

ULONG SKF_ExtECCDecrypt(DEVHANDLE hDev, const ECCPRIVATEKEYBLOB *pECCPriKeyBlob,
                        const ECCCIPHERBLOB *pCipherText, BYTE *pbPlainText, ULONG *pulPlainTextLen)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        Require(hDev && pECCPriKeyBlob && pCipherText && pulPlainTextLen &&
                IsSm2Length(pECCPriKeyBlob->BitLen));
        const DeviceCall call(hDev);
        const SecretBytes text = OnHost(
            [&] { return tcm_ecc_decrypt(CipherIn(*pCipherText), NumberIn(*pECCPriKeyBlob)); });
        GiveBytes(text, pbPlainText, pulPlainTextLen);
    });
}

ULONG SKF_ECCDecrypt(HCONTAINER hContainer, BOOL bSignFlag, const ECCCIPHERBLOB *pCipherText,
                     BYTE *pbData, ULONG *pulDataLen)
{
    return Decrypt(__func__, hContainer, bSignFlag == 1, pCipherText, pbData, pulDataLen);
}

ULONG SKF_ECCDecryptExZN(HCONTAINER hContainer, BOOL bSignFlag, const ECCCIPHERBLOB *pCipherText,
                         BYTE *pbData, ULONG *pulDataLen)
{
    return Decrypt(__func__, hContainer, bSignFlag == 1, pCipherText, pbData, pulDataLen);
}

ULONG SKF_ECCExportSessionKey(HCONTAINER hContainer, ULONG ulAlgId, const ECCPUBLICKEYBLOB *pPubKey,
                              ECCCIPHERBLOB *pData, HANDLE *phSessionKey)
{
    return Export(__func__, {{"hContainer", hContainer}, {"ulAlgId", ulAlgId}}, [&] {
        Require(hContainer && pPubKey && pData && phSessionKey && pPubKey->BitLen <= 512);
        const ContainerCall container(hContainer);
        const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgId);
        const SecretBytes key = NewSessionKey(container.token, choice);
        OnHost([&] { FillCipher(*pData, tcm_ecc_encrypt(key, PointIn(*pPubKey))); });
        *phSessionKey = Sym_ImportKey(container, choice, key);
    });
}

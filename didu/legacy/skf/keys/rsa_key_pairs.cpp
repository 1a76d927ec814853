#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/core/key_files.h"
#include "didu/legacy/skf/crypto/open_session.h"
#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/keys/container_keys.h"

#include <algorithm>

namespace
{

// Enciphered pairs of 1024-bit keys are no longer than that.
constexpr ULONG kLongestPairOf1024 = 896;

ContainerType TypeOf(ULONG bits)
{
    return bits == 1024 ? kRsa1024Keys : kRsa2048Keys;
}

ULONG Generate(const char *function, HCONTAINER hContainer, bool isSignature, ULONG bits,
               RSAPUBLICKEYBLOB *blob)
{
    return Export(function,
                  {{"hContainer", hContainer}, {"isSignature", isSignature}, {"bits", bits}}, [&] {
                      Require(hContainer && blob && IsRsaLength(bits));
                      ContainerCall container(hContainer);
                      const Token &token = container.token;
                      const uint16_t publicFile = container.PublicKeyFile(isSignature);
                      RsaPublicKey key;
                      ReplaceKeyPair(container, isSignature, kRsaFiles, TypeOf(bits), [&] {
                          ZNCryptGenRSAKeyPair(token, bits, publicFile,
                                               container.PrivateKeyFile(isSignature));
                          key = ZNCryptReadRSAPubKey(token, publicFile);
                      });
                      FillPublicKey(*blob, key.modulus, key.exponent);
                  });
}

template <size_t Size>
void Put(BYTE (&field)[Size], const ByteView &value)
{
    Require(value.size <= Size, SAR_FAIL);
    std::copy(value.begin(), value.end(), std::end(field) - value.size);
}

// IN_COSRSA2SKF: the card's elements, after the length in bits.
RSAPRIVATEKEYBLOB ToBlob(const SecretBytes &answer)
{
    Require(answer.size() >= 2, SAR_FAIL);
    RSAPRIVATEKEYBLOB blob{};
    blob.AlgID = SGD_RSA;
    blob.BitLen = answer[0] * 256u + answer[1];
    Require(IsRsaLength(blob.BitLen), SAR_FAIL);
    for (ByteView left = ByteView(answer).From(2); left.size > 0;) {
        Require(left.size >= 3, SAR_FAIL);
        const uint8_t tag = left.data[0];
        const size_t length = left.data[1] * 256u + left.data[2];
        left = left.From(3);
        Require(length <= left.size, SAR_FAIL);
        const ByteView value = left.First(length);
        left = left.From(length);
        switch (tag) {
        case 0x20:
            Put(blob.Modulus, value);
            break;
        case 0x22:
            Put(blob.PublicExponent, value);
            break;
        case 0x23:
            Put(blob.PrivateExponent, value);
            break;
        case 0x24:
            Put(blob.Prime1, value);
            break;
        case 0x25:
            Put(blob.Prime2, value);
            break;
        case 0x26:
            Put(blob.Prime1Exponent, value);
            break;
        case 0x27:
            Put(blob.Prime2Exponent, value);
            break;
        case 0x28:
            Put(blob.Coefficient, value);
            break;
        default:
            Fail(SAR_FAIL);
        }
    }
    return blob;
}

// What the card wants of a caller's key: fields without the zeros before shorter numbers, and
// nothing for missing parts.
template <size_t Size>
ByteView Part(const BYTE (&field)[Size], size_t length)
{
    return WithoutZeros(field).size > 0 ? ByteView(field).Last(length) : ByteView();
}

RsaPrivateKey ToCard(const RSAPRIVATEKEYBLOB &blob)
{
    const size_t length = blob.BitLen / 8, half = length / 2;
    return {ByteView(blob.Modulus).Last(length),
            Part(blob.PrivateExponent, length),
            Part(blob.Prime1, half),
            Part(blob.Prime2, half),
            Part(blob.Prime1Exponent, half),
            Part(blob.Prime2Exponent, half),
            Part(blob.Coefficient, half)};
}

} // namespace

ULONG SKF_GenExtRSAKey(DEVHANDLE hDev, ULONG ulBitsLen, RSAPRIVATEKEYBLOB *pBlob)
{
    return Export(__func__, {{"hDev", hDev}, {"ulBitsLen", ulBitsLen}}, [&] {
        Require(hDev && pBlob && IsRsaLength(ulBitsLen));
        const DeviceCall call(hDev);
        SecretBytes answer;
        Require(CardResultOf([&] { answer = GenExtRSAKey(call.token, ulBitsLen); }) == kCardDone,
                SAR_FAIL);
        *pBlob = ToBlob(answer);
    });
}

ULONG SKF_GenRSAKeyPair(HCONTAINER hContainer, ULONG ulBitsLen, RSAPUBLICKEYBLOB *pBlob)
{
    return Generate(__func__, hContainer, true, ulBitsLen, pBlob);
}

ULONG SKF_GenRSAKeyPairExZN(HCONTAINER hContainer, BOOL bSignFlag, ULONG ulBitsLen,
                            RSAPUBLICKEYBLOB *pBlob)
{
    return Generate(__func__, hContainer, bSignFlag == 1, ulBitsLen, pBlob);
}

// The symmetric key is unwrapped first: when that fails, the old pair is still there.
ULONG SKF_ImportRSAKeyPair(HCONTAINER hContainer, ULONG ulSymAlgId, const BYTE *pbWrappedKey,
                           ULONG ulWrappedKeyLen, const BYTE *pbEncryptedData,
                           ULONG ulEncryptedDataLen)
{
    return Export(
        __func__,
        {{"hContainer", hContainer},
         {"ulSymAlgId", ulSymAlgId},
         {"ulEncryptedDataLen", ulEncryptedDataLen}},
        [&] {
            Require(hContainer && pbWrappedKey && pbEncryptedData &&
                    (ulWrappedKeyLen == 128 || ulWrappedKeyLen == 256) && ulEncryptedDataLen > 0);
            const TokenAlgorithm algorithm = WrappingAlgorithm(ulSymAlgId);
            ContainerCall container(hContainer);
            const Token &token = container.token;
            Require(ulEncryptedDataLen <= token.Limits().command - kRsaImportOverhead);
            const OpenSession wrapping(token, CardSession::Key,
                                       ZNCryptRSAImportSymKey(token, algorithm,
                                                              PrivateKeyOf(container, true),
                                                              {pbWrappedKey, ulWrappedKeyLen}));
            const ContainerType type =
                ulEncryptedDataLen > kLongestPairOf1024 ? kRsa2048Keys : kRsa1024Keys;
            ReplaceKeyPair(container, false, kRsaFiles, type, [&] {
                ZNCryptImportRSAKeyPair(token, wrapping.Number(), container.PublicKeyFile(false),
                                        container.PrivateKeyFile(false),
                                        {pbEncryptedData, ulEncryptedDataLen});
            });
        });
}

ULONG SKF_ImportExtRSAKeyPair(HCONTAINER hContainer, BYTE bSignFlag, const RSAPRIVATEKEYBLOB *pBlob)
{
    return Export(__func__, {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}}, [&] {
        Require(hContainer && pBlob && pBlob->AlgID == SGD_RSA && IsRsaLength(pBlob->BitLen));
        const bool isSignature = bSignFlag == 1;
        const RsaPrivateKey key = ToCard(*pBlob);
        const ByteView exponent = WithoutZeros(pBlob->PublicExponent);
        Require(exponent.size > 0);
        ContainerCall container(hContainer);
        const Token &token = container.token;
        ReplaceKeyPair(container, isSignature, kRsaFiles, TypeOf(pBlob->BitLen), [&] {
            ZNCryptWriteRSAPubKey(token, container.PublicKeyFile(isSignature), key.modulus,
                                  exponent);
            ZNCryptWriteRSAPriKey(token, container.PrivateKeyFile(isSignature), key);
        });
    });
}

#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/core/key_files.h"
#include "didu/legacy/skf/crypto/open_session.h"
#include "didu/legacy/skf/crypto/sm2_records.h"
#include "didu/legacy/skf/keys/container_keys.h"

#include <algorithm>

namespace
{

constexpr ULONG kLongestWrappedKey = 415; // what older libraries take
constexpr size_t kNumber = 32;

ULONG Generate(const char *function, HCONTAINER hContainer, bool isSignature,
               const KeyFileKind &kind, ECCPUBLICKEYBLOB *blob)
{
    return Export(function, {{"hContainer", hContainer}, {"isSignature", isSignature}}, [&] {
        Require(hContainer && blob);
        ContainerCall container(hContainer);
        const Token &token = container.token;
        const uint16_t publicFile = container.PublicKeyFile(isSignature);
        SecretBytes point;
        ReplaceKeyPair(container, isSignature, kind, kSm2Keys, [&] {
            ZNCryptGenSM2KeyPair(token, publicFile, container.PrivateKeyFile(isSignature));
            point = ZNCryptReadSM2PubKey(token, publicFile);
        });
        FillPoint(*blob, point);
    });
}

// At the end of its field; some write it to the beginning.
ByteView EncryptedKeyIn(const ENVELOPEDKEYBLOB &envelope)
{
    const ByteView field = envelope.cbEncryptedPriKey, last = field.Last(kNumber);
    const bool isEmpty = std::all_of(last.begin(), last.end(), [](uint8_t b) { return b == 0; });
    return isEmpty ? field.First(kNumber) : last;
}

} // namespace

ULONG SKF_GenECCKeyPair(HCONTAINER hContainer, ULONG /*ulAlgId*/, ECCPUBLICKEYBLOB *pBlob)
{
    KeyFileKind kind = kSm2Files;
    kind.mayBeThere = true;
    return Generate(__func__, hContainer, true, kind, pBlob);
}

ULONG SKF_GenECCKeyPairExZN(HCONTAINER hContainer, BOOL bSignFlag, ULONG /*ulAlgId*/,
                            ECCPUBLICKEYBLOB *pBlob)
{
    return Generate(__func__, hContainer, bSignFlag == 1, kSm2Files, pBlob);
}

// The symmetric key is unwrapped first: when that fails, the old pair is still there.
ULONG SKF_ImportECCKeyPair(HCONTAINER hContainer, const ENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    return Export(__func__, {{"hContainer", hContainer}}, [&] {
        Require(hContainer && pEnvelopedKeyBlob);
        const ENVELOPEDKEYBLOB &envelope = *pEnvelopedKeyBlob;
        Require(envelope.ulBits == 8 * kNumber && envelope.ECCCipherBlob.CipherLen >= 1 &&
                envelope.ECCCipherBlob.CipherLen <= kLongestWrappedKey);
        const TokenAlgorithm algorithm = WrappingAlgorithm(envelope.ulSymmAlgID);
        const SecretBytes point = PointIn(envelope.PubKey);
        ContainerCall container(hContainer);
        const Token &token = container.token;
        const OpenSession wrapping(token, CardSession::Key,
                                   ZNCryptSM2ImportSymKey(token, algorithm,
                                                          PrivateKeyOf(container, true),
                                                          CipherIn(envelope.ECCCipherBlob)));
        ReplaceKeyPair(container, false, kImportedSm2Files, kSm2Keys, [&] {
            ZNCryptImportSM2KeyPair(token, wrapping.Number(), container.PublicKeyFile(false),
                                    container.PrivateKeyFile(false), ByteView(point).From(1),
                                    EncryptedKeyIn(envelope));
        });
    });
}

ULONG SKF_ImportExtECCKeyPair(HCONTAINER hContainer, BYTE bSignFlag,
                              const ECCPUBLICKEYBLOB *pECCPubKeyBlob,
                              const ECCPRIVATEKEYBLOB *pECCPriKeyBlob)
{
    return Export(__func__, {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}}, [&] {
        Require(hContainer && pECCPubKeyBlob && pECCPriKeyBlob &&
                pECCPubKeyBlob->BitLen == 8 * kNumber && pECCPriKeyBlob->BitLen == 8 * kNumber);
        const bool isSignature = bSignFlag == 1;
        const SecretBytes whole = PointIn(*pECCPubKeyBlob);
        const ByteView point = ByteView(whole).From(1);
        ContainerCall container(hContainer);
        ReplaceKeyPair(container, isSignature, kImportedSm2Files, kSm2Keys, [&] {
            ZNCryptWriteSM2PubKey(container.token, container.PublicKeyFile(isSignature), point);
            ZNCryptWriteSM2PriKey(container.token, container.PrivateKeyFile(isSignature), point,
                                  NumberIn(*pECCPriKeyBlob));
        });
    });
}

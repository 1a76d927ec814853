#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/certificates.h"
#include "didu/legacy/skf/crypto/sm2_records.h"
#include "didu/legacy/skf/keys/container_keys.h"
#include "didu/legacy/skf/signed/messages.h"
#include "didu/legacy/skf/signed/signing.h"

namespace
{

constexpr ULONG kShortestMessage = 80;

// The container's public key, as KeyNumberIn has that of a certificate.
SecretBytes SigningNumber(ContainerCall &container, bool isSm2)
{
    const SecretBytes blob = PublicKeyOf(container, true);
    return isSm2 ? PointIn(*reinterpret_cast<const ECCPUBLICKEYBLOB *>(blob.data()))
                 : ModulusOf(*reinterpret_cast<const RSAPUBLICKEYBLOB *>(blob.data())).Copy();
}

SecretBytes Sign(ContainerCall &container, ULONG algorithm, bool isAttached,
                 const ByteView &content)
{
    const SKF_CON_CTX &record = container.record;
    const bool isSm2 = record.bConType == kSm2Keys;
    Require(isSm2 || record.bConType == kRsa1024Keys || record.bConType == kRsa2048Keys,
            SAR_UNKNOWNERR);
    Require(record.sign.ulCertFileID != 0 && record.sign.ulPriFileID != 0, SAR_CERTNOTFOUNTERR);
    const OpensslCertificate certificate =
        ParseCertificate(ZNCryptReadCert(container.token, record.sign.ulCertFileID), SAR_OBJERR);
    const SecretBytes key = SigningNumber(container, isSm2);
    Require(KeyNumberIn(*certificate) == key, SAR_CERTNOTFOUNTERR); // nobody could verify it
    const SecretBytes signature =
        IN_Sign(container, algorithm, isSm2 ? key : SecretBytes(), content);
    return WriteMessage({isSm2, algorithm, certificate.get(), signature, content, isAttached});
}

// IN_P7Verify. `data` takes the content that came with the message; a caller who has none for it
// has to bring the content.
void Verify(const ByteView &message, const ByteView &content, BYTE *certificate,
            ULONG *certificateLength, BYTE *data, ULONG *dataLength)
{
    const MessageRead read = ReadMessage(message);
    Require(read.content ? dataLength != nullptr : content.size > 0);
    const ByteView signedContent = read.content ? ByteView(*read.content) : content;
    const X509 *signer = VerifySigners(*read.data, signedContent);
    GiveBytes(DerOf(signer, i2d_X509), certificate, certificateLength);
    if (read.content)
        GiveBytes(*read.content, data, dataLength);
}

} // namespace

ULONG SKF_P7Sign(HCONTAINER hContainer, ULONG ulAlgID, BOOL bAttatch, const BYTE *pbData,
                 ULONG ulDataLen, BYTE *pbSignData, ULONG *pulSignDataLen)
{
    return Export(__func__,
                  {{"hContainer", hContainer}, {"ulAlgID", ulAlgID}, {"ulDataLen", ulDataLen}},
                  [&] {
                      Require(hContainer && pbData && pulSignDataLen);
                      ContainerCall container(hContainer, SAR_CERTNOTFOUNTERR);
                      GiveSigned(Sign(container, ulAlgID, bAttatch != 0, {pbData, ulDataLen}),
                                 kSpareRoom, pbSignData, pulSignDataLen);
                  });
}

ULONG SKF_P7AttachVerify(DEVHANDLE hDev, const BYTE *pbSignData, ULONG ulSignDataLen, BYTE *pbCert,
                         ULONG *pulCertLen, BYTE *pbData, ULONG *pulDataLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulSignDataLen", ulSignDataLen}}, [&] {
        Require(hDev && pbSignData && pulCertLen && ulSignDataLen >= kShortestMessage);
        const DeviceCall call(hDev);
        Verify({pbSignData, ulSignDataLen}, {}, pbCert, pulCertLen, pbData, pulDataLen);
    });
}

ULONG SKF_P7DetachVerify(DEVHANDLE hDev, const BYTE *pbData, ULONG ulDataLen,
                         const BYTE *pbSignData, ULONG ulSignDataLen, BYTE *pbCert,
                         ULONG *pulCertLen)
{
    return Export(__func__,
                  {{"hDev", hDev}, {"ulDataLen", ulDataLen}, {"ulSignDataLen", ulSignDataLen}},
                  [&] {
                      Require(hDev && pbData && ulDataLen > 0 && pbSignData && pulCertLen &&
                              ulSignDataLen >= kShortestMessage);
                      const DeviceCall call(hDev);
                      Verify({pbSignData, ulSignDataLen}, {pbData, ulDataLen}, pbCert, pulCertLen,
                             nullptr, nullptr);
                  });
}

/*
 * Makes a PKCS #10 certificate request for the signing key pair of a container. The public key is
 * fetched first, then version, name and key are filled in, that part is encoded and signed, and
 * the signature is added before the whole is encoded. Whether Signer has a point decides between
 * SM2 and RSA, and with that the digest, the algorithm's name and the error codes.
 */
#include "didu/legacy/skf/signed/certificate_requests.h"

#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/crypto/sm2_records.h"
#include "didu/legacy/skf/keys/container_keys.h"
#include "didu/legacy/skf/signed/messages.h"
#include "didu/legacy/skf/signed/signing.h"

namespace
{

constexpr char kSha1WithRsa[] = "1.2.840.113549.1.1.5";

using Request = std::unique_ptr<X509_REQ, OpensslFree<X509_REQ_free>>;
using AlgorithmName = std::unique_ptr<X509_ALGOR, OpensslFree<X509_ALGOR_free>>;
using BitString = std::unique_ptr<ASN1_BIT_STRING, OpensslFree<ASN1_BIT_STRING_free>>;

struct Signer
{
    // Empty for an RSA key, which is how MakeRequest tells the two kinds apart.
    SecretBytes point; // of SM2
    OpensslKey key;
};

Signer SignerIn(ContainerCall &container)
{
    const SecretBytes blob = PublicKeyOf(container, true);
    // The size alone tells what the blob is: any other than that of an ECC blob is read as an RSA
    // one.
    if (blob.size() != sizeof(ECCPUBLICKEYBLOB))
        return {{}, OpensslKeyOf(*reinterpret_cast<const RSAPUBLICKEYBLOB *>(blob.data()))};
    SecretBytes point = PointIn(*reinterpret_cast<const ECCPUBLICKEYBLOB *>(blob.data()));
    OpensslKey key = OpensslKeyOf(point);
    return {std::move(point), std::move(key)};
}

void SetSignature(X509_REQ *request, const char *algorithm, const SecretBytes &signature)
{
    const AlgorithmName name(Made(X509_ALGOR_new()));
    X509_ALGOR_set0(name.get(), Made(OBJ_txt2obj(algorithm, 1)), V_ASN1_NULL, nullptr);
    // The encoder would otherwise count closing zero bits as unused: a last byte of 0x40 would be
    // written with 6 unused bits. The flag set below keeps that count at 0.
    BitString bits(Made(ASN1_BIT_STRING_new()));
    Require(ASN1_BIT_STRING_set(bits.get(), const_cast<uint8_t *>(signature.data()),
                                static_cast<int>(signature.size())) &&
                X509_REQ_set1_signature_algo(request, name.get()),
            SAR_MEMORYERR);
    // Whole bytes, also when they end with zeros
    bits->flags = (bits->flags & ~0x07) | ASN1_STRING_FLAG_BITS_LEFT;
    // The request takes the bit string over, hence the release. The algorithm was copied and is
    // still freed here.
    X509_REQ_set0_signature(request, bits.release());
}

SecretBytes MakeRequest(ContainerCall &container, const std::string &name)
{
    const Signer signer = SignerIn(container);
    const bool isSm2 = !signer.point.empty();
    const OpensslName subject = ParseName(name, isSm2 ? SAR_UNKNOWNERR : SAR_MEMORYERR);
    const Request request(Made(X509_REQ_new()));
    // Version 1 of PKCS #10 is written as 0.
    Require(X509_REQ_set_version(request.get(), 0) &&
                X509_REQ_set_subject_name(request.get(), subject.get()) &&
                X509_REQ_set_pubkey(request.get(), signer.key.get()),
            SAR_MEMORYERR);
    // Must follow the three setters above: a name or key changed later would no longer be what was
    // signed.
    const SecretBytes toSign = DerOf(request.get(), i2d_re_X509_REQ_tbs);
    SetSignature(request.get(), isSm2 ? kSm2WithSm3 : kSha1WithRsa,
                 IN_Sign(container, isSm2 ? SGD_SM3 : SGD_SHA1, signer.point, toSign));
    return DerOf(request.get(), i2d_X509_REQ);
}

} // namespace

// It is made and signed anew when only its length is asked for.
ULONG SKF_GenCsr(HCONTAINER hContainer, const char *szDn, BYTE *pbOutput, ULONG *pulOutputLen)
{
    return Export(__func__, {{"hContainer", hContainer}, Traced::Name("szDn", szDn)}, [&] {
        Require(hContainer && szDn && pulOutputLen);
        ContainerCall container(hContainer, SAR_KEYNOTFOUNTERR);
        const bool isSm2 = container.record.bConType == kSm2Keys;
        // SM2 signatures are random, and their DER form varies in length from one signing to the
        // next. RSA ones keep the length of the modulus and need no spare room.
        GiveSigned(MakeRequest(container, szDn), isSm2 ? kSpareRoom : 0, pbOutput, pulOutputLen);
    });
}

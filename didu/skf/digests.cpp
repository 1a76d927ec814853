/*
 * Computes SM3 and SHA-256 digests on the host; the device handle only supplies the transport that
 * the new hash handle belongs to. SKF_DigestInit puts a host_hash behind a handle,
 * SKF_DigestUpdate feeds it, and SKF_Digest adds a last piece and finishes it. SKF_DigestFinal is
 * the same without a last piece. Finishing drops the context, so further data on that handle is
 * refused with SAR_HASHOBJERR.
 */
#include "didu/shared/secret_memory.h"
#include "didu/skf/host_ciphers.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <optional>

namespace
{

// 8191 bytes are 65528 bits, which fit below 65536; 8192 bytes would be exactly 65536 and wrap to
// zero.
constexpr size_t kLongestId = 8191; // its length in bits must fit into two bytes
constexpr size_t kNumber = 32;

constexpr uint8_t SM2_CURVE_A[kNumber] = {
    0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
    0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00, 0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFC};
constexpr uint8_t SM2_CURVE_B[kNumber] = {
    0x28, 0xE9, 0xFA, 0x9E, 0x9D, 0x9F, 0x5E, 0x34, 0x4D, 0x5A, 0x9E, 0x4B, 0xCF, 0x65, 0x09, 0xA7,
    0xF3, 0x97, 0x89, 0xF5, 0x15, 0xAB, 0x8F, 0x92, 0xDD, 0xBC, 0xBD, 0x41, 0x4D, 0x94, 0x0E, 0x93};
constexpr uint8_t SM2_CURVE_GX[kNumber] = {
    0x32, 0xC4, 0xAE, 0x2C, 0x1F, 0x19, 0x81, 0x19, 0x5F, 0x99, 0x04, 0x46, 0x6A, 0x39, 0xC9, 0x94,
    0x8F, 0xE3, 0x0B, 0xBF, 0xF2, 0x66, 0x0B, 0xE1, 0x71, 0x5A, 0x45, 0x89, 0x33, 0x4C, 0x74, 0xC7};
constexpr uint8_t SM2_CURVE_GY[kNumber] = {
    0xBC, 0x37, 0x36, 0xA2, 0xF4, 0xF6, 0x77, 0x9C, 0x59, 0xBD, 0xCE, 0xE3, 0x6B, 0x69, 0x21, 0x53,
    0xD0, 0xA9, 0x87, 0x7C, 0xC6, 0x2A, 0x47, 0x40, 0x02, 0xDF, 0x32, 0xE5, 0x21, 0x39, 0xF0, 0xA0};

// A digest of a message in pieces.
struct host_hash
{
    std::mutex mutex;
    std::unique_ptr<HostDigest> context; // none once it is finished: it can't be read again
};

std::optional<HostDigest::Algorithm> hash_md_for_alg(ULONG algorithm)
{
    if (algorithm == SGD_SM3)
        return HostDigest::Algorithm::Sm3;
    if (algorithm == SGD_SHA256)
        return HostDigest::Algorithm::Sha256;
    return std::nullopt;
}

// What an SM2 signature is bound to besides the message: who signed it, and on which curve.
bool compute_sm2_za_host(const ECCPUBLICKEYBLOB &key, const BYTE *id, size_t idLength,
                         uint8_t z[kDigestLength])
{
    const std::unique_ptr<HostDigest> digest = HostDigest::Make(HostDigest::Algorithm::Sm3);
    // The high byte comes first: an identity of 100 bytes has 800 bits and gives 0x03, 0x20.
    const uint8_t bits[2] = {static_cast<uint8_t>(idLength * 8 >> 8),
                             static_cast<uint8_t>(idLength * 8)};
    // The SM2 standard fixes this order, and another one would give signatures that nobody else
    // can verify. The coordinates stand at the end of wider fields, so only the last 32 bytes of
    // each are hashed. The chain stops at the first failure.
    return digest && digest->Add(bits, sizeof bits) && digest->Add(id, idLength) &&
           digest->Add(SM2_CURVE_A, kNumber) && digest->Add(SM2_CURVE_B, kNumber) &&
           digest->Add(SM2_CURVE_GX, kNumber) && digest->Add(SM2_CURVE_GY, kNumber) &&
           digest->Add(key.XCoordinate + sizeof key.XCoordinate - kNumber, kNumber) &&
           digest->Add(key.YCoordinate + sizeof key.YCoordinate - kNumber, kNumber) &&
           digest->Finish(z);
}

// The result can be empty even after the handle was validated, so callers test it before they
// touch the context.
Held<host_hash> HashOf(HANDLE handle)
{
    return Held(ObjectOf<host_hash>(handle, HANDLE_HASH));
}

// The caller has checked that there is a context and room for 32 bytes.
void Finish(host_hash &hash, BYTE *output, ULONG *length)
{
    const bool done = hash.context->Finish(output);
    // Dropped before the result is checked, so a failed finish uses up the digest too.
    hash.context.reset();
    *length = done ? kDigestLength : 0;
    Require(done, SAR_HASHERR);
}

} // namespace

ULONG SKF_DigestInit(DEVHANDLE hDev, ULONG ulAlgID, const ECCPUBLICKEYBLOB *pPubKey,
                     const BYTE *pucID, ULONG ulIDLen, HANDLE *phHash)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(phHash);
        const std::optional<HostDigest::Algorithm> algorithm = hash_md_for_alg(ulAlgID);
        Require(algorithm.has_value(), SAR_NOTSUPPORTYETERR);
        // Without a public key the identity is ignored. With one, only SM3 will do, and a null
        // identity is accepted only with length zero.
        Require(!pPubKey ||
                (ulAlgID == SGD_SM3 && ulIDLen <= kLongestId && (pucID || ulIDLen == 0)));

        auto hash = std::make_shared<host_hash>();
        hash->context = HostDigest::Make(*algorithm);
        Require(hash->context != nullptr, SAR_HASHERR);
        if (pPubKey) {
            uint8_t z[kDigestLength];
            const WipeAtEnd wipe(z, sizeof z);
            // These 32 bytes go in ahead of the message, so the final digest is SM3 over z and
            // then the message, which is what an SM2 signature signs.
            Require(compute_sm2_za_host(*pPubKey, pucID, ulIDLen, z) &&
                        hash->context->Add(z, sizeof z),
                    SAR_HASHERR);
        }
        *phHash = NewHandle(HANDLE_HASH, device.Transport(), std::move(hash));
    });
}

ULONG SKF_Digest(HANDLE hHash, const BYTE *pbData, ULONG ulDataLen, BYTE *pbHashData,
                 ULONG *pulHashLen)
{
    return SkfResultOf([&] {
        Require(handle_validate(hHash, HANDLE_HASH), SAR_INVALIDHANDLEERR);
        Require(pulHashLen);
        // A question for the length leaves the context as it is, and is answered even after the
        // digest is finished.
        if (!pbHashData) {
            *pulHashLen = kDigestLength;
            return;
        }
        const Held<host_hash> hash = HashOf(hHash);
        Require(hash && hash->context, SAR_HASHOBJERR);
        Require(pbData || ulDataLen == 0);
        // Checked before the data is added, so the caller can repeat the call with the same data
        // and a larger buffer.
        if (*pulHashLen < kDigestLength) {
            *pulHashLen = kDigestLength;
            Fail(SAR_BUFFER_TOO_SMALL);
        }
        // The result is kept until after Finish, so a piece that fails also ends the digest.
        const bool added = hash->context->Add(pbData, ulDataLen);
        Finish(*hash, pbHashData, pulHashLen);
        Require(added, SAR_HASHERR);
    });
}

ULONG SKF_DigestUpdate(HANDLE hHash, const BYTE *pbData, ULONG ulDataLen)
{
    return SkfResultOf([&] {
        Require(handle_validate(hHash, HANDLE_HASH), SAR_INVALIDHANDLEERR);
        // An empty piece is refused here, while SKF_Digest accepts one.
        Require(pbData && ulDataLen > 0);
        const Held<host_hash> hash = HashOf(hHash);
        Require(hash && hash->context, SAR_HASHOBJERR);
        Require(hash->context->Add(pbData, ulDataLen), SAR_HASHERR);
    });
}

ULONG SKF_DigestFinal(HANDLE hHash, BYTE *pHashData, ULONG *pulHashLen)
{
    // No data with length zero passes the checks there, and a null output asks for the length in
    // the same way.
    return SKF_Digest(hHash, nullptr, 0, pHashData, pulHashLen);
}

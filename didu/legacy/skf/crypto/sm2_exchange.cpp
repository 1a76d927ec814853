#include "didu/legacy/ciphers/ciphers.h"
#include "didu/legacy/skf/crypto/digests.h"
#include "didu/legacy/skf/crypto/sm2.h"
#include "didu/legacy/skf/crypto/sm2_points.h"

namespace
{

constexpr size_t kNumber = 32;
constexpr int kAgreedKey = 16;

SecretBytes Join(std::initializer_list<ByteView> parts)
{
    SecretBytes all;
    for (const ByteView &part : parts)
        Append(all, part);
    return all;
}

// The lower half of a temporary point's x, with the bit above it set
OpensslNumber Shortened(const ByteView &point)
{
    constexpr int kHalf = 127;
    OpensslNumber x = Number(point.From(1).First(kNumber));
    Require((BN_num_bits(x.get()) <= kHalf || BN_mask_bits(x.get(), kHalf)) &&
                BN_set_bit(x.get(), kHalf),
            SAR_MEMORYERR);
    return x;
}

// t = (d + x * r) mod n
OpensslNumber OwnShare(const Sm2Exchange &exchange)
{
    const OpensslScratch scratch(Made(BN_CTX_new()));
    const BIGNUM *order = EC_GROUP_get0_order(SM2Curve());
    OpensslNumber share = Shortened(exchange.temporaryKey);
    Require(BN_mod_mul(share.get(), share.get(), Number(exchange.temporaryPrivateKey).get(), order,
                       scratch.get()) &&
                BN_mod_add(share.get(), share.get(), Number(exchange.privateKey).get(), order,
                           scratch.get()),
            SAR_MEMORYERR);
    return share;
}

// U = [t](P + [x]R), the same on both sides; 04, x and y
SecretBytes SharedPoint(const OpensslNumber &share, const ByteView &peerKey,
                        const ByteView &peerTemporaryPoint)
{
    const EC_GROUP *curve = SM2Curve();
    const CurvePoint point = ParsePoint(peerTemporaryPoint), key = ParsePoint(peerKey);
    Require(EC_POINT_mul(curve, point.get(), nullptr, point.get(),
                         Shortened(peerTemporaryPoint).get(), nullptr) &&
                EC_POINT_add(curve, point.get(), point.get(), key.get(), nullptr) &&
                EC_POINT_mul(curve, point.get(), nullptr, point.get(), share.get(), nullptr),
            SAR_UNKNOWNERR);
    return PackagePoint(*point);
}

} // namespace

Sm2AgreedKey tcm_ecc_exchange(const Sm2Exchange &exchange)
{
    for (const ByteView &number : {exchange.privateKey, exchange.temporaryPrivateKey,
                                   exchange.identityValue, exchange.peerIdentityValue})
        Require(number.size == kNumber);
    for (const ByteView &point :
         {exchange.temporaryKey, exchange.peerKey, exchange.peerTemporaryKey})
        Require(point.size == kPointString);
    Require(tcm_ecc_is_point_valid(exchange.peerTemporaryKey), SAR_UNKNOWNERR);

    const SecretBytes shared =
        SharedPoint(OwnShare(exchange), exchange.peerKey, exchange.peerTemporaryKey);
    const ByteView x = ByteView(shared).From(1).First(kNumber), y = ByteView(shared).Last(kNumber);
    const ByteView own = exchange.temporaryKey.From(1), peer = exchange.peerTemporaryKey.From(1);
    const SecretBytes identities = exchange.begins
                                       ? Join({exchange.identityValue, exchange.peerIdentityValue})
                                       : Join({exchange.peerIdentityValue, exchange.identityValue});
    const SecretBytes temporaryKeys = exchange.begins ? Join({own, peer}) : Join({peer, own});

    SecretBytes key(kAgreedKey);
    const SecretBytes secret = Join({x, y, identities});
    tcm_kdf(key.data(), kAgreedKey, secret.data(), static_cast<int>(secret.size()));
    const SecretBytes inner = DigestOf(SGD_SM3, Join({x, identities, temporaryKeys}));
    const auto proof = [&](uint8_t whose) {
        return DigestOf(SGD_SM3, Join({{&whose, 1}, y, inner}));
    };
    return {std::move(key), proof(2), proof(3)};
}

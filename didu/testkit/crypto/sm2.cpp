/*
 * Computes signatures, encryption, key agreement and the digests they need on the SM2 curve. The
 * public functions take and give plain bytes: numbers of 32 bytes, and points as x followed by y
 * with no mark in front. Points to calculate with pass PointFrom, and secret numbers come from
 * Secret, which draws until one lies below the order. Each thread has its own Arithmetic, whose
 * scratch area its calls share.
 */
#include "didu/testkit/crypto/sm2.h"

#include "didu/testkit/crypto/big_number.h"

#include <algorithm>
#include <openssl/evp.h>
#include <openssl/obj_mac.h>
#include <stdexcept>

namespace
{

// The curve with its order and a scratch area; one for each thread.
struct Arithmetic
{
    Curve curve{EC_GROUP_new_by_curve_name(NID_sm2)};
    NumberContext scratch{BN_CTX_new()};
    // Members are initialised in the order they stand, so the curve must come first. The order
    // belongs to the curve and isn't freed here.
    const BIGNUM *order = EC_GROUP_get0_order(curve.get());

    CurvePoint NewPoint() const { return CurvePoint(EC_POINT_new(curve.get())); }
    CurvePoint Multiply(const BIGNUM *factor) const // the base point
    {
        CurvePoint product = NewPoint();
        EC_POINT_mul(curve.get(), product.get(), factor, nullptr, nullptr, scratch.get());
        return product;
    }
    CurvePoint Multiply(const BIGNUM *factor, const EC_POINT *point) const
    {
        CurvePoint product = NewPoint();
        EC_POINT_mul(curve.get(), product.get(), nullptr, point, factor, scratch.get());
        return product;
    }
    CurvePoint Add(const EC_POINT *a, const EC_POINT *b) const
    {
        CurvePoint sum = NewPoint();
        EC_POINT_add(curve.get(), sum.get(), a, b, scratch.get());
        return sum;
    }
    // Empty for the point at infinity.
    Bytes Coordinates(const EC_POINT *point) const
    {
        const BigNumber x = NewNumber(), y = NewNumber();
        if (!EC_POINT_get_affine_coordinates(curve.get(), point, x.get(), y.get(), scratch.get()))
            return {};
        Bytes bytes = ToBytes(x.get());
        Append(bytes, ToBytes(y.get()));
        return bytes;
    }
    // Null for what isn't on the curve.
    CurvePoint PointFrom(const Bytes &bytes) const
    {
        if (bytes.size() != sm2::kPointLength)
            return nullptr;
        const BigNumber x = NumberFrom(bytes.data()), y = NumberFrom(bytes.data() + kNumberLength);
        CurvePoint point = NewPoint();
        // OpenSSL checks the curve equation here and fails for a point that isn't on it.
        // Multiplying such a point could give away parts of the private key.
        if (!EC_POINT_set_affine_coordinates(curve.get(), point.get(), x.get(), y.get(),
                                             scratch.get()))
            return nullptr;
        return point;
    }
    bool InRange(const BIGNUM *number) const
    {
        return !BN_is_zero(number) && BN_cmp(number, order) < 0;
    }
    BigNumber Secret(RandomSource &random) const
    {
        for (;;) {
            // A number out of range is dropped, not reduced, so that all values stay equally
            // likely. Queued bytes are used up by it too.
            BigNumber number = NumberFrom(random.Take(kNumberLength));
            if (InRange(number.get()))
                return number;
        }
    }
};

const Arithmetic &Sm2()
{
    // Two threads must not use a BN_CTX at once, and even the const methods write to it.
    thread_local const Arithmetic arithmetic;
    return arithmetic;
}

void ExclusiveOr(Bytes &bytes, const Bytes &with)
{
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= with[i];
}

bool OnlyZeros(const Bytes &bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0; });
}

// The last 127 bits of x with bit 127 set.
BigNumber Shortened(const Bytes &point)
{
    Bytes half = Part(point, kNumberLength / 2, kNumberLength / 2);
    half[0] |= 0x80;
    return NumberFrom(half);
}

} // namespace

namespace sm2
{

Bytes Digest(const Bytes &data)
{
    static EVP_MD *const sm3 = EVP_MD_fetch(nullptr, "SM3", nullptr);
    Bytes digest(32);
    if (!EVP_Digest(data.data(), data.size(), digest.data(), nullptr, sm3, nullptr))
        throw std::runtime_error("no SM3");
    return digest;
}

Bytes DeriveKey(const Bytes &secret, size_t length)
{
    Bytes key;
    Bytes input = secret;
    input.resize(secret.size() + 4);
    // Each round hashes the secret with the counter behind it, in four big-endian bytes. For 40
    // bytes two rounds give 64, and the resize cuts them down.
    for (uint32_t counter = 1; key.size() < length; ++counter) {
        for (size_t i = 0; i < 4; ++i)
            input[secret.size() + i] = static_cast<uint8_t>(counter >> (24 - 8 * i));
        Append(key, Digest(input));
    }
    key.resize(length);
    return key;
}

Bytes PublicKey(const Bytes &privateKey)
{
    const BigNumber d = NumberFrom(privateKey);
    return Sm2().InRange(d.get()) ? Sm2().Coordinates(Sm2().Multiply(d.get()).get()) : Bytes();
}

bool IsPoint(const Bytes &point)
{
    return Sm2().PointFrom(point) != nullptr;
}

Bytes NewPrivateKey(RandomSource &random)
{
    // The order less one is no key: its signatures can't be made.
    for (;;) {
        const BigNumber d = Sm2().Secret(random);
        // Secret keeps d below the order, so d + 1 leaves the range for one value only, the order
        // less one. There 1 + d is zero modulo the order, and Sign has no inverse to multiply by.
        const BigNumber next(BN_dup(d.get()));
        BN_add_word(next.get(), 1);
        if (Sm2().InRange(next.get()))
            return ToBytes(d.get());
    }
}

Bytes Sign(const Bytes &privateKey, const Bytes &digest, RandomSource &random)
{
    const Arithmetic &sm2 = Sm2();
    BN_CTX *scratch = sm2.scratch.get();
    const BigNumber d = NumberFrom(privateKey), e = NumberFrom(digest);
    const BigNumber r = NewNumber(), s = NewNumber(), sum = NewNumber(), inverse = NewNumber();
    for (;;) {
        // Each try and each signature needs a new k: two signatures with the same one reveal the
        // private key.
        const BigNumber k = sm2.Secret(random);
        const Bytes point = sm2.Coordinates(sm2.Multiply(k.get()).get());
        const BigNumber x = NumberFrom(point.data());
        BN_mod_add(r.get(), e.get(), x.get(), sm2.order, scratch);
        BN_add(sum.get(), r.get(), k.get());
        // If r + k were the order, s would be the negative of r, and Verify refuses an r + s of
        // zero. Both are below the order, so their sum can't reach twice the order and one
        // comparison is enough.
        if (BN_is_zero(r.get()) || BN_cmp(sum.get(), sm2.order) == 0)
            continue;
        // s = (k - r d) / (1 + d)
        BN_copy(sum.get(), d.get());
        // From here sum holds 1 + d. With order 11, d = 3, k = 5 and r = 2: the inverse of 4 is 3,
        // k - r d = -1 becomes 10, and s = 10 * 3 = 30 becomes 8.
        BN_add_word(sum.get(), 1);
        BN_mod_inverse(inverse.get(), sum.get(), sm2.order, scratch);
        BN_mod_mul(s.get(), r.get(), d.get(), sm2.order, scratch);
        BN_mod_sub(s.get(), k.get(), s.get(), sm2.order, scratch);
        BN_mod_mul(s.get(), s.get(), inverse.get(), sm2.order, scratch);
        if (!BN_is_zero(s.get()))
            return Join({ToBytes(r.get()), ToBytes(s.get())});
    }
}

bool Verify(const Bytes &publicKey, const Bytes &digest, const Bytes &signature)
{
    const Arithmetic &sm2 = Sm2();
    BN_CTX *scratch = sm2.scratch.get();
    const CurvePoint key = sm2.PointFrom(publicKey);
    if (!key || signature.size() != 2 * kNumberLength)
        return false;
    const BigNumber r = NumberFrom(signature.data());
    const BigNumber s = NumberFrom(signature.data() + kNumberLength);
    const BigNumber e = NumberFrom(digest), t = NewNumber();
    BN_mod_add(t.get(), r.get(), s.get(), sm2.order, scratch);
    if (!sm2.InRange(r.get()) || !sm2.InRange(s.get()) || BN_is_zero(t.get()))
        return false;
    const CurvePoint point = sm2.NewPoint();
    // For a genuine signature s G + t P is k G again, since s + (r + s) d = k. With the numbers in
    // Sign, t = 2 + 8 = 10 and 8 + 10 * 3 = 38, which is 5 modulo 11. The same x then leads back
    // to r.
    EC_POINT_mul(sm2.curve.get(), point.get(), s.get(), key.get(), t.get(), scratch);
    const Bytes coordinates = sm2.Coordinates(point.get());
    if (coordinates.empty())
        return false;
    BN_mod_add(t.get(), e.get(), NumberFrom(coordinates.data()).get(), sm2.order, scratch);
    return BN_cmp(t.get(), r.get()) == 0;
}

Bytes Encrypt(const Bytes &publicKey, const Bytes &text, RandomSource &random)
{
    const Arithmetic &sm2 = Sm2();
    const CurvePoint key = sm2.PointFrom(publicKey);
    if (!key)
        return {};
    for (;;) {
        const BigNumber k = sm2.Secret(random);
        const Bytes shared = sm2.Coordinates(sm2.Multiply(k.get(), key.get()).get());
        Bytes cipher = DeriveKey(shared, text.size());
        if (OnlyZeros(cipher))
            continue;
        ExclusiveOr(cipher, text);
        const Bytes x = Part(shared, 0, kNumberLength),
                    y = Part(shared, kNumberLength, kNumberLength);
        // First the point k G of 64 bytes, then the digest of 32, then the masked text: 10 bytes
        // of text make 106. The digest covers the plain text between x and y, and Decrypt must
        // join them alike.
        return Join(
            {sm2.Coordinates(sm2.Multiply(k.get()).get()), Digest(Join({x, text, y})), cipher});
    }
}

std::optional<Bytes> Decrypt(const Bytes &privateKey, const Bytes &cipher)
{
    const Arithmetic &sm2 = Sm2();
    if (cipher.size() <= kCipherOverhead)
        return std::nullopt;
    const CurvePoint point = sm2.PointFrom(Part(cipher, 0, kPointLength));
    if (!point)
        return std::nullopt;
    const Bytes shared =
        sm2.Coordinates(sm2.Multiply(NumberFrom(privateKey).get(), point.get()).get());
    Bytes text = Part(cipher, kCipherOverhead, cipher.size() - kCipherOverhead);
    ExclusiveOr(text, DeriveKey(shared, text.size()));
    const Bytes x = Part(shared, 0, kNumberLength), y = Part(shared, kNumberLength, kNumberLength);
    // The text can be checked only once it is unmasked. A wrong private key or a changed cipher
    // gives another digest, and no text goes out.
    if (Digest(Join({x, text, y})) != Part(cipher, kPointLength, 32))
        return std::nullopt;
    return text;
}

Bytes IdentityDigest(const Bytes &identity, const Bytes &publicKey)
{
    const Arithmetic &sm2 = Sm2();
    const BigNumber a = NewNumber(), b = NewNumber();
    EC_GROUP_get_curve(sm2.curve.get(), nullptr, a.get(), b.get(), sm2.scratch.get());
    // The length goes in as bits, in two bytes: 16 bytes of identity give 00 80. An identity must
    // stay below 8192 bytes to fit.
    const size_t bits = identity.size() * 8;
    return Digest(Join({{static_cast<uint8_t>(bits >> 8), static_cast<uint8_t>(bits)},
                        identity,
                        ToBytes(a.get()),
                        ToBytes(b.get()),
                        sm2.Coordinates(EC_GROUP_get0_generator(sm2.curve.get())),
                        publicKey}));
}

Bytes AgreedKey(const Party &self, const Bytes &privateKey, const Bytes &temporaryPrivateKey,
                const Party &other, bool selfBegins, size_t length)
{
    const Arithmetic &sm2 = Sm2();
    const CurvePoint key = sm2.PointFrom(other.publicKey);
    const CurvePoint temporary = sm2.PointFrom(other.temporaryKey);
    if (!key || !temporary)
        return {};
    // t = d + x r; the shared point is t (P + x' R)
    const BigNumber t = NewNumber(), d = NumberFrom(privateKey);
    BN_mod_mul(t.get(), Shortened(self.temporaryKey).get(), NumberFrom(temporaryPrivateKey).get(),
               sm2.order, sm2.scratch.get());
    BN_mod_add(t.get(), t.get(), d.get(), sm2.order, sm2.scratch.get());
    // P + x' R is the other side's t times the base point. Multiplied by our t it gives both sides
    // the same point, provided that each temporary public key belongs to its private key.
    const CurvePoint weighted = sm2.Multiply(Shortened(other.temporaryKey).get(), temporary.get());
    const CurvePoint sum = sm2.Add(key.get(), weighted.get());
    const Bytes shared = sm2.Coordinates(sm2.Multiply(t.get(), sum.get()).get());
    if (shared.empty())
        return {};
    // Both sides must hash the digests in the same order, that of the beginner first. So one side
    // passes true for selfBegins and the other false.
    const Party &first = selfBegins ? self : other, &second = selfBegins ? other : self;
    return DeriveKey(Join({shared, first.identityDigest, second.identityDigest}), length);
}

} // namespace sm2

#include "didu/testkit/crypto/sm9.h"

#include "didu/testkit/crypto/big_number.h"
#include "didu/testkit/crypto/sm2.h"
#include "didu/testkit/crypto/sm9_field.h"

#include <algorithm>

namespace sm9
{

namespace
{

const char kP[] = "B640000002A3A6F1D603AB4FF58EC74521F2934B1A7AEEDBE56F9B27E351457D";
const char kOrder[] = "B640000002A3A6F1D603AB4FF58EC74449F2934B18EA8BEEE56EE19CD69ECF25";
constexpr uint64_t kLoop[] = {0x2, 0x400000000215D93E}; // 6t + 2, the high word first

// ---- Points ----

template <class Field>
struct Point
{
    Field x, y;
    bool isZero = false;

    Point operator+(const Point &other) const
    {
        if (isZero)
            return other;
        if (other.isZero)
            return *this;
        if (x == other.x && !(y == other.y))
            return {x, y, true};
        const Field slope = Slope(other);
        const Field sumX = slope * slope - x - other.x;
        return {sumX, slope * (x - sumX) - y};
    }

    // Of the line through both, or along the curve.
    Field Slope(const Point &other) const
    {
        if (x == other.x) {
            const Field square = x * x;
            return (square + square + square) * (y + y).Inverse();
        }
        return (other.y - y) * (other.x - x).Inverse();
    }

    Point operator*(const Bytes &factor) const
    {
        Point product = *this;
        product.isZero = true;
        for (const uint8_t byte : factor)
            for (int bit = 7; bit >= 0; --bit) {
                product = product + product;
                if (byte >> bit & 1)
                    product = product + *this;
            }
        return product;
    }
};
using First = Point<Fp>;
using Second = Point<Fp2>;

Fp FieldFromHex(const char *hex)
{
    return Fp::From(FromHex(hex).data());
}

const First &FirstGenerator()
{
    static const First generator = {
        FieldFromHex("93DE051D62BF718FF5ED0704487D01D6E1E4086909DC3280E8C4E4817C66DDDD"),
        FieldFromHex("21FE8DDA4F21E607631065125C395BBC1C1C00CBFA6024350C464CD70A3EA616")};
    return generator;
}

const Second &SecondGenerator()
{
    static const Second generator = {
        {FieldFromHex("85AEF3D078640C98597B6027B441A01FF1DD2C190F5E93C454806C11D8806141"),
         FieldFromHex("3722755292130B08D2AAB97FD34EC120EE265948D19C17ABF9B7213BAF82D65B")},
        {FieldFromHex("17509B092E845C1266BA0D262CBEE6ED0736A96FA347C8BD856DC76B84EBEB96"),
         FieldFromHex("A7CF28D519BE3DA65F3170153D278FF247EFBA98A71A08116215BBA5C999A7C7")}};
    return generator;
}

Bytes ToBytes(const First &point)
{
    Bytes bytes;
    point.x.Append(bytes);
    point.y.Append(bytes);
    return bytes;
}

Bytes ToBytes(const Second &point)
{
    Bytes bytes;
    for (const Fp &part : {point.x.a, point.x.b, point.y.a, point.y.b})
        part.Append(bytes);
    return bytes;
}

bool AreBelowP(const Bytes &numbers)
{
    for (size_t at = 0; at < numbers.size(); at += kNumberLength)
        if (!Fp::IsBelowP(&numbers[at]))
            return false;
    return true;
}

// A point that isn't on its curve is the zero of its group.
First FirstFrom(const Bytes &bytes)
{
    First point;
    point.isZero = true;
    if (bytes.size() != kFirstPoint || !AreBelowP(bytes))
        return point;
    point.x = Fp::From(&bytes[0]);
    point.y = Fp::From(&bytes[32]);
    point.isZero = !(point.y * point.y == point.x * point.x * point.x + Fp(5));
    return point;
}

Second SecondFrom(const Bytes &bytes)
{
    Second point;
    point.isZero = true;
    if (bytes.size() != kSecondPoint || !AreBelowP(bytes))
        return point;
    point.x = {Fp::From(&bytes[0]), Fp::From(&bytes[32])};
    point.y = {Fp::From(&bytes[64]), Fp::From(&bytes[96])};
    const Fp2 five = {Fp(5), Fp()}; // times u: the curve is twisted
    point.isZero = !(point.y * point.y == point.x * point.x * point.x + five);
    return point;
}

// ---- The pairing ----

// The line through a and b, at p. The second group's points stand for (x / w², y / w³).
Fp12 Line(const Second &a, const Second &b, const First &p)
{
    const Fp2 slope = a.Slope(b), along = slope * p.x, rest = slope * a.x - a.y;
    Fp12 line;
    line.c[0] = rest.b;
    line.c[6] = rest.a;
    line.c[2] = -along.b;
    line.c[8] = -along.a;
    line.c[3] = p.y;
    return line;
}

// To the p-th power, in the coordinates of the second group.
Second Frobenius(const Second &point)
{
    const Fp factor = FrobeniusFactor().Inverse(), square = factor * factor;
    return {point.x.Conjugate() * square, point.y.Conjugate() * (square * factor)};
}

// (p⁴ - p² + 1) / N
Bytes HardExponent()
{
    const NumberContext scratch(BN_CTX_new());
    const BigNumber p = NumberFromHex(kP), order = NumberFromHex(kOrder);
    const BigNumber square = BigNumber(BN_new()), fourth = BigNumber(BN_new());
    BN_sqr(square.get(), p.get(), scratch.get());
    BN_sqr(fourth.get(), square.get(), scratch.get());
    BN_sub(fourth.get(), fourth.get(), square.get());
    BN_add_word(fourth.get(), 1);
    BN_div(fourth.get(), nullptr, fourth.get(), order.get(), scratch.get());
    return ::ToBytes(fourth.get(), 96);
}

Fp12 Pair(const First &p, const Second &q)
{
    Fp12 value = Fp12::One();
    Second sum = q;
    for (int bit = 64; bit >= 0; --bit) {
        value = Line(sum, sum, p) * (value * value);
        sum = sum + sum;
        if (kLoop[bit < 64] >> (bit % 64) & 1) {
            value = Line(sum, q, p) * value;
            sum = sum + q;
        }
    }
    const Second first = Frobenius(q);
    Second second = Frobenius(first);
    second.y = Fp2() - second.y;
    value = Line(sum, first, p) * value;
    value = Line(sum + first, second, p) * value;

    static const Bytes hard = HardExponent();
    value = value.Conjugate() * value.Inverse();
    value = value.Frobenius(2) * value;
    return value.Power(hard);
}

// ---- Numbers modulo the order ----

struct Modulo
{
    NumberContext scratch{BN_CTX_new()};
    BigNumber order = NumberFromHex(kOrder);
};

const Modulo &Order()
{
    thread_local const Modulo modulo;
    return modulo;
}

// Between 1 and the order less one.
Bytes HashToNumber(uint8_t kind, const Bytes &data)
{
    const Modulo &n = Order();
    Bytes input = Join({{kind}, data, {0, 0, 0, 1}});
    Bytes digest = sm2::Digest(input);
    input.back() = 2;
    Append(digest, sm2::Digest(input));
    const BigNumber number = NumberFrom(digest.data(), 40);
    const BigNumber less(BN_dup(n.order.get()));
    BN_sub_word(less.get(), 1);
    BN_mod(number.get(), number.get(), less.get(), n.scratch.get());
    BN_add_word(number.get(), 1);
    return ::ToBytes(number.get());
}

Bytes HashOfIdentity(const Bytes &identity, Use use)
{
    return HashToNumber(1, Join({identity, {static_cast<uint8_t>(use)}}));
}

// What keys for this identity are made for, when the master keys are of the first group.
First PublicPoint(const Bytes &masterPublicKey, const Bytes &identity, Use use)
{
    return FirstGenerator() * HashOfIdentity(identity, use) + FirstFrom(masterPublicKey);
}

bool OnlyZeros(const Bytes &bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0; });
}

Bytes ExclusiveOr(Bytes bytes, const Bytes &with)
{
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= with[i];
    return bytes;
}

} // namespace

Bytes NewNumber(RandomSource &random)
{
    for (;;) {
        const Bytes number = random.Take(kNumberLength);
        if (!OnlyZeros(number) && BN_cmp(NumberFrom(number).get(), Order().order.get()) < 0)
            return number;
    }
}

Bytes SigningMasterPublicKey(const Bytes &master)
{
    return ToBytes(SecondGenerator() * master);
}

Bytes EncryptionMasterPublicKey(const Bytes &master)
{
    return ToBytes(FirstGenerator() * master);
}

Bytes UserKey(const Bytes &master, const Bytes &identity, Use use)
{
    // master / (hash + master)
    const Modulo &n = Order();
    const BigNumber key = NumberFrom(master), sum = NumberFrom(HashOfIdentity(identity, use));
    BN_mod_add(sum.get(), sum.get(), key.get(), n.order.get(), n.scratch.get());
    BN_mod_inverse(sum.get(), sum.get(), n.order.get(), n.scratch.get());
    BN_mod_mul(key.get(), key.get(), sum.get(), n.order.get(), n.scratch.get());
    const Bytes factor = ::ToBytes(key.get());
    return use == Use::Sign ? ToBytes(FirstGenerator() * factor)
                            : ToBytes(SecondGenerator() * factor);
}

bool IsFirstPoint(const Bytes &point)
{
    return !FirstFrom(point).isZero;
}

bool IsSecondPoint(const Bytes &point)
{
    return !SecondFrom(point).isZero;
}

Bytes Sign(const Bytes &userKey, const Bytes &masterPublicKey, const Bytes &message,
           RandomSource &random)
{
    const Modulo &n = Order();
    const Fp12 base = Pair(FirstGenerator(), SecondFrom(masterPublicKey));
    for (;;) {
        const Bytes r = NewNumber(random);
        const Bytes h = HashToNumber(2, Join({message, base.Power(r).ToBytes()}));
        const BigNumber l = NumberFrom(r);
        BN_mod_sub(l.get(), l.get(), NumberFrom(h).get(), n.order.get(), n.scratch.get());
        if (!BN_is_zero(l.get()))
            return Join({h, ToBytes(FirstFrom(userKey) * ::ToBytes(l.get()))});
    }
}

bool Verify(const Bytes &masterPublicKey, const Bytes &identity, const Bytes &message,
            const Bytes &signature)
{
    const Second master = SecondFrom(masterPublicKey);
    if (signature.size() != kSignature || master.isZero)
        return false;
    const Bytes h = Part(signature, 0, kNumberLength);
    const First s = FirstFrom(Part(signature, kNumberLength, kFirstPoint));
    if (s.isZero)
        return false;
    const Second user = SecondGenerator() * HashOfIdentity(identity, Use::Sign) + master;
    const Fp12 w = Pair(s, user) * Pair(FirstGenerator(), master).Power(h);
    return HashToNumber(2, Join({message, w.ToBytes()})) == h;
}

Package Encapsulate(const Bytes &masterPublicKey, const Bytes &identity, size_t keyLength,
                    RandomSource &random)
{
    const First user = PublicPoint(masterPublicKey, identity, Use::Encrypt);
    const Fp12 base = Pair(FirstFrom(masterPublicKey), SecondGenerator());
    for (;;) {
        const Bytes r = NewNumber(random);
        const Bytes point = ToBytes(user * r);
        const Bytes key =
            sm2::DeriveKey(Join({point, base.Power(r).ToBytes(), identity}), keyLength);
        if (!OnlyZeros(key))
            return {point, key};
    }
}

Bytes Decapsulate(const Bytes &userKey, const Bytes &identity, const Bytes &point, size_t keyLength)
{
    const First c = FirstFrom(point);
    if (c.isZero)
        return {};
    const Fp12 w = Pair(c, SecondFrom(userKey));
    return sm2::DeriveKey(Join({point, w.ToBytes(), identity}), keyLength);
}

Bytes Encrypt(const Bytes &masterPublicKey, const Bytes &identity, const Bytes &text,
              RandomSource &random)
{
    const Package package = Encapsulate(masterPublicKey, identity, text.size() + 32, random);
    const Bytes cipher = ExclusiveOr(text, package.key);
    const Bytes digest = sm2::Digest(Join({cipher, Part(package.key, text.size(), 32)}));
    return Join({package.point, digest, cipher});
}

std::optional<Bytes> Decrypt(const Bytes &userKey, const Bytes &identity, const Bytes &cipher)
{
    if (cipher.size() <= kCipherOverhead)
        return std::nullopt;
    const size_t length = cipher.size() - kCipherOverhead;
    const Bytes key = Decapsulate(userKey, identity, Part(cipher, 0, kFirstPoint), length + 32);
    const Bytes text = Part(cipher, kCipherOverhead, length);
    if (key.empty() ||
        sm2::Digest(Join({text, Part(key, length, 32)})) != Part(cipher, kFirstPoint, 32))
        return std::nullopt;
    return ExclusiveOr(text, key);
}

Bytes TemporaryKey(const Bytes &masterPublicKey, const Bytes &otherIdentity, const Bytes &secret)
{
    return ToBytes(PublicPoint(masterPublicKey, otherIdentity, Use::Agree) * secret);
}

Bytes AgreedKey(const Agreement &agreement, bool begins, const Bytes &masterPublicKey,
                const Bytes &userKey, const Bytes &secret, size_t length)
{
    const First other =
        FirstFrom(begins ? agreement.answererTemporaryKey : agreement.beginnerTemporaryKey);
    if (other.isZero)
        return {};
    const Fp12 own = Pair(FirstFrom(masterPublicKey), SecondGenerator()).Power(secret);
    const Fp12 others = Pair(other, SecondFrom(userKey)), both = others.Power(secret);
    return sm2::DeriveKey(Join({agreement.beginnerIdentity, agreement.answererIdentity,
                                agreement.beginnerTemporaryKey, agreement.answererTemporaryKey,
                                (begins ? own : others).ToBytes(),
                                (begins ? others : own).ToBytes(), both.ToBytes()}),
                          length);
}

} // namespace sm9

#include "didu/testkit/crypto/sm9_field.h"

namespace sm9
{

namespace
{

using Words = std::array<uint64_t, 4>;
using Wide = unsigned __int128;

constexpr Words kP = {0xE56F9B27E351457D, 0x21F2934B1A7AEEDB, 0xD603AB4FF58EC745,
                      0xB640000002A3A6F1};
constexpr uint64_t kMinusInverse = 0x892BC42C2F2EE42B; // of p, modulo 2 to the 64
constexpr Words kSquare = {0x27DEA312B417E2D2, 0x88F8105FAE1A5D3F, 0xE479B522D6706E7B,
                           0x2EA795A656F62FBD}; // 2 to the 512, modulo p

// p - 2, and (p - 1) / 12
const Bytes kInverseExponent = {0xB6, 0x40, 0x00, 0x00, 0x02, 0xA3, 0xA6, 0xF1, 0xD6, 0x03, 0xAB,
                                0x4F, 0xF5, 0x8E, 0xC7, 0x45, 0x21, 0xF2, 0x93, 0x4B, 0x1A, 0x7A,
                                0xEE, 0xDB, 0xE5, 0x6F, 0x9B, 0x27, 0xE3, 0x51, 0x45, 0x7B};

Words WordsFrom(const uint8_t *bytes)
{
    Words words = {};
    for (size_t i = 0; i < 32; ++i)
        words[3 - i / 8] = words[3 - i / 8] << 8 | bytes[i];
    return words;
}

bool IsBelow(const Words &a, const Words &b)
{
    for (size_t i = 4; i-- > 0;)
        if (a[i] != b[i])
            return a[i] < b[i];
    return false;
}

// Answers the carry.
uint64_t Add(Words &to, const Words &other)
{
    Wide sum = 0;
    for (size_t i = 0; i < 4; ++i) {
        sum += Wide(to[i]) + other[i];
        to[i] = static_cast<uint64_t>(sum);
        sum >>= 64;
    }
    return static_cast<uint64_t>(sum);
}

// Answers the borrow.
uint64_t Subtract(Words &from, const Words &other)
{
    uint64_t borrow = 0;
    for (size_t i = 0; i < 4; ++i) {
        const Wide difference = Wide(from[i]) - other[i] - borrow;
        from[i] = static_cast<uint64_t>(difference);
        borrow = static_cast<uint64_t>(difference >> 64) & 1;
    }
    return borrow;
}

Bytes TwelfthOfPMinusOne()
{
    Bytes quotient(32);
    unsigned rest = 0;
    for (size_t i = 0; i < 32; ++i) {
        const unsigned part = rest << 8 | (i == 31 ? 0x7C : kInverseExponent[i]);
        quotient[i] = static_cast<uint8_t>(part / 12);
        rest = part % 12;
    }
    return quotient;
}

// Squares and multiplies.
template <class Value>
Value RaisedTo(const Value &base, const Bytes &exponent, Value result)
{
    for (const uint8_t byte : exponent)
        for (int bit = 7; bit >= 0; --bit) {
            result = result * result;
            if (byte >> bit & 1)
                result = result * base;
        }
    return result;
}

} // namespace

Fp::Fp(uint64_t small)
{
    *this = Multiply({small, 0, 0, 0}, kSquare);
}

bool Fp::IsBelowP(const uint8_t *bytes)
{
    return IsBelow(WordsFrom(bytes), kP);
}

Fp Fp::From(const uint8_t *bytes)
{
    return Multiply(WordsFrom(bytes), kSquare);
}

void Fp::Append(Bytes &to) const
{
    const Fp plain = Multiply(m_words, {1, 0, 0, 0});
    for (size_t i = 0; i < 32; ++i)
        to.push_back(static_cast<uint8_t>(plain.m_words[3 - i / 8] >> (56 - i % 8 * 8)));
}

Fp Fp::operator+(const Fp &other) const
{
    Fp sum = *this;
    if (Add(sum.m_words, other.m_words) || !IsBelow(sum.m_words, kP))
        Subtract(sum.m_words, kP);
    return sum;
}

Fp Fp::operator-(const Fp &other) const
{
    Fp difference = *this;
    if (Subtract(difference.m_words, other.m_words))
        Add(difference.m_words, kP);
    return difference;
}

Fp Fp::operator*(const Fp &other) const
{
    return Multiply(m_words, other.m_words);
}

// Montgomery's multiplication, word by word.
Fp Fp::Multiply(const Words &a, const Words &b)
{
    uint64_t t[6] = {};
    for (size_t i = 0; i < 4; ++i) {
        Wide carry = 0;
        for (size_t j = 0; j < 4; ++j) {
            carry += Wide(a[i]) * b[j] + t[j];
            t[j] = static_cast<uint64_t>(carry);
            carry >>= 64;
        }
        carry += t[4];
        t[4] = static_cast<uint64_t>(carry);
        t[5] = static_cast<uint64_t>(carry >> 64);

        const uint64_t factor = t[0] * kMinusInverse;
        carry = (Wide(factor) * kP[0] + t[0]) >> 64;
        for (size_t j = 1; j < 4; ++j) {
            carry += Wide(factor) * kP[j] + t[j];
            t[j - 1] = static_cast<uint64_t>(carry);
            carry >>= 64;
        }
        carry += t[4];
        t[3] = static_cast<uint64_t>(carry);
        t[4] = t[5] + static_cast<uint64_t>(carry >> 64);
    }
    Fp product;
    product.m_words = {t[0], t[1], t[2], t[3]};
    if (t[4] || !IsBelow(product.m_words, kP))
        Subtract(product.m_words, kP);
    return product;
}

Fp Fp::Power(const Bytes &exponent) const
{
    return RaisedTo(*this, exponent, Fp(1));
}

Fp Fp::Inverse() const
{
    return Power(kInverseExponent);
}

Fp2 Fp2::operator*(const Fp2 &other) const
{
    const Fp high = a * other.a;
    return {a * other.b + b * other.a, b * other.b - high - high};
}

Fp2 Fp2::Inverse() const
{
    const Fp square = a * a;
    return Conjugate() * (b * b + square + square).Inverse();
}

Fp12 Fp12::One()
{
    Fp12 one;
    one.c[0] = Fp(1);
    return one;
}

Fp12 Fp12::operator*(const Fp12 &other) const
{
    Fp12 low, high;
    for (size_t i = 0; i < 12; ++i) {
        if (c[i].IsZero())
            continue;
        for (size_t j = 0; j < 12; ++j) {
            Fp &sum = (i + j < 12 ? low : high).c[(i + j) % 12];
            sum = sum + c[i] * other.c[j];
        }
    }
    for (size_t i = 0; i < 12; ++i)
        low.c[i] = low.c[i] - high.c[i] - high.c[i];
    return low;
}

const Fp &FrobeniusFactor()
{
    static const Fp factor = (-Fp(2)).Power(TwelfthOfPMinusOne());
    return factor;
}

Fp12 Fp12::Frobenius(int times) const
{
    static const std::array<Fp, 12> powers = [] {
        std::array<Fp, 12> all;
        all[0] = Fp(1);
        for (size_t i = 1; i < 12; ++i)
            all[i] = all[i - 1] * FrobeniusFactor();
        return all;
    }();
    Fp12 result;
    for (size_t i = 0; i < 12; ++i)
        result.c[i] = c[i] * powers[i * static_cast<size_t>(times) % 12];
    return result;
}

Fp12 Fp12::Conjugate() const
{
    return Frobenius(6);
}

// The product of all twelve conjugates is a number modulo p.
Fp12 Fp12::Inverse() const
{
    Fp12 others = Frobenius(1);
    for (int i = 2; i < 12; ++i)
        others = others * Frobenius(i);
    const Fp inverse = (*this * others).c[0].Inverse();
    for (Fp &coefficient : others.c)
        coefficient = coefficient * inverse;
    return others;
}

Fp12 Fp12::Power(const Bytes &exponent) const
{
    return RaisedTo(*this, exponent, One());
}

// The coefficients of w to the k + 3j + 6i: k, j and i each from high to low.
Bytes Fp12::ToBytes() const
{
    Bytes bytes;
    for (const size_t k : {2, 1, 0})
        for (const size_t j : {1, 0})
            for (const size_t i : {1, 0})
                c[k + 3 * j + 6 * i].Append(bytes);
    return bytes;
}

} // namespace sm9

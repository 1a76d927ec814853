#pragma once

#include "didu/testkit/firmware.h"

#include <array>

// The fields that SM9's curve and its pairing live in.
namespace sm9
{

// A number modulo p, kept as Montgomery has it.
class Fp
{
public:
    Fp() = default;
    explicit Fp(uint64_t small);
    static Fp From(const uint8_t *bytes); // 32, big-endian, below p
    static bool IsBelowP(const uint8_t *bytes);
    void Append(Bytes &to) const;

    Fp operator+(const Fp &other) const;
    Fp operator-(const Fp &other) const;
    Fp operator*(const Fp &other) const;
    Fp operator-() const { return Fp() - *this; }
    bool operator==(const Fp &other) const { return m_words == other.m_words; }
    bool IsZero() const { return *this == Fp(); }
    Fp Inverse() const;
    Fp Power(const Bytes &exponent) const; // big-endian

private:
    using Words = std::array<uint64_t, 4>; // the lowest first
    static Fp Multiply(const Words &a, const Words &b);
    Words m_words = {};
};

// a u + b, where u² = -2.
struct Fp2
{
    Fp a, b;

    Fp2 operator+(const Fp2 &other) const { return {a + other.a, b + other.b}; }
    Fp2 operator-(const Fp2 &other) const { return {a - other.a, b - other.b}; }
    Fp2 operator*(const Fp2 &other) const;
    Fp2 operator*(const Fp &factor) const { return {a * factor, b * factor}; }
    bool operator==(const Fp2 &other) const { return a == other.a && b == other.b; }
    bool IsZero() const { return a.IsZero() && b.IsZero(); }
    Fp2 Inverse() const;
    Fp2 Conjugate() const { return {-a, b}; }
};

// A polynomial in w, where w¹² = -2; u is w⁶.
struct Fp12
{
    std::array<Fp, 12> c; // c[i] goes with w to the i

    static Fp12 One();
    Fp12 operator*(const Fp12 &other) const;
    bool operator==(const Fp12 &other) const { return c == other.c; }
    // To the p-th power, so many times.
    Fp12 Frobenius(int times) const;
    Fp12 Conjugate() const; // to the p⁶-th power
    Fp12 Inverse() const;
    Fp12 Power(const Bytes &exponent) const;
    // As digests and derived keys take it in.
    Bytes ToBytes() const;
};

// What w to the power of p - 1 is: a number modulo p.
const Fp &FrobeniusFactor();

} // namespace sm9

#include "didu/legacy/ciphers/aes128.h"

#include "didu/shared/secret_memory.h"

#include <array>
#include <cstring>

namespace
{

constexpr uint8_t Double(uint8_t value)
{
    return static_cast<uint8_t>(value << 1 ^ (value & 0x80 ? 0x1B : 0));
}

// The substitution follows from the field: walk all powers of 3 and, beside them, their inverses.
constexpr std::array<uint8_t, 256> MakeSubstitution()
{
    std::array<uint8_t, 256> table{};
    uint8_t power = 1, inverse = 1;
    do {
        power = static_cast<uint8_t>(power ^ Double(power));
        for (int shift = 1; shift <= 4; shift *= 2)
            inverse = static_cast<uint8_t>(inverse ^ inverse << shift);
        if (inverse & 0x80)
            inverse ^= 0x09;
        uint8_t mixed = inverse;
        for (int turn = 1; turn <= 4; ++turn)
            mixed = static_cast<uint8_t>(mixed ^ inverse << turn ^ inverse >> (8 - turn));
        table[power] = mixed ^ 0x63;
    } while (power != 1);
    table[0] = 0x63;
    return table;
}
constexpr std::array<uint8_t, 256> kSubstitution = MakeSubstitution();

void AddKey(uint8_t state[16], const uint8_t key[16])
{
    for (int i = 0; i < 16; ++i)
        state[i] ^= key[i];
}

void SubstituteAndShiftRows(uint8_t state[16])
{
    uint8_t before[16];
    memcpy(before, state, 16);
    for (int i = 0; i < 16; ++i)
        state[i] = kSubstitution[before[(i + 4 * (i % 4)) % 16]];
}

void MixColumns(uint8_t state[16])
{
    for (uint8_t *column = state; column < state + 16; column += 4) {
        const uint8_t first = column[0];
        const auto all = static_cast<uint8_t>(column[0] ^ column[1] ^ column[2] ^ column[3]);
        for (int i = 0; i < 4; ++i) {
            const uint8_t next = i == 3 ? first : column[i + 1];
            column[i] = static_cast<uint8_t>(column[i] ^ all ^
                                             Double(static_cast<uint8_t>(column[i] ^ next)));
        }
    }
}

} // namespace

Aes128::Aes128(const uint8_t key[16])
{
    memcpy(m_roundKeys[0], key, 16);
    uint8_t constant = 1;
    for (int round = 1; round <= 10; ++round, constant = Double(constant)) {
        const uint8_t *before = m_roundKeys[round - 1];
        uint8_t *now = m_roundKeys[round];
        for (int i = 0; i < 4; ++i)
            now[i] = before[i] ^ kSubstitution[before[12 + (i + 1) % 4]];
        now[0] ^= constant;
        for (int i = 4; i < 16; ++i)
            now[i] = before[i] ^ now[i - 4];
    }
}

Aes128::~Aes128()
{
    WipeMemory(m_roundKeys, sizeof m_roundKeys);
}

void Aes128::Encrypt(const uint8_t input[16], uint8_t output[16]) const
{
    uint8_t state[16];
    const WipeAtEnd wipe(state, sizeof state);
    memcpy(state, input, 16);
    AddKey(state, m_roundKeys[0]);
    for (int round = 1; round <= 10; ++round) {
        SubstituteAndShiftRows(state);
        if (round < 10)
            MixColumns(state);
        AddKey(state, m_roundKeys[round]);
    }
    memcpy(output, state, 16);
}

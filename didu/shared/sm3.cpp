#include "didu/shared/sm3.h"

#include "didu/shared/byte_order.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace
{

constexpr uint32_t kInitialState[8] = {0x7380166F, 0x4914B2B9, 0x172442D7, 0xDA8A0600,
                                       0xA96F30BC, 0x163138AA, 0xE38DEE4D, 0xB0FB0E4E};

constexpr uint32_t Rotate(uint32_t value, int bits)
{
    bits %= 32;
    return bits == 0 ? value : value << bits | value >> (32 - bits);
}

constexpr uint32_t Mix(uint32_t value, int first, int second)
{
    return value ^ Rotate(value, first) ^ Rotate(value, second);
}

void Compress(uint32_t state[8], const unsigned char *block)
{
    uint32_t words[68];
    for (int i = 0; i < 16; ++i)
        words[i] = read_be32(block + 4 * i);
    for (int i = 16; i < 68; ++i)
        words[i] = Mix(words[i - 16] ^ words[i - 9] ^ Rotate(words[i - 3], 15), 15, 23) ^
                   Rotate(words[i - 13], 7) ^ words[i - 6];

    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    uint32_t e = state[4], f = state[5], g = state[6], h = state[7];
    for (int i = 0; i < 64; ++i) {
        const bool isEarly = i < 16;
        const uint32_t constant = Rotate(isEarly ? 0x79CC4519 : 0x7A879D8A, i);
        const uint32_t first = Rotate(Rotate(a, 12) + e + constant, 7);
        const uint32_t second = first ^ Rotate(a, 12);
        const uint32_t choice = isEarly ? a ^ b ^ c : (a & b) | (a & c) | (b & c);
        const uint32_t other = isEarly ? e ^ f ^ g : (e & f) | (~e & g);
        const uint32_t next = choice + d + second + (words[i] ^ words[i + 4]);
        const uint32_t last = other + h + first + words[i];
        d = c;
        c = Rotate(b, 9);
        b = a;
        a = next;
        h = g;
        g = Rotate(f, 19);
        f = e;
        e = Mix(last, 9, 17);
    }
    const uint32_t result[8] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i)
        state[i] ^= result[i];
}

} // namespace

void tcm_sch_starts(sch_context *context)
{
    if (!context)
        return;
    memset(context, 0, sizeof *context);
    std::copy(std::begin(kInitialState), std::end(kInitialState), context->state);
}

void tcm_sch_update(sch_context *context, const unsigned char *input, unsigned int length)
{
    if (!context || !input)
        return;
    size_t used = context->total[0] % sizeof context->buffer;
    context->total[0] += length;
    context->total[1] += context->total[0] < length;
    while (length > 0) {
        const size_t piece = std::min<size_t>(length, sizeof context->buffer - used);
        if (piece == sizeof context->buffer) {
            Compress(context->state, input);
        } else {
            memcpy(context->buffer + used, input, piece);
            used = (used + piece) % sizeof context->buffer;
            if (used == 0)
                Compress(context->state, context->buffer);
        }
        input += piece;
        length -= static_cast<unsigned int>(piece);
    }
}

void tcm_sch_finish(sch_context *context, unsigned char *digest)
{
    if (!context || !digest)
        return;
    unsigned char padding[72] = {0x80};
    const size_t used = context->total[0] % 64, zeros = (used < 56 ? 56 : 120) - used;
    write_be32(padding + zeros, context->total[1] << 3 | context->total[0] >> 29);
    write_be32(padding + zeros + 4, context->total[0] << 3);
    tcm_sch_update(context, padding, static_cast<unsigned int>(zeros + 8));
    for (int i = 0; i < 8; ++i)
        write_be32(digest + 4 * i, context->state[i]);
}

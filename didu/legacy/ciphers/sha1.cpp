#include "didu/legacy/ciphers/ciphers.h"
#include "didu/shared/byte_order.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t Rotate(uint32_t value, int bits)
{
    return value << bits | value >> (32 - bits);
}

uint32_t Choose(int step, uint32_t b, uint32_t c, uint32_t d)
{
    if (step < 20)
        return ((b & c) | (~b & d)) + 0x5A827999;
    if (step < 40)
        return (b ^ c ^ d) + 0x6ED9EBA1;
    if (step < 60)
        return ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC;
    return (b ^ c ^ d) + 0xCA62C1D6;
}

void Compress(SHA1Context &context)
{
    uint32_t words[80];
    for (int i = 0; i < 16; ++i)
        words[i] = read_be32(context.Message_Block + 4 * i);
    for (int i = 16; i < 80; ++i)
        words[i] = Rotate(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);

    uint32_t state[5];
    std::copy_n(context.Message_Digest, 5, state);
    auto &[a, b, c, d, e] = state;
    for (int i = 0; i < 80; ++i) {
        const uint32_t next = Rotate(a, 5) + Choose(i, b, c, d) + e + words[i];
        e = d;
        d = c;
        c = Rotate(b, 30);
        b = a;
        a = next;
    }
    for (int i = 0; i < 5; ++i)
        context.Message_Digest[i] += state[i];
    context.Message_Block_Index = 0;
}

void Pad(SHA1Context &context)
{
    uint8_t *block = context.Message_Block;
    block[context.Message_Block_Index++] = 0x80;
    if (context.Message_Block_Index > 56) {
        std::fill(block + context.Message_Block_Index, block + 64, uint8_t{0});
        Compress(context);
    }
    std::fill(block + context.Message_Block_Index, block + 56, uint8_t{0});
    write_be32(block + 56, context.Length_High);
    write_be32(block + 60, context.Length_Low);
    Compress(context);
}

} // namespace

void SHA1Reset(SHA1Context *context)
{
    if (context)
        *context = {
            {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}, 0, 0, {}, 0, 0, 0};
}

void SHA1Input(SHA1Context *context, const unsigned char *message_array, unsigned int length)
{
    if (!context || !message_array || length == 0)
        return;
    if (context->Computed || context->Corrupted) {
        context->Corrupted = 1;
        return;
    }
    while (length > 0) {
        const auto used = static_cast<unsigned int>(context->Message_Block_Index);
        const unsigned int piece = std::min<unsigned int>(length, 64 - used);
        context->Length_Low += 8 * piece;
        if (context->Length_Low < 8 * piece && ++context->Length_High == 0) {
            context->Corrupted = 1;
            return;
        }
        memcpy(context->Message_Block + used, message_array, piece);
        context->Message_Block_Index += static_cast<int>(piece);
        if (context->Message_Block_Index == 64)
            Compress(*context);
        message_array += piece;
        length -= piece;
    }
}

int SHA1Result(SHA1Context *context)
{
    if (!context || context->Corrupted)
        return 0;
    if (!context->Computed) {
        Pad(*context);
        context->Computed = 1;
    }
    return 1;
}

void SHA1(const unsigned char *pbIn, int nLen, unsigned char *pbHash)
{
    SHA1Context context;
    const WipeAtEnd wipe(&context, sizeof context);
    SHA1Reset(&context);
    SHA1Input(&context, pbIn, static_cast<unsigned int>(std::max(nLen, 0)));
    SHA1Result(&context);
    for (int i = 0; i < 5; ++i)
        write_be32(pbHash + 4 * i, context.Message_Digest[i]);
}

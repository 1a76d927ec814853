#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/crypto/rsa.h"

#include <algorithm>

namespace
{

// MGF1: a mask of any length, laid over the bytes.
void Mask(Bytes &bytes, size_t from, size_t length, const Bytes &seed, const char *digest)
{
    Bytes mask;
    for (uint8_t counter = 0; mask.size() < length; ++counter)
        Append(mask, ciphers::Digest(digest, Join({seed, {0, 0, 0, counter}})));
    for (size_t i = 0; i < length; ++i)
        bytes[from + i] ^= mask[i];
}

// Zero, a seed, and behind it the digest of the label, zeros, a one and the data.
void MaskOaep(Bytes &block, const char *digest, size_t size, bool opens)
{
    const size_t data = 1 + size;
    const auto maskData = [&] {
        Mask(block, data, block.size() - data, Part(block, 1, size), digest);
    };
    if (!opens)
        maskData();
    Mask(block, 1, size, Part(block, data, block.size() - data), digest);
    if (opens)
        maskData();
}

} // namespace

namespace rsa
{

Bytes PadOaep(const Bytes &data, size_t length, const char *digest, const Bytes &label,
              RandomSource &random)
{
    const Bytes labelDigest = ciphers::Digest(digest, label);
    const size_t size = labelDigest.size();
    if (data.size() + 2 * size + 2 > length)
        return {};
    Bytes block = Join({{0}, random.Take(size), labelDigest});
    block.resize(length - data.size() - 1);
    block.push_back(1);
    Append(block, data);
    MaskOaep(block, digest, size, false);
    return block;
}

Bytes UnpadOaep(const Bytes &block, const char *digest, const Bytes &label)
{
    const Bytes labelDigest = ciphers::Digest(digest, label);
    const size_t size = labelDigest.size();
    if (block.size() < 2 * size + 2)
        return {};
    Bytes open = block;
    MaskOaep(open, digest, size, true);
    const auto end = std::find_if(open.begin() + static_cast<std::ptrdiff_t>(1 + 2 * size),
                                  open.end(), [](uint8_t byte) { return byte != 0; });
    if (open[0] != 0 || Part(open, 1 + size, size) != labelDigest || end == open.end() || *end != 1)
        return {};
    return {end + 1, open.end()};
}

// Zeros, a one and the salt under a mask, a digest of everything, and a mark. The modulus of a key
// here has its highest bit set, and the padded number is one bit shorter.
Bytes PadPss(const Bytes &messageDigest, const Bytes &modulus, const char *digest, int saltLength,
             RandomSource &random)
{
    const size_t size = messageDigest.size(), most = modulus.size() - size - 2;
    const size_t length = saltLength == kSaltAsDigest  ? size
                          : saltLength == kLongestSalt ? most
                                                       : static_cast<size_t>(saltLength);
    if (length > most)
        return {};
    const Bytes salt = random.Take(length);
    const Bytes proof = ciphers::Digest(digest, Join({Bytes(8), messageDigest, salt}));
    Bytes block(modulus.size() - size - 1 - length - 1);
    block.push_back(1);
    Append(block, salt);
    Mask(block, 0, block.size(), proof, digest);
    block[0] &= 0x7F;
    return Join({block, proof, {0xBC}});
}

} // namespace rsa

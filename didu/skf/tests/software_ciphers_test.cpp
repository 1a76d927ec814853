#include "didu/skf/software_ciphers.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

// Our own ciphers against those of the system's library.

namespace
{

using Bytes = std::vector<uint8_t>;

Bytes RandomBytes(size_t length)
{
    static std::mt19937 random;
    Bytes bytes(length);
    for (uint8_t &byte : bytes)
        byte = static_cast<uint8_t>(random());
    return bytes;
}

// In pieces of 1 to 100 bytes.
Bytes Process(Sm4Cipher &cipher, const Bytes &iv, const Bytes &data)
{
    Bytes result(data.size());
    EXPECT_TRUE(cipher.Begin(iv.data()));
    size_t done = 0;
    for (size_t at = 0, piece = 1; at < data.size(); at += piece, piece = piece % 100 + 1) {
        piece = std::min(piece, data.size() - at);
        EXPECT_TRUE(cipher.Update(data.data() + at, piece, result.data() + done));
        done = (at + piece) / kSm4Block * kSm4Block;
    }
    return result;
}

Bytes DigestOf(HostDigest &digest, const Bytes &data)
{
    Bytes result(kDigestLength);
    EXPECT_TRUE(digest.Add(data.data(), data.size() / 3));
    EXPECT_TRUE(digest.Add(data.data() + data.size() / 3, data.size() - data.size() / 3));
    EXPECT_TRUE(digest.Finish(result.data()));
    return result;
}

} // namespace

TEST(SoftwareCiphers, EncryptAndDecryptLikeTheLibrary)
{
    const Bytes key = RandomBytes(16), iv = RandomBytes(16), data = RandomBytes(16 * 500);
    for (const Sm4Cipher::Mode mode : {Sm4Cipher::Mode::Ecb, Sm4Cipher::Mode::Cbc})
        for (const bool encrypts : {true, false})
            EXPECT_EQ(Process(*MakeSoftwareSm4(mode, encrypts, key.data()), iv, data),
                      Process(*Sm4Cipher::Make(mode, encrypts, key.data()), iv, data))
                << static_cast<int>(mode) << encrypts;
}

TEST(SoftwareCiphers, DigestEveryLengthLikeTheLibrary)
{
    for (size_t length = 0; length < 200; ++length) {
        const Bytes data = RandomBytes(length);
        EXPECT_EQ(DigestOf(*MakeSoftwareSm3(), data),
                  DigestOf(*HostDigest::Make(HostDigest::Algorithm::Sm3), data))
            << length;
    }
}

#include "common/encryption_manager.h"
#include "common/tests/second_opinion.h"

#include <gtest/gtest.h>

using Cipher = CEncryptionManager;

namespace
{

const char *const kBrandKey = "YXbrovalTessimQand";
const char *const kProfileKey = "qovanterm82x5pl";

using BufferForm = bool (*)(const void *, uint32_t, const char *, void *);

// Works in place, as callers may.
std::string Apply(BufferForm cipher, std::string text, const std::string &key)
{
    const bool done =
        cipher(text.data(), static_cast<uint32_t>(text.size()), key.c_str(), text.data());
    return done ? text : "refused";
}

std::string Encode(const std::string &bytes)
{
    uint32_t size = 0;
    EXPECT_TRUE(
        Cipher::EncodeBase64(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr, size));
    std::string text(size, 0);
    EXPECT_TRUE(
        Cipher::EncodeBase64(bytes.data(), static_cast<uint32_t>(bytes.size()), text.data(), size));
    return text;
}

std::string Decode(const std::string &text, uint32_t capacity)
{
    std::string bytes(capacity, '?');
    return Cipher::DecodeBase64(text.data(), static_cast<uint32_t>(text.size()), bytes.data(),
                                capacity)
               ? bytes.substr(0, capacity)
               : "refused";
}

} // namespace

// Files that are in use depend on these bytes.
TEST(VigenereTest, KeepsTheFormatOfStoredFiles)
{
    const struct
    {
        const char *key, *plain, *hex;
    } cases[] = {
        {kBrandKey, "{}", "f836"},
        {kBrandKey, "abcd", "e703eb17"},
        {kBrandKey, R"({"brand_info":{"device_brand":40301}})",
         "d47ac4e4d0e4c5cbbdd3d9e28ba7cc83d2c9cfc1c5d7ced8d3cdc2c995ad9d9d84919fe1d6"},
        {kProfileKey, R"({"solutions":[],"products":[]})",
         "ec91e9d0dae9d9dbdca6a59a6fcbc99d91e6d3ddd8dad5e1ab54b290cde9"},
    };
    for (const auto &[key, plain, hex] : cases) {
        EXPECT_EQ(ToHex(Apply(Cipher::EncryptVigenere, plain, key)), hex);
        EXPECT_EQ(Apply(Cipher::DecryptVigenere, FromHex(hex), key), plain);
    }
}

TEST(VigenereTest, EveryLengthComesBack)
{
    std::mt19937 random(1);
    for (size_t keyLength : {1, 2, 18, 33})
        for (size_t length = 1; length <= 70; ++length) {
            const std::string key(keyLength, static_cast<char>('a' + length % 26));
            const std::string plain = RandomBytes(length, random);
            EXPECT_EQ(
                Apply(Cipher::DecryptVigenere, Apply(Cipher::EncryptVigenere, plain, key), key),
                plain);
        }
}

TEST(VigenereTest, RefusesWhatItHasNoKeyFor)
{
    EXPECT_EQ(Apply(Cipher::EncryptVigenere, "text", ""), "refused");
    EXPECT_EQ(Apply(Cipher::EncryptVigenere, "text", std::string(34, 'k')), "refused");
    EXPECT_EQ(Apply(Cipher::EncryptVigenere, "", kBrandKey), "");
    EXPECT_EQ(Apply(Cipher::DecryptVigenere, "", kBrandKey), "refused");
}

TEST(CaesarTest, ShiftsWithinAByte)
{
    char text[] = "az\xFF";
    EXPECT_FALSE(Cipher::EncryptCaesar(text, 3, 256, text));
    EXPECT_FALSE(Cipher::DecryptCaesar(text, 3, -256, text));
    EXPECT_TRUE(Cipher::EncryptCaesar(text, 3, 255, text)); // the same as -1
    EXPECT_STREQ(text, "`y\xFE");
    EXPECT_TRUE(Cipher::DecryptCaesar(text, 3, 255, text));
    EXPECT_STREQ(text, "az\xFF");
}

TEST(CipherFileTest, TellsWhatWentWrong)
{
    TemporaryFolder folder;
    ReplaceFile(folder / "plain", "text", 4);
    ReplaceFile(folder / "empty", "", 0);
    EXPECT_EQ(Cipher::EncryptVigenere(folder / "plain", "key", folder / "secret"), 0);
    EXPECT_EQ(Cipher::DecryptVigenere(folder / "secret", "key", folder / "again"), 0);
    EXPECT_EQ(ReadWhole(folder / "again"), "text");
    EXPECT_EQ(Cipher::EncryptVigenere(folder / "missing", "key", folder / "out"), -10999);
    EXPECT_EQ(Cipher::EncryptVigenere(folder / "empty", "key", folder / "out"), -10999);
    EXPECT_EQ(Cipher::EncryptCaesar(folder / "plain", 256, folder / "out"), -10998);
    EXPECT_EQ(Cipher::EncryptCaesar(folder / "plain", 1, folder.Path()), -10995);
    EXPECT_EQ(folder.Count(), 4u);
}

TEST(Base64Test, AgreesWithTheBase64Program)
{
    std::mt19937 random(2);
    for (size_t length : {1, 2, 3, 4, 58, 1000}) {
        const std::string bytes = RandomBytes(length, random);
        const std::string text = Encode(bytes);
        EXPECT_EQ(text, AskProgram("base64 -w0", bytes));
        EXPECT_EQ(Decode(text, 2000), bytes);
    }
}

TEST(Base64Test, KeepsWithinTheCapacity)
{
    char text[8];
    uint32_t size = 3;
    EXPECT_FALSE(Cipher::EncodeBase64("a", 1, text, size));
    EXPECT_EQ(size, 3u);
    EXPECT_EQ(Decode("YWJj", 2), "ab");
    EXPECT_EQ(Decode("YWJj", 0), "");
    EXPECT_EQ(Decode("YWJjYW", 9), "refused");
    EXPECT_EQ(Decode("Y*Jj", 9), Decode("YAJj", 9));
    size = 0;
    EXPECT_TRUE(Cipher::DecodeBase64("YWI=", 4, nullptr, size));
    EXPECT_EQ(size, 2u);
}

TEST(DesTest, EnciphersTheStandardsExample)
{
    const std::string key = FromHex("133457799BBCDFF1");
    std::string block = FromHex("0123456789ABCDEF");
    EXPECT_TRUE(Cipher::EncryptDES(block.data(), 8, key.data(), block.data()));
    EXPECT_EQ(ToHex(block), "85e813540f0ab405");
    EXPECT_TRUE(Cipher::DecryptDES(block.data(), 8, key.data(), block.data()));
    EXPECT_EQ(ToHex(block), "0123456789abcdef");
    EXPECT_FALSE(Cipher::EncryptDES(block.data(), 4, key.data(), block.data()));
}

TEST(DesTest, AgreesWithOpenssl)
{
    std::mt19937 random(3);
    for (int i = 0; i < 4; ++i) {
        const std::string key = RandomBytes(24, random), plain = RandomBytes(80, random);
        std::string single = plain, triple = plain;
        ASSERT_TRUE(Cipher::EncryptDES(plain.data(), 80, key.data(), single.data()));
        ASSERT_TRUE(Cipher::Encrypt3DES(plain.data(), 80, key.data(), triple.data()));
        const std::string key8 = ToHex(key.substr(0, 8));
        EXPECT_EQ(single,
                  AskProgram("openssl enc -nopad -des-ede3 -K " + key8 + key8 + key8, plain));
        EXPECT_EQ(triple, AskProgram("openssl enc -nopad -des-ede3-cbc -iv 1234567890abcdef -K " +
                                         ToHex(key),
                                     plain));
        ASSERT_TRUE(Cipher::Decrypt3DES(triple.data(), 80, key.data(), triple.data()));
        EXPECT_EQ(triple, plain);
    }
}

TEST(TeaTest, EnciphersBlocksAsHexadecimalText)
{
    const std::string zeros(8, 0), key = "00000000000000000000000000000000";
    char text[32];
    uint32_t size = 15;
    EXPECT_FALSE(Cipher::EncryptTEA(zeros.data(), 8, key.c_str(), text, size));
    size = sizeof text;
    ASSERT_TRUE(Cipher::EncryptTEA(zeros.data(), 8, key.c_str(), text, size));
    EXPECT_EQ(std::string(text, size), "0a3aea4140a9ba94");

    size = sizeof text;
    ASSERT_TRUE(Cipher::EncryptTEA("nine char", 9, "0123456789abcdefFEDC", text, size));
    ASSERT_EQ(size, 32u);
    char plain[16];
    size = sizeof plain;
    ASSERT_TRUE(Cipher::DecryptTEA(text, 32, "0123456789abcdefFEDC", plain, size));
    EXPECT_EQ(std::string(plain, size), std::string("nine char\0\0\0\0\0\0\0", 16));
}

#include "didu/testkit/crypto/rsa.h"
#include "didu/testkit/crypto/sm9.h"
#include "didu/testkit/simulated_keys.h"
#include "didu/testkit/tests/older_client.h"

#include <gtest/gtest.h>

namespace
{

// A key with one application, 9100, whose user is logged in.
class CardSystemTest : public testing::Test
{
protected:
    CardSystemTest()
    {
        const std::string administrator = "02800030306601"
                                          "06" +
                                          PinHex("111111") + "9100";
        const std::string user = "01800001016602"
                                 "06" +
                                 PinHex("222222") + "9100";
        EXPECT_EQ(client.Ask(Command("80200000", "9100"
                                                 "01"
                                                 "0201"
                                                 "0000"
                                                 "03"
                                                 "415050" +
                                                     administrator + user)),
                  "9000");
        EXPECT_EQ(client.Verify("222222"), "9000");
    }

    static std::string PinHex(const std::string &pin) { return ToHex({pin.begin(), pin.end()}); }
    static std::string HexNumber(size_t number, size_t digits)
    {
        const std::string all =
            ToHex({static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)});
        return all.substr(4 - digits);
    }
    static std::string Command(const std::string &head, const std::string &data)
    {
        return head + HexNumber(data.size() / 2, 2) + data;
    }
    static std::string Long(const std::string &head, const std::string &data)
    {
        return head + "0000" + HexNumber(data.size() / 2, 4) + data;
    }
    std::string Create(const std::string &file, const std::string &type, const std::string &rights)
    {
        return client.Ask("80E000000B" + file + type +
                          "00"
                          "9100"
                          "0200" +
                          rights);
    }

    static SimulatedKeyOptions Options()
    {
        SimulatedKeyOptions options;
        options.older.emplace();
        return options;
    }
    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn(Options());
    OlderClient client{key.Node()};
};

} // namespace

TEST_F(CardSystemTest, SignsAsPublishedForItsUserOnly)
{
    const std::string generate = "80B0000006"
                                 "9101"
                                 "9102"
                                 "9100";
    EXPECT_EQ(client.Ask(generate), "6A82");
    EXPECT_EQ(Create("9101", "11", "000101"), "9000");
    EXPECT_EQ(Create("9102", "12", "010101"), "9000");
    key.QueueRandom(FromHex("3945208F7B2144B13F36E38AC6D39F95889393692860B51A42FB81EF4DF7C5B8"
                            "59276E27D506861A16680F3AD9C02DCCEF3CC1FA3CDBE4CE6D54B80DEAC1BC21"));
    EXPECT_EQ(client.Ask(generate), "9000");
    EXPECT_EQ(client
                  .Ask("00A4020004"
                       "9100"
                       "9101")
                  .substr(8, 4),
              "0200");
    EXPECT_EQ(client.Ask("00B0000000000080").substr(0, 72),
              "30004104"
              "09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020");
    client.Ask("00A4020004"
               "9100"
               "9102");
    EXPECT_EQ(client.Ask("00B0000000000080"), "6982"); // a private key leaves no chip

    const std::string sign =
        Long("80B30000", "549100"
                         "049102"
                         "210000"
                         "4301"
                         "0D0020"
                         "F0B43E94BA45ACCAACE692ED534382EB17E6AB5A19CE7B31F4486FDFC0D28640");
    EXPECT_EQ(client.Ask(sign), "F5A03B0648D2C4630EEAC513E1BB81A15944DA3827D5B74143AC7EACEEE720B3"
                                "B1B6AA29DF212FD8763182BC0D421CA1BB9038FD1F7F42D4840B69C485BBC1AA"
                                "9000");
    EXPECT_EQ(client.Ask("80E2060002"
                         "9100"),
              "9000");
    EXPECT_EQ(client.Ask(sign), "6982");
}

TEST_F(CardSystemTest, SignsAndDeciphersWithRsa)
{
    EXPECT_EQ(Create("9101", "0A", "000101"), "9000");
    EXPECT_EQ(Create("9102", "0B", "010101"), "9000");
    EXPECT_EQ(client.Ask("80CA010008"
                         "0400"
                         "9101"
                         "9102"
                         "9100"),
              "9000");
    client.Ask("00A4020004"
               "9100"
               "9101");
    const std::string file = client.Ask("00B0000000000100");
    rsa::Key publicKey;
    publicKey.modulus = FromHex(file.substr(10, 256));
    publicKey.publicExponent = FromHex("010001");
    ASSERT_EQ(file.substr(0, 10), "0400200080");
    ASSERT_EQ(file.substr(266, 14), "220003010001FF");

    const Bytes digest(20, 0x33);
    const std::string signature = client.Ask(Long("80C60100", "549100"
                                                              "049102"
                                                              "000000"
                                                              "0A0014" +
                                                                  ToHex(digest)));
    ASSERT_EQ(signature.size(), 260u);
    EXPECT_EQ(rsa::PublicOperation(publicKey, FromHex(signature.substr(0, 256))),
              rsa::PadForSignature(digest, 128));
    // Padding takes at least 11 bytes.
    for (const auto &[length, size] : {std::pair{"75", 260u}, {"76", 4u}})
        EXPECT_EQ(client
                      .Ask(Long("80C60100",
                                std::string("549100"
                                            "049102"
                                            "000000"
                                            "0A00") +
                                    length + std::string(2 * std::stoul(length, nullptr, 16), '3')))
                      .size(),
                  size);

    RandomSource random;
    const Bytes cipher =
        rsa::PublicOperation(publicKey, rsa::PadForEncryption(digest, 128, random));
    EXPECT_EQ(client.Ask(Long("80C50100", "549100"
                                          "049102"
                                          "00"
                                          "0A0080" +
                                              ToHex(cipher))),
              ToHex(digest) + "9000");
}

TEST_F(CardSystemTest, HasFewPlacesForKeys)
{
    const std::string import = Long("80550000", "0207" + std::string(32, '7') + "03FF");
    for (size_t i = 1; i <= 16; ++i)
        EXPECT_EQ(client.Ask(import), HexNumber(i, 2) + "9000");
    EXPECT_EQ(client.Ask(import), "6A84");
    EXPECT_EQ(client.Ask("8064010500"), "9000");
    EXPECT_EQ(client.Ask(import), "059000");

    // A chained cipher in one command and in two gives the same.
    const std::string begin = Long("80560000", "0505"
                                               "0720"
                                               "0801"
                                               "09" +
                                                   std::string(32, '0'));
    const std::string piece = "0A0010" + std::string(32, 'A');
    EXPECT_EQ(client.Ask(begin), "9000");
    const std::string first = client.Ask(Long("80570005", "00" + piece)).substr(0, 32);
    const std::string second = client.Ask(Long("80570005", "00" + piece)).substr(0, 32);
    EXPECT_EQ(client.Ask(begin), "9000");
    EXPECT_EQ(client.Ask(Long("80578105", "000A0020" + std::string(64, 'A'))),
              first + second + "9000");
}

TEST_F(CardSystemTest, TakesNewPinsOnlyFromTheAdministrator)
{
    const auto secured = [&](const std::string &text) {
        Bytes digest = ExampleSecrets().pinTransportKey;
        Append(digest, FromHex(client.Ask("0084000000000010").substr(0, 32)));
        for (int i = 0; i < 8; ++i)
            digest = ciphers::Digest("SHA1", digest);
        const Bytes next = ciphers::Digest("SHA1", digest);
        return Command("04D44001",
                       ToHex(ciphers::Encrypt("AES-128-CBC", {digest.begin(), digest.begin() + 16},
                                              {next.begin() + 4, next.end()}, FromHex(text))));
    };
    // Number 1, three rights, six tries, "333333", the application, padding of 16 bytes.
    const std::string record =
        "0180000101668206" + PinHex("333333") + "9100" + std::string(32, '1');
    std::string padded = record.substr(0, 32);
    for (int i = 0; i < 16; ++i)
        padded += "10";
    EXPECT_EQ(client.Ask(secured(padded)), "6982");
    EXPECT_EQ(client.Verify("111111", "00200202129100"), "9000");
    EXPECT_EQ(client.Ask(secured(padded)), "9000");
    EXPECT_EQ(client.Verify("222222"), "63C5");
    EXPECT_EQ(client.Verify("333333"), "9000");
    EXPECT_EQ(client.Ask("00200101029100"), "66809000");
}

TEST_F(CardSystemTest, TakesSm9KeysFromAKeyCentre)
{
    // The chip's master key wraps what the centre sends.
    const std::string answer = client.Ask("80B7000000");
    const Bytes wrapping = FromHex(answer.substr(8, 128));
    RandomSource random;
    const Bytes master = sm9::NewNumber(random), publicKey = sm9::SigningMasterPublicKey(master);
    const Bytes identity = FromHex("416C696365");
    const sm9::Package package = sm9::Encapsulate(wrapping, identity, 16, random);
    const Bytes userKey = ciphers::Encrypt("SM4-ECB", package.key, {},
                                           sm9::UserKey(master, identity, sm9::Use::Sign));

    EXPECT_EQ(Create("9107", "13", "000101"), "9000");
    EXPECT_EQ(Create("9102", "14", "010101"), "9000");
    EXPECT_EQ(
        client.Ask(Long("80BD0100", "549100"
                                    "2D9107"
                                    "2E9102"
                                    "260005" +
                                        ToHex(identity) +
                                        "0109"
                                        "310080" +
                                        ToHex(publicKey) + "340040" + ToHex(wrapping) + "330040" +
                                        ToHex(package.point) + "0A0040" + ToHex(userKey))),
        "9000");
    const std::string digest(64, '7');
    const std::string signature = client
                                      .Ask("80BA00002A"
                                           "549100"
                                           "049102"
                                           "00"
                                           "0D0020" +
                                           digest)
                                      .substr(0, 192);
    EXPECT_TRUE(sm9::Verify(publicKey, identity, FromHex(digest), FromHex(signature)));
    EXPECT_EQ(client.Ask(Long("80BB0000", "549100"
                                          "049107"
                                          "260005" +
                                              ToHex(identity) + "150060" + signature + "0F0020" +
                                              digest)),
              "9000");
}

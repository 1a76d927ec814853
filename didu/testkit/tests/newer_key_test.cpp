#include "didu/testkit/simulated_keys.h"
#include "didu/testkit/tests/scsi_client.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace
{

using namespace std::chrono_literals;

Bytes Block(const Bytes &head, uint32_t length)
{
    Bytes block = head;
    for (int shift = 24; shift >= 0; shift -= 8)
        block.push_back(static_cast<uint8_t>(length >> shift));
    block.resize(16);
    return block;
}

class NewerKey : public testing::Test
{
protected:
    ScsiClient::Result SendCommand(const std::string &hex)
    {
        const Bytes command = FromHex(hex);
        return client.Send(Block({0xFF, 2}, static_cast<uint32_t>(command.size())), command);
    }
    ScsiClient::Result Fetch() { return client.Receive(Block({0xFF, 3}, 4096), 4096); }
    std::string Ask(const std::string &hex)
    {
        return SendCommand(hex).Good() ? ToHex(Fetch().data) : "not sent";
    }

    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn();
    ScsiClient client{key.Node()};
};

} // namespace

TEST_F(NewerKey, SaysWhatItIs)
{
    const Bytes answer = client.Receive({0x12, 0, 0, 0, 36, 0}, 36).data;
    ASSERT_EQ(answer.size(), 36u);
    EXPECT_EQ(std::string(answer.begin() + 8, answer.begin() + 32), "DIDU    SecurityKey     ");
}

TEST_F(NewerKey, HoldsOneAnswerThatIsFetchedOnce)
{
    ScsiClient other(key.Node());
    SendCommand("8000100004080000000C"); // eight random numbers
    EXPECT_EQ(other.Receive(Block({0xFF, 3}, 64), 64).data.size(), 10u);
    EXPECT_EQ(ToHex(Fetch().data), "6400");
}

TEST_F(NewerKey, ForgetsItsSessionButNotItsFilesWhenItRestarts)
{
    const std::string nonce = Ask("8000020008");
    EXPECT_EQ(nonce.size(), 20u);
    EXPECT_EQ(Ask("8000020008"), nonce);
    EXPECT_EQ(Ask("8007200009010000000300612F62"), "6982");
    EXPECT_EQ(Ask("80070000090831323334353637380000"), "6700"); // a byte too many
    EXPECT_EQ(Ask("8007000009083132333435363738"), "0A0000009000");
    EXPECT_EQ(Ask("8007200008000080000200"
                  "2F61"),
              "01000000000000009000");
    EXPECT_EQ(Ask("800723000B0100000003000000616263"), "030000009000");

    key.Reboot();
    EXPECT_EQ(ToHex(Fetch().data), "6400");
    EXPECT_NE(Ask("8000020008"), nonce);
    EXPECT_EQ(Ask("800726000401000000"), "6982");
    EXPECT_EQ(Ask("8007000009083132333435363738"), "0A0000009000");
    EXPECT_EQ(Ask("800726000401000000"), "6F1C");
    EXPECT_EQ(Ask("8007200008010000000200"
                  "2F61"),
              "01000000030000009000");
}

TEST_F(NewerKey, ClosesFilesWithTheLoginAndGivesOutTheirNumbersAgain)
{
    const std::string login = "8007000009083132333435363738", create = "8007200008000080000200"
                                                                       "2F";
    const std::string first = "01000000", second = "02000000", empty = "000000009000";
    EXPECT_EQ(Ask(login), "0A0000009000");
    EXPECT_EQ(Ask(create + "61"), first + empty);
    EXPECT_EQ(Ask(create + "62"), second + empty);
    EXPECT_EQ(Ask("8007210004" + first), "9000");
    EXPECT_EQ(Ask(create + "63"), first + empty);
    EXPECT_EQ(Ask("8007000003023030"), "0900000063C9"); // a wrong PIN
    EXPECT_EQ(Ask("8007260004" + second), "6982");
    EXPECT_EQ(Ask(login), "0A0000009000");
    EXPECT_EQ(Ask("8007260004" + second), "6F1C");
}

TEST_F(NewerKey, SignsOnlyForWhoeverIsLoggedInToTheCurrentApplication)
{
    const std::string pins = "06313131313131"
                             "06323232323232";
    const std::string login = "800200000E"
                              "01000000"
                              "06000000"
                              "323232323232";
    const std::string sign = "8003020024"
                             "02000000" +
                             std::string(64, '5');
    EXPECT_EQ(Ask("8001000015"
                  "0141" +
                  pins +
                  "03"
                  "FF000000"
                  "04"),
              "010000009000");
    EXPECT_EQ(Ask("8001100002"
                  "0143"),
              "652D");
    EXPECT_EQ(Ask("800200000E"
                  "01000000"
                  "06000000"
                  "313131313131"),
              "0200000063C2");
    EXPECT_EQ(Ask(login), "030000009000");
    EXPECT_EQ(Ask("8001100002"
                  "0143"),
              "020000009000");
    EXPECT_EQ(Ask(sign), "651B");
    const std::string publicKey = Ask("8003000008"
                                      "02000000"
                                      "00010200");
    const std::string signature = Ask(sign);
    ASSERT_EQ(signature.size(), 260u);
    EXPECT_EQ(Ask("80030300000124" + publicKey.substr(0, 264) + std::string(64, '5') +
                  signature.substr(0, 256)),
              "9000");

    EXPECT_EQ(Ask("8001000015"
                  "0142" +
                  pins +
                  "03"
                  "FF000000"
                  "04"),
              "030000009000");
    EXPECT_EQ(Ask(sign), "6505"); // another application is open
    EXPECT_EQ(Ask("8001030002"
                  "0141"
                  "04"),
              "010000009000");
    EXPECT_EQ(Ask(sign), "652D"); // and opening it again logs nobody in
    EXPECT_EQ(Ask(login), "030000009000");
    EXPECT_EQ(Ask(sign).size(), 260u);
    EXPECT_EQ(Ask("800200000E"
                  "01000000"
                  "06000000"
                  "313131313131"),
              "0200000063C2");
    EXPECT_EQ(Ask(sign), "652D"); // a wrong PIN has ended the login
    EXPECT_EQ(Ask("80010100"
                  "00"),
              "4100420000"
              "9000");
}

TEST_F(NewerKey, MeetsPlannedFaults)
{
    key.Plan({KeyFault::LoseAnswer, 0x0002, 0, 1});
    key.Plan({KeyFault::Status, 0x0010, 0x6523, 0, 2, 0});
    EXPECT_EQ(Ask("8000020008").size(), 20u);
    EXPECT_TRUE(SendCommand("8000020008").Good());
    EXPECT_NE(Fetch().hostStatus, 0);
    EXPECT_EQ(Ask("8000020008").size(), 20u);
    EXPECT_EQ(Ask("80001000040100000001"), "6523");
    EXPECT_EQ(Ask("80001000040100000001").size(), 6u);
    EXPECT_EQ(Ask("80001000040100000001"), "6523");
    EXPECT_EQ(key.Count(0x0010), 3);

    // A command that takes longer than its sender waits is done all the same.
    key.Plan({KeyFault::Delay, 0x0002, 200});
    const Bytes command = FromHex("8000020008");
    EXPECT_EQ(client.Send(Block({0xFF, 2}, 5), command, 50).hostStatus, 3);
    EXPECT_EQ(Fetch().data.size(), 10u);
}

TEST_F(NewerKey, IsGoneWhenItIsPulledOutInTheMiddleOfACommand)
{
    const std::string node = key.Node();
    key.Plan({KeyFault::Unplug, 0x0010});
    EXPECT_FALSE(SendCommand("80001000040100000001").Good());
    EXPECT_EQ(SendCommand("8000020008").error, ENODEV);
    for (int i = 0; i < 200 && access(node.c_str(), F_OK) == 0; ++i)
        std::this_thread::sleep_for(5ms);
    EXPECT_NE(access(node.c_str(), F_OK), 0);
    keys.Replug(key);
    EXPECT_TRUE(ScsiClient(key.Node()).Receive({0x12, 0, 0, 0, 36, 0}, 36).Good());
}

#include "didu/transport/key_names.h"

#include <gtest/gtest.h>

namespace
{

// The table that all programs share, and what they read from it.
class Names
{
public:
    // "1 A, 2 B" for keys given as serial and port.
    std::string Of(const std::vector<std::pair<const char *, const char *>> &keys)
    {
        std::vector<UsbScsiDevice> devices;
        for (const auto &[serial, port] : keys)
            devices.push_back({"/dev/sg0", serial, port});
        std::string addition, text;
        for (const KeyName &name : NameKeys(devices, m_table, addition))
            text += (text.empty() ? "" : ", ") + std::to_string(name.index) + " " + name.namingKey;
        m_table += addition;
        return text;
    }

private:
    std::string m_table;
};

} // namespace

TEST(KeyNames, StayWithTheKeyWhereverItIsPluggedIn)
{
    Names names;
    EXPECT_EQ(names.Of({{"A", "1-1"}, {"B", "1-2"}}), "1 A, 2 B");
    EXPECT_EQ(names.Of({{"B", "1-1"}}), "2 B");
    EXPECT_EQ(names.Of({{"C", "1-2"}, {"A", "1-3"}}), "3 C, 1 A");
}

TEST(KeyNames, AreThePortsForKeysWithoutSerial)
{
    Names names;
    EXPECT_EQ(names.Of({{"", "1-1"}, {"", "1-2"}}), "1 @1-1, 2 @1-2");
    EXPECT_EQ(names.Of({{"", "1-2"}}), "2 @1-2");
}

TEST(KeyNames, TellTwinsApartWithoutRenamingTheFirst)
{
    Names names;
    EXPECT_EQ(names.Of({{"A", "1-2"}}), "1 A");
    EXPECT_EQ(names.Of({{"A", "1-1"}, {"A", "1-2"}}), "2 A@1-1, 1 A");
    EXPECT_EQ(names.Of({{"A", "1-1"}}), "2 A@1-1");
}

TEST(KeyNames, CannotForgeLinesOfTheTable)
{
    Names names;
    EXPECT_EQ(names.Of({{"A\tx\nB", "1-1"}, {"B", "1-2"}}), "1 A_x_B, 2 B");
    EXPECT_EQ(names.Of({{"B", "1-2"}}), "2 B");
}

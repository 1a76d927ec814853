#include "didu/testkit/simulated_keys.h"
#include "didu/transport/keylink.h"
#include "testkit/full_disk.h"
#include "testkit/temporary_folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

TEST(DebugLog, BelongsToItsOwnerAndIsNoLink)
{
    const int before = debug_log_level();
    const TemporaryFolder folder;
    const std::string path = folder / "log", link = folder / "link";
    std::ofstream(folder / "victim");
    std::filesystem::create_symlink(folder / "victim", link);
    EXPECT_EQ(debug_log_open(link.c_str()), -1);
    EXPECT_EQ(debug_log_level(), before);

    ASSERT_EQ(debug_log_open(path.c_str()), 0);
    EXPECT_EQ(debug_log_level(), 2);
    debug_log_msg("JNI", "package %s", "a\nb");
    debug_log_close();
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    std::ifstream file(path);
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    EXPECT_NE(text.find("JNI: package a?b\n"), std::string::npos) << text;
}

TEST(DebugLog, HidesNoKeyThatWasPulledOut)
{
    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn();
    msc_handle *transport = msc_open(key.Node().c_str());
    const TemporaryFolder folder;
    ASSERT_EQ(debug_log_open((folder / "log").c_str()), 0);
    keys.Unplug(key);
    {
        const FullDisk disk(0); // the log can't be written, for a reason of its own
        const uint8_t command[5] = {0x80};
        uint8_t response[2];
        size_t length = sizeof response;
        EXPECT_EQ(msc_transact_apdu(transport, command, sizeof command, response, &length, 1000),
                  MSC_GONE);
    }
    debug_log_close();
    msc_close(transport);
}

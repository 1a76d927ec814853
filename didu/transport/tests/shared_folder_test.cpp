#include "didu/shared/shared_file.h"
#include "didu/testkit/simulated_keys.h"
#include "didu/transport/keylink.h"

#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/mount.h>

// What programs share about keys lies in a small folder in memory, in which anybody may write.

TEST(SharedFolder, MayBeFull)
{
    SimulatedKeys keys;
    const SimulatedKey &key = keys.PlugIn();
    const char *const folder = "/run/lock";
    ASSERT_EQ(mount("none", folder, "tmpfs", 0, "mode=1777,size=4k"), 0);
    std::ofstream(std::string(folder) + "/somebody's") << std::string(4096, 'x');
    msc_device_entry found;
    EXPECT_EQ(msc_enumerate(&found, 1), 1);
    msc_handle *transport = msc_open(key.Node().c_str());
    EXPECT_EQ(arb_enter(transport, 0x0010, nullptr, 0, 1000), 0u);
    arb_exit(transport, 0x0010, nullptr, 0, 0);
    msc_close(transport);
    EXPECT_EQ(umount2(folder, MNT_DETACH), 0);
}

TEST(SharedFolder, KnowsThousandsOfKeys)
{
    SimulatedKeys keys;
    keys.PlugIn();
    ASSERT_TRUE(UpdateSharedText("didu-keys", [](const std::string &) {
        std::string lines;
        for (int i = 0; i < 10000; ++i)
            lines += "issued" + std::to_string(i) + "\t1-1\n";
        return lines;
    }));
    msc_device_entry found;
    ASSERT_EQ(msc_enumerate(&found, 1), 1);
    EXPECT_STREQ(found.name, "DIDU_10001");
}

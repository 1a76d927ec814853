#include "didu/transport/keylink.h"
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

#include "didu/shared/host_name.h"

#include <gtest/gtest.h>

TEST(HostNameTest, NamesThatLeadElsewhereAreRefused)
{
    for (const char *name : {"", ".", "..", "/", "a/b", "../x", "..\\x", "/etc/passwd"})
        EXPECT_FALSE(IsSafeHostName(name)) << name;
    for (const char *name : {"a", "...", "..a", ".hidden", "a b", "\xE6\x96\x87.txt"})
        EXPECT_TRUE(IsSafeHostName(name)) << name;
}

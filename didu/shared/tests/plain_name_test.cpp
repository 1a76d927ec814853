#include "didu/shared/plain_name.h"

#include <gtest/gtest.h>

TEST(PlainNameTest, NamesThatLeadElsewhereAreRefused)
{
    for (const char *name : {"", ".", "..", "/", "a/b", "../x", "..\\x", "/etc/passwd"})
        EXPECT_FALSE(IsPlainName(name)) << name;
    for (const char *name : {"a", "...", "..a", ".hidden", "a b", "\xE6\x96\x87.txt"})
        EXPECT_TRUE(IsPlainName(name)) << name;
}

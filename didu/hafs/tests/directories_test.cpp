#include "didu/hafs/tests/hidden_area_test.h"

#include <set>

TEST_F(HiddenAreaTest, MakesEachLevelOnce)
{
    key.ResetCounts();
    EXPECT_EQ(HAFS_CreateDirEx(device, u"a\\b/c/"), HAFS_SUCCESS);
    EXPECT_EQ(key.Count(0x0732), 3);
    EXPECT_EQ(HAFS_CreateDirEx(device, u"/a/b/c"), HAFS_FILE_EXISTS);
    EXPECT_EQ(Write(u"a/b/c/file", "x"), HAFS_SUCCESS);
}

TEST_F(HiddenAreaTest, ListsNamesAsTheyAre)
{
    const std::string tooLong(300, 'n');
    Write(u"\u6587\u4EF6 \U0001F511", "12345");
    HAFS_CreateDir(device, u"folder");
    key.Plant("/", tooLong, {1, 2});

    std::set<std::u16string> names;
    HAFS_FIND find = nullptr;
    HAFS_FIND_DATA entry;
    unsigned long result = HAFS_FindFirstFile(device, u"/*", &find, &entry);
    for (; result == HAFS_SUCCESS; result = HAFS_FindNextFile(find, &entry)) {
        names.insert(entry.szFullFileName);
        EXPECT_EQ((entry.ulFileAttributes & HAFS_ATTRIBUTE_DIRECTORY) != 0,
                  names.count(u"folder") && entry.ulFileSize == 0);
    }
    EXPECT_EQ(result, HAFS_NO_MORE_ITEMS);
    EXPECT_EQ(HAFS_FindClose(find), HAFS_SUCCESS);
    EXPECT_EQ(names, (std::set<std::u16string>{u"\u6587\u4EF6 \U0001F511", u"folder", u""}));
}

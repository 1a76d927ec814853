#include "didu/shared/tree_copy.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{

// Hostile keys; a path is the number of folders in it.
struct EndlessArea
{
    const bool hasEndlessFolders;

    uint32_t List(int folder, const std::function<void(const TreeEntry &)> &take) const
    {
        const TreeEntry entry = TreeEntry::OnKey(u"name", !hasEndlessFolders);
        const int length = folder < 100 ? 2 : 0; // no path is longer
        for (int i = 0; i < length || hasEndlessFolders; ++i)
            take(entry);
        return HAFS_SUCCESS;
    }
    int Below(int folder, const TreeEntry &) const { return folder + 1; }
    bool IsPassedOver(uint32_t) const { return false; }
    void MakeFolder(int, int) const {}
    void CopyFile(int, int) const {}
};

} // namespace

TEST(TreeCopyTest, TreesWithoutEndEnd)
{
    for (const bool hasEndlessFolders : {true, false})
        EXPECT_EQ(ResultOf(0, 0, [&] { TreeCopy<EndlessArea>({hasEndlessFolders}).Run(0, 0); }),
                  HAFS_UNKNOWN_ERROR);
}

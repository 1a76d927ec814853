#include "didu/legacy/hafs/tests/older_area_test.h"

namespace
{

class OlderFiles : public OlderAreaTest
{
};

} // namespace

TEST_F(OlderFiles, KeepWhatWasWritten)
{
    for (const size_t length :
         {size_t{0}, size_t{1}, kCluster - 1, kCluster, kCluster + 1, 5 * kCluster}) {
        const std::string content = Content(length);
        ASSERT_EQ(Write(u"\\file", content), HAFS_SUCCESS);
        EXPECT_EQ(Write(u"\\file", content), HAFS_FILE_EXISTS);
        Reconnect();
        EXPECT_TRUE(Read(u"\\file") == content) << length;
        EXPECT_THAT(ExpectSound().lost, testing::ElementsAre());
        EXPECT_EQ(HAFS_DeleteFile(device, u"\\file"), HAFS_SUCCESS);
    }
    EXPECT_THAT(ExpectSound().usedClusters, 1);
}

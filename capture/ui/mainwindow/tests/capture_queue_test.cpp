#include "capture/ui/mainwindow/capture_queue.h"

#include <gtest/gtest.h>

namespace
{

OneTaskPicture Finished(int group, bool multiPage)
{
    OneTaskPicture pictures;
    pictures.iId = group;
    pictures.bMultipage = multiPage;
    pictures.bFinished = true;
    return pictures;
}

std::vector<int> TakeAll(CaptureQueue &queue)
{
    std::vector<int> groups;
    while (const std::optional<Capture> capture = queue.TakeNext())
        groups.push_back(capture->iGroup);
    return groups;
}

} // namespace

TEST(CaptureQueue, HandsCapturesOutInTheOrderInWhichTheyWerePressed)
{
    CaptureQueue queue;
    queue.Add(2, true, 0); // a slow book
    queue.Add(3, true, 0);
    queue.Add(4, true, 0);

    EXPECT_TRUE(queue.Finish(Finished(4, true)));
    EXPECT_TRUE(queue.Finish(Finished(3, true)));
    EXPECT_EQ(TakeAll(queue), std::vector<int>());
    EXPECT_TRUE(queue.Finish(Finished(2, true)));
    EXPECT_EQ(TakeAll(queue), (std::vector<int>{2, 3, 4}));
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(CaptureQueue, TellsTheListsApartThatNumberTheirGroupsAlike)
{
    CaptureQueue queue;
    queue.Add(2, false, 1);
    queue.Add(2, true, 2);

    EXPECT_TRUE(queue.Finish(Finished(2, true)));
    EXPECT_FALSE(queue.TakeNext());
    EXPECT_TRUE(queue.Finish(Finished(2, false)));
    EXPECT_EQ(queue.TakeNext()->iCardRun, 1);
    EXPECT_EQ(queue.TakeNext()->iCardRun, 2);
}

TEST(CaptureQueue, LeavesMergesAlone)
{
    CaptureQueue queue;
    queue.Add(2, true, 0);
    EXPECT_FALSE(queue.Finish(Finished(-2, true)));
    EXPECT_FALSE(queue.IsEmpty());
}

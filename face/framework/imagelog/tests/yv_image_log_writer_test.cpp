#include "face/framework/imagelog/yv_file_rotate.h"
#include "face/framework/imagelog/yv_image_log_writer.h"
#include "testkit/temporary_folder.h"

#include <gmock/gmock.h>
#include <opencv2/imgcodecs.hpp>

namespace fs = std::filesystem;

namespace
{

class ImageLog : public testing::Test
{
protected:
    ImageLog() { writer.Initialize(folder.Path(), 0); }
    ~ImageLog() override { CYvFileRotateThread::Destory(); }

    // The capture folders, without their day.
    std::vector<std::string> Captures() const
    {
        std::vector<std::string> names;
        for (const auto &day : fs::directory_iterator(folder.Path()))
            for (const auto &capture : fs::directory_iterator(day))
                names.push_back(capture.path().filename());
        std::sort(names.begin(), names.end());
        return names;
    }
    std::string PathOf(const std::string &name) const
    {
        for (const auto &entry : fs::recursive_directory_iterator(folder.Path()))
            if (entry.path().filename() == name)
                return entry.path();
        return "";
    }

    TemporaryFolder folder;
    CYvImageLogWriter writer;
};

TEST_F(ImageLog, StoresEachCaptureApart)
{
    writer.Update();
    writer.WriteFile("a.txt", "first");
    writer.Update();
    writer.WriteFile("b.jpg", cv::Mat(20, 30, CV_8UC3, cv::Scalar::all(90)));
    writer.WriteFile("no-picture.jpg", cv::Mat());
    writer.WriteFile("c.what", cv::Mat(20, 30, CV_8UC3));
    writer.WriteFile("d", nullptr, 5);
    writer.WriteFile("e", "");
    writer.WriteFile(nullptr, "nameless");

    EXPECT_THAT(Captures(),
                testing::ElementsAre(testing::MatchesRegex("[0-9]{2}-[0-9]{2}-[0-9]{2}-00-0000"),
                                     testing::MatchesRegex("[0-9]{2}-[0-9]{2}-[0-9]{2}-00-0001")));
    EXPECT_EQ("first", ReadWhole(PathOf("a.txt")));
    EXPECT_EQ(cv::Size(30, 20), cv::imread(PathOf("b.jpg")).size());
    for (const char *name : {"no-picture.jpg", "c.what", "d", "e"})
        EXPECT_EQ("", PathOf(name)) << name;
}

TEST_F(ImageLog, NamesTheCaptureByItsCard)
{
    writer.Update();
    writer.AppendIDCardNo("");
    writer.AppendIDCardNo("../../4403X");
    writer.WriteFile("a", "text");
    ASSERT_EQ(1u, Captures().size());
    EXPECT_THAT(Captures()[0], testing::EndsWith("-00-0000-4403X"));
    EXPECT_EQ("text", ReadWhole(PathOf("a")));

    // Another capture with that name is in the way: this one keeps its own.
    fs::create_directories(PathOf(Captures()[0]) + "-5/full");
    writer.AppendIDCardNo("5");
    writer.WriteFile("b", "text");
    EXPECT_EQ(fs::path(PathOf("a")).parent_path(), fs::path(PathOf("b")).parent_path());
}

TEST_F(ImageLog, ReportsItsFiles)
{
    CYvFileRotateThread::Instance()->CreateTask("ImageLog", folder.Path(), 1, 0, 7, 0);
    writer.Update();
    writer.WriteFile("a", "text"); // the limit is 0: nothing may stay
    EXPECT_EQ(0u, folder.Count());
}

} // namespace

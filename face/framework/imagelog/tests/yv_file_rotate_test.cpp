#include "face/framework/imagelog/yv_file_rotate.h"
#include "testkit/temporary_folder.h"

#include <boost/date_time/gregorian/gregorian.hpp>
#include <boost/make_shared.hpp>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;

namespace
{

class FileRotation : public testing::Test
{
protected:
    ~FileRotation() override { CYvFileRotateThread::Destory(); }

    void MakeFile(const std::string &name, size_t size = 1)
    {
        fs::create_directories(fs::path(folder / name).parent_path());
        std::ofstream(folder / name) << std::string(size, 'x');
    }
    bool Exists(const std::string &name) const
    {
        return fs::exists(fs::symlink_status(folder / name));
    }
    void Report(const std::string &date, const std::string &name)
    {
        rotation->AddFile("pictures", folder / (date + "/" + name), folder / date);
    }
    static std::string DaysAgo(int days)
    {
        return to_iso_extended_string(boost::gregorian::day_clock::local_day() -
                                      boost::gregorian::days(days));
    }

    TemporaryFolder folder;
    const YvFileRotateThreadPtr rotation = CYvFileRotateThread::Instance();
};

TEST_F(FileRotation, DeletesExpiredDatesAndNothingElse)
{
    const std::string kept[] = {"logs/a",
                                "file",
                                "2001-01-02", // a file
                                "2001-01-03 contract/a",
                                "2001-01-04-b/a",
                                "2001-13-40/a",
                                "x2001-01-05/a",
                                DaysAgo(7) + "/a",
                                DaysAgo(0) + "/a"};
    const std::string expired[] = {"2001-01-01/a/b", "2001.1.6/a", "2001 Jan 7/a",
                                   DaysAgo(8) + "/a"};
    for (const std::string &name : kept)
        MakeFile(name);
    for (const std::string &name : expired)
        MakeFile(name);
    TemporaryFolder elsewhere;
    std::ofstream(elsewhere / "precious");
    fs::create_symlink(elsewhere.Path(), folder / "2001-01-08");
    fs::create_symlink(elsewhere.Path(), folder / "2001-01-01/a/link");

    rotation->CreateTask("pictures", folder.Path(), 1, 0, 7, 1000);
    rotation->CreateTask("other", folder / "missing", 1, 0, 7, 1000);
    rotation->Start();
    rotation->ScanDir(); // besides the scan of the thread itself
    for (const std::string &name : kept)
        EXPECT_TRUE(Exists(name)) << name;
    for (const std::string &name : expired)
        EXPECT_FALSE(Exists(name.substr(0, name.find('/')))) << name;
    EXPECT_TRUE(Exists("2001-01-08"));
    EXPECT_EQ(1u, elsewhere.Count());
}

TEST_F(FileRotation, LooksForDatesAtTheirDepthOnly)
{
    MakeFile("2001-01-01/2001-01-02/a");
    MakeFile("2001-01-01/2001-01-03");
    MakeFile("shop/2001-01-02/2001-01-04/a");
    rotation->CreateTask("pictures", folder.Path(), 2, 0, 7, 1000);
    rotation->Start();
    rotation->ScanDir();
    EXPECT_FALSE(Exists("2001-01-01/2001-01-02"));
    EXPECT_TRUE(Exists("2001-01-01/2001-01-03"));
    EXPECT_TRUE(Exists("shop"));
    EXPECT_FALSE(Exists("shop/2001-01-02"));
}

TEST_F(FileRotation, DeletesTheOldestWhenTheTreeIsTooLarge)
{
    const std::string oldest = DaysAgo(3), older = DaysAgo(2), today = DaysAgo(0);
    for (const std::string &date : {oldest, older, today})
        MakeFile(date + "/a", 400 << 10);
    rotation->CreateTask("pictures", folder.Path(), 1, 0, 7, 1);
    MakeFile("2001-01-01/a");
    rotation->Start();
    while (Exists("2001-01-01")) // what comes during the thread's first scan would not count
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    rotation->ScanDir();
    EXPECT_TRUE(Exists(oldest)); // nothing was written yet
    MakeFile(today + "/b", 100 << 10);
    rotation->AddFile("other", folder / (today + "/b"), folder / today);
    EXPECT_TRUE(Exists(oldest));
    Report(today, "b");
    EXPECT_FALSE(Exists(oldest));
    EXPECT_TRUE(Exists(older));
    MakeFile(today + "/c", 200 << 10);
    Report(today, "c");
    EXPECT_FALSE(Exists(older));
    EXPECT_TRUE(Exists(today));
}

TEST_F(FileRotation, ChecksTheDatesThatItLearnedOf)
{
    MakeFile("2001-01-01/a");
    MakeFile("2001-01-02/a");
    rotation->CreateTask("pictures", folder.Path(), 0, 23, 7, 1000); // scans nothing
    Report("2001-01-01", "a");
    rotation->OnTime(reinterpret_cast<void *>(2)); // no such task
    EXPECT_TRUE(Exists("2001-01-01"));
    rotation->OnTime(reinterpret_cast<void *>(1));
    EXPECT_FALSE(Exists("2001-01-01"));
    EXPECT_TRUE(Exists("2001-01-02"));
}

} // namespace

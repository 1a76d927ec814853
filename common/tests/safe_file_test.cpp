#include "common/safe_file.h"
#include "testkit/temporary_folder.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace
{

// Files may not grow beyond a limit while this lives, as on a full disk.
class SmallDisk
{
public:
    explicit SmallDisk(rlim_t bytes)
    {
        m_oldHandler = signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &m_old);
        const rlimit limit{bytes, m_old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~SmallDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_old);
        signal(SIGXFSZ, m_oldHandler);
    }

private:
    rlimit m_old;
    void (*m_oldHandler)(int);
};

} // namespace

TEST(SafeFileTest, FullDiskLeavesTheOldFileAndNothingElse)
{
    TemporaryFolder folder;
    const std::string path = folder / "rules.data";
    ASSERT_TRUE(ReplaceFile(path, "old", 3));
    const std::vector<char> large(100000, 'x');
    {
        SmallDisk disk(4096);
        EXPECT_FALSE(ReplaceFile(path, large.data(), large.size()));
    }
    EXPECT_EQ(ReadWhole(path), "old");
    EXPECT_EQ(folder.Count(), 1u);
}

TEST(SafeFileTest, ReplacingKeepsModeAndLink)
{
    TemporaryFolder folder;
    const std::string path = folder / "a.jpg";
    const std::string link = folder / "link.jpg";
    ASSERT_TRUE(CreateNewFile(path, "1", 1));
    ASSERT_EQ(chmod(path.c_str(), 0640), 0);
    ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);

    ASSERT_TRUE(ReplaceFile(link, "22", 2));

    struct stat status;
    ASSERT_EQ(lstat(link.c_str(), &status), 0);
    EXPECT_TRUE(S_ISLNK(status.st_mode));
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0640u);
    EXPECT_EQ(ReadWhole(path), "22");
}

TEST(SafeFileTest, OneOfManyWritersGetsANewName)
{
    TemporaryFolder folder;
    const std::string path = folder / "000.jpg";
    std::atomic<int> winners{0};
    std::vector<std::thread> writers;
    for (int i = 0; i < 16; ++i)
        writers.emplace_back([&, i] { winners += CreateNewFile(path, &"abcdefghijklmnop"[i], 1); });
    for (std::thread &writer : writers)
        writer.join();
    EXPECT_EQ(winners, 1);
    EXPECT_EQ(folder.Count(), 1u);
}

TEST(SafeFileTest, OthersMayWriteToTheTemporaryPath)
{
    TemporaryFolder folder;
    const std::string path = folder / "page.v1.tif";
    {
        SafeFile abandoned(path);
        std::ofstream(abandoned.TemporaryPath()) << "half";
    }
    EXPECT_EQ(folder.Count(), 0u);

    SafeFile file(path);
    EXPECT_TRUE(file.TemporaryPath().size() > 4 &&
                file.TemporaryPath().substr(file.TemporaryPath().size() - 4) == ".tif");
    std::ofstream(file.TemporaryPath()) << "whole";
    EXPECT_TRUE(file.Commit(SafeFile::Existing::Keep));
    EXPECT_EQ(ReadWhole(path), "whole");
    EXPECT_EQ(folder.Count(), 1u);
}

TEST(SafeFileTest, ProtectedFilesAreNotReplaced)
{
    TemporaryFolder folder;
    const std::string path = folder / "final.jpg";
    ASSERT_TRUE(CreateNewFile(path, "old", 3));
    chmod(path.c_str(), 0444);
    chmod(folder.Path().c_str(), 0777);
    const auto replaceAsUser = [&] {
        if (getuid() == 0 && setresuid(65534, 65534, 65534) != 0)
            _exit(2);
        _exit(ReplaceFile(path, "new", 3) ? 1 : 0);
    };
    EXPECT_EXIT(replaceAsUser(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ReadWhole(path), "old");
    EXPECT_EQ(folder.Count(), 1u);
}

TEST(SafeFileTest, AppendsWholeOrNotAtAll)
{
    TemporaryFolder folder;
    const std::string path = folder / "page.bmp";
    EXPECT_FALSE(AppendToFile(path, "x", 1));
    EXPECT_EQ(folder.Count(), 0u);
    ASSERT_TRUE(ReplaceFile(path, "1234", 4));
    EXPECT_TRUE(AppendToFile(path, "56", 2));
    {
        SmallDisk disk(8);
        EXPECT_FALSE(AppendToFile(path, "789", 3));
    }
    EXPECT_EQ(ReadWhole(path), "123456");
}

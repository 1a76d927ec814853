#include "common/log_writer.h"
#include "testkit/temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <regex>
#include <thread>

namespace
{

std::vector<std::string> LinesIn(const TemporaryFolder &folder)
{
    std::vector<std::string> lines;
    for (const auto &entry : std::filesystem::directory_iterator(folder.Path())) {
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);)
            lines.push_back(line);
    }
    return lines;
}

} // namespace

class LogWriterTest : public testing::TestWithParam<bool>
{
};

TEST_P(LogWriterTest, KeepsEveryLineWhole)
{
    TemporaryFolder folder;
    CLogWriter log;
    log.StartLog(folder.Path().c_str(), GetParam());
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 500; ++i)
                log.WriteLogWithFuncNameExA("Test", thread, "line %d", i);
        });
    for (std::thread &thread : threads)
        thread.join();
    log.StopLog(false);

    const std::vector<std::string> lines = LinesIn(folder);
    EXPECT_EQ(lines.size(), 4000u);
    const std::regex whole(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d:\d{3} - Test\(\d\): line \d+\r)");
    EXPECT_TRUE(std::all_of(lines.begin(), lines.end(), [&](const std::string &line) {
        return std::regex_match(line, whole);
    }));
}

INSTANTIATE_TEST_SUITE_P(DirectAndThreaded, LogWriterTest, testing::Bool());

TEST(LogWriterTest, CountsStarts)
{
    TemporaryFolder folder, other;
    CLogWriter log;
    log.WriteLogWithFuncNameA("Test", 1, "before");
    log.StartLog(folder.Path().c_str(), false);
    log.StartLog(other.Path().c_str(), true);
    log.StopLog(false);
    EXPECT_TRUE(log.IsLogStarted());
    log.WriteLogWithFuncNameA("Test", 1, "inside");
    log.StartLog(folder.Path().c_str(), false);
    log.StopLog(true);
    EXPECT_FALSE(log.IsLogStarted());
    log.WriteLogWithFuncNameA("Test", 1, "after");
    EXPECT_EQ(LinesIn(folder).size(), 1u);
    EXPECT_EQ(other.Count(), 0u);
}

TEST(LogWriterTest, CutsLongTexts)
{
    TemporaryFolder folder;
    CLogWriter log;
    log.StartLog(folder.Path().c_str(), false);
    const std::string text(3000, 'x');
    log.WriteLogWithFuncNameA("Test", 1, text.c_str());
    log.WriteLogWithFuncNameExA("Test", 1, "%s", text.c_str());
    log.WriteLogWithFuncNameExW("Test", 1, L"%ls", std::wstring(3000, 0x4E2D).c_str());
    const std::vector<std::string> lines = LinesIn(folder);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].size(), 1022u);
    EXPECT_EQ(std::count(lines[1].begin(), lines[1].end(), 'x'), 511);
    EXPECT_EQ(lines[2].back(), '\r');
}

// A folder that appears late costs no lines, and one that never does costs no time at the end.
TEST(LogWriterTest, WaitsForItsFolder)
{
    TemporaryFolder folder;
    const std::string late = folder / "late";
    CLogWriter log;
    log.StartLog(late.c_str(), true);
    log.WriteLogWithFuncNameA("Test", 1, "early");
    std::filesystem::create_directory(late);
    log.StopLog(false);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(late), {}), 1);

    log.StartLog((folder / "never").c_str(), true);
    log.WriteLogWithFuncNameA("Test", 1, "lost");
    log.StopLog(false);
    EXPECT_FALSE(log.IsLogStarted());
}

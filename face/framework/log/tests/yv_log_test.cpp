#include "face/framework/log/yv_log.h"
#include "testkit/temporary_folder.h"

#include <gmock/gmock.h>
#include <sstream>
#include <thread>
#include <unistd.h>
#include <vector>

namespace
{

#define LOG(...) CYvLogImpl::YvWriteLog(EYvLogNone, "a/b/file.cpp", 7, __VA_ARGS__)

class Log : public testing::Test
{
protected:
    ~Log() override { CYvLogImpl::YvUnInit(); }
    void Open(const std::string &name, int level = 0, int size = 5)
    {
        CYvLogImpl::YvInitLog(folder.Path(), size, 3, level, name);
    }
    std::vector<std::string> Lines(const std::string &name) const
    {
        std::istringstream file(ReadWhole(folder / (name + ".log")));
        std::vector<std::string> lines;
        for (std::string line; std::getline(file, line);)
            lines.push_back(line);
        return lines;
    }

    TemporaryFolder folder;
};

TEST_F(Log, WritesWhoSaysWhatWhere)
{
    LOG("before the start");
    Open("refused", -1);
    LOG("still closed");
    Open("service", 1);
    Open("ignored");
    LOG("%s and %d%%", "text", 5);
    LOG("%s", std::string(3000, 'x').c_str());
    CYvLogImpl::YvWriteLog(EYvLogNone, nullptr, 7, "no file");

    const auto lines = Lines("service");
    ASSERT_EQ(2u, lines.size());
    EXPECT_THAT(lines[0],
                testing::MatchesRegex(".*: INFO service : \\[" + std::to_string(getpid()) +
                                      ":[0-9]+\\] text and 5%\\{file.cpp\\(7\\)\\}"));
    EXPECT_THAT(lines[1], testing::EndsWith("] " + std::string(2047, 'x') + "{file.cpp(7)}"));
    EXPECT_EQ(1, CYvLogImpl::m_YvLogLevel);
    EXPECT_EQ(1u, folder.Count());
}

TEST_F(Log, MovesToAnotherFileOnTheSameDay)
{
    Open("first");
    LOG("one");
    CYvLogImpl::YvUnInit();
    LOG("nowhere");
    Open("second");
    LOG("two");
    EXPECT_EQ(1u, Lines("first").size());
    EXPECT_EQ(1u, Lines("second").size());
}

TEST_F(Log, RollsBySizeAndTakesOddSizesForTheDefault)
{
    const std::string longText(2000, 'x');
    for (const int size : {0, -1, 4096}) {
        Open("big" + std::to_string(size), 0, size);
        for (int i = 0; i < 20; ++i)
            LOG("%s", longText.c_str());
        EXPECT_EQ(20u, Lines("big" + std::to_string(size)).size());
        CYvLogImpl::YvUnInit();
    }
    Open("small", 0, 1);
    for (int i = 0; i < 600; ++i)
        LOG("%s", longText.c_str());
    EXPECT_LT(Lines("small").size(), 600u);
    EXPECT_FALSE(ReadWhole(folder / "small.log.1").empty());
}

TEST_F(Log, TakesWholeLinesFromAStreamOfManyThreads)
{
    Open("stream");
    std::ostream &stream = *CYvLogImpl::GetLogOStream();
    stream.flush(); // nothing was written: no line
    g_yvOStream.freeze(true);
    EXPECT_FALSE(stream << "lost");
    stream.clear();
    stream.flush(); // it takes text again, and still has none
    std::vector<std::thread> writers;
    for (const char *text : {"aaaaaaaa", "bbbbbbbb"})
        writers.emplace_back([&stream, text] {
            for (int i = 0; i < 500; ++i)
                stream << text << text << std::flush;
        });
    for (std::thread &writer : writers)
        writer.join();
    const auto lines = Lines("stream");
    EXPECT_EQ(1000u, lines.size());
    EXPECT_THAT(lines, testing::Each(testing::ContainsRegex("\\] (a{16}|b{16})\\{")));
}

} // namespace

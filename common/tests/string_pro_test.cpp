#include "common/string_pro.h"
#include "common/tests/second_opinion.h"

#include <gtest/gtest.h>

using Pieces = std::vector<std::string>;

namespace
{

std::wstring Wide(const std::string &text)
{
    return std::wstring(text.begin(), text.end());
}

Pieces Split(const std::string &text, const std::string &separator, bool keepEmpty)
{
    Pieces pieces = {"old"};
    CStringPro::SplitString(text, separator, pieces, keepEmpty);
    return pieces;
}

} // namespace

TEST(StringProTest, Replaces)
{
    const struct
    {
        const char *source, *pattern, *replacement;
        int mode, count;
        const char *result;
    } cases[] = {
        {"aab", "a", "", 0, 0, "b"},
        {"aab", "a", "x", 0, 0, "xab"},
        {"xaa", "a", "", 1, 0, "x"},
        {"a", "long", "", 1, 0, "a"},
        {"abab", "ab", "x", 2, 1, "xab"},
        {"abab", "ab", "x", 3, 1, "abx"},
        {"abab", "ab", "x", 2, 9, "xx"},
        {"abab", "ab", "x", 2, 0, "abab"},
        {"a/b/c", "/", "::", 4, 0, "a::b::c"},
        {"///", "//", "/", 4, 0, "/"},
        {"abab", "ab", "x", 5, 1, "abab"},
        // These must end.
        {"aab", "a", "aa", 0, 0, "aaab"},
        {"baa", "a", "aa", 1, 0, "baaa"},
        {"aab", "a", "ba", 4, 0, "babab"},
        {"aab", "", "x", 4, 0, "aab"},
    };
    for (const auto &test : cases) {
        const std::string context = std::string(test.source) + ": " + test.pattern;
        EXPECT_EQ(CStringPro::ReplaceFromString(test.source, test.pattern, test.replacement,
                                                test.mode, test.count),
                  test.result)
            << context;
        EXPECT_EQ(CStringPro::ReplaceFromString(Wide(test.source), Wide(test.pattern),
                                                Wide(test.replacement), test.mode, test.count),
                  Wide(test.result))
            << context;
    }
}

TEST(StringProTest, TrimsRunsInTheirOrder)
{
    EXPECT_EQ(CStringPro::TrimString(" \tabc\r\n"), "abc\r");
    EXPECT_EQ(CStringPro::TrimString("abc\n\r"), "abc");
    EXPECT_EQ(CStringPro::TrimString("\t abc"), " abc");
    EXPECT_EQ(CStringPro::TrimString(L"   "), L"");
}

TEST(StringProTest, Tests)
{
    EXPECT_TRUE(CStringPro::IsNumber(std::string()));
    EXPECT_FALSE(CStringPro::IsNumber(std::string("-1")));
    EXPECT_FALSE(CStringPro::IsEndWith("ab", "abc", false));
    EXPECT_TRUE(CStringPro::IsEndWith("abab", "AB", true));
    EXPECT_FALSE(CStringPro::IsEndWith("abab", "AB", false));
    EXPECT_TRUE(CStringPro::IsBeginWith("ab", "", false));
    EXPECT_TRUE(CStringPro::Contains(L"x4L2", L"v4l", true) == false);
    EXPECT_TRUE(CStringPro::CompareNoCase(std::string("3c4d"), std::string("3C4D")));
    EXPECT_EQ(CStringPro::NumberW(1.5), L"1.500000");
}

TEST(StringProTest, Splits)
{
    EXPECT_EQ(Split("a,,b", ",", false), (Pieces{"a", "b"}));
    EXPECT_EQ(Split("a,,b,", ",", true), (Pieces{"a", "", "b", ""}));
    EXPECT_EQ(Split("a,b", "", true), (Pieces{"a,b"}));
    EXPECT_EQ(Split("", ",", true), (Pieces{"old"}));
}

TEST(StringProTest, FormatsTimes)
{
    const tagSystemTime time{2024, 3, 0, 5, 7, 8, 9, 12};
    EXPECT_EQ(CStringPro::ConvertSYSTEMTIMEToString(time, "yyyy-MM-dd hh:mm:ss:zzz"),
              "2024-03-05 07:08:09:012");
    EXPECT_EQ(CStringPro::ConvertSYSTEMTIMEToString(time, "yy/M"), "24/M");
    tagSystemTime wide = time;
    wide.month = 65535;
    EXPECT_EQ(CStringPro::ConvertSYSTEMTIMEToString(wide, "MM"), "65535");
}

TEST(StringProTest, ReadsTimes)
{
    tm fields;
    ASSERT_TRUE(CStringPro::ConvertStringToTM("2024-03-05", "yyyy-MM-dd", fields));
    EXPECT_EQ(CStringPro::ConvertTMToString(fields, "yyyyMMddhhmmss"), "20240305000000");
    ASSERT_TRUE(CStringPro::ConvertStringToTM("24-03-05", "yy-MM-dd", fields));
    EXPECT_EQ(fields.tm_year, 1924);
    EXPECT_FALSE(CStringPro::ConvertStringToTM("2024-03-0", "yyyy-MM-dd", fields));
    EXPECT_EQ(fields.tm_year, 1924);
    EXPECT_FALSE(CStringPro::ConvertStringToTM("2024", "yyyy", fields));

    const std::string pattern = "yyyy-MM-dd hh:mm:ss:zzz", text = "2024-03-05 07:08:09:012";
    tagSystemTime record;
    ASSERT_TRUE(CStringPro::ConvertStringToSYSTEMTIME(text, pattern, record));
    EXPECT_EQ(CStringPro::ConvertSYSTEMTIMEToString(record, pattern), text);
    timeval moment;
    ASSERT_TRUE(CStringPro::ConvertStringToTimeval(text, pattern, moment));
    EXPECT_EQ(CStringPro::ConvertTimevalToString(moment, pattern), text);
}

// Winter and summer time both come back as they were written.
TEST(StringProTest, TimesAreTheSameAllYear)
{
    const char *old = getenv("TZ");
    const std::string oldZone = old ? old : "";
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    for (const std::string text : {"2024-01-15 12:00", "2024-07-15 12:00"}) {
        time_t time = 0;
        ASSERT_TRUE(CStringPro::ConvertStringToTimet(text, "yyyy-MM-dd hh:mm", time));
        EXPECT_EQ(CStringPro::ConvertTimetToString(time, "yyyy-MM-dd hh:mm"), text);
    }
    old ? setenv("TZ", oldZone.c_str(), 1) : unsetenv("TZ");
    tzset();
}

TEST(StringProTest, ConvertsLikeIconv)
{
    std::mt19937 random(4);
    std::wstring wide;
    for (int i = 0; i < 500; ++i) // common Chinese characters and Latin letters
        wide += static_cast<wchar_t>(i % 3 ? 0x4E00 + random() % 0x5000 : 'A' + random() % 26);
    std::string utf8, gbk, back;
    ASSERT_EQ(CStringPro::Convertwstring2string(wide, utf8, CStringPro::kUtf8), 0);
    ASSERT_EQ(CStringPro::ConvertACP(utf8, CStringPro::kUtf8, gbk, CStringPro::kGbk), 0);
    EXPECT_EQ(gbk, AskProgram("iconv -f UTF-8 -t GBK", utf8));
    ASSERT_EQ(CStringPro::ConvertACP(gbk, CStringPro::kGbk, back, CStringPro::kUtf8), 0);
    EXPECT_EQ(back, utf8);
    std::wstring wideAgain;
    ASSERT_EQ(CStringPro::Convertstring2wstring(gbk, wideAgain, CStringPro::kGbk), 0);
    EXPECT_EQ(wideAgain, wide);
}

TEST(StringProTest, RefusesWhatItCannotConvert)
{
    std::string text = "old";
    EXPECT_EQ(CStringPro::ConvertACP("a", 1, text, CStringPro::kUtf8), -25999);
    EXPECT_EQ(CStringPro::ConvertACP("\xFF\xFF", CStringPro::kUtf8, text, CStringPro::kGbk),
              -25998);
    EXPECT_EQ(text, "old");
    EXPECT_EQ(CStringPro::Convertwstring2string(L"a", text, CStringPro::kWide), -25999);
    EXPECT_EQ(text, "");
}

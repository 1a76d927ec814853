#include "didu/shared/utf_text.h"

#include <gtest/gtest.h>
#include <string>

using namespace std::string_literals;

TEST(UtfTextTest, EveryLengthOfCharacterSurvives)
{
    const char16_t text[] = u"a\u00E4\u6587\U0001F511\uFFFF";
    char utf8[32];
    const int length = utf16_to_utf8(text, utf8, sizeof utf8);
    EXPECT_EQ(std::string(utf8), u8"a\u00E4\u6587\U0001F511\uFFFF");
    EXPECT_EQ(length, 13);

    char16_t back[8];
    EXPECT_EQ(utf8_to_utf16(utf8, length, back, 8), 6);
    EXPECT_EQ(std::u16string(back), text);
}

TEST(UtfTextTest, TheClosingZeroNeedsRoom)
{
    char utf8[4];
    EXPECT_EQ(utf16_to_utf8(u"abc", utf8, 4), 3);
    EXPECT_EQ(utf16_to_utf8(u"abc", utf8, 3), -1);
    EXPECT_EQ(utf16_to_utf8(u"", utf8, 0), -1);
    char16_t utf16[4];
    EXPECT_EQ(utf8_to_utf16("abc", 3, utf16, 4), 3);
    EXPECT_EQ(utf8_to_utf16("abc", 3, utf16, 3), -1);
    EXPECT_EQ(utf8_to_utf16(u8"\U0001F511", 4, utf16, 2), -1);
}

TEST(UtfTextTest, MalformedTextIsRefused)
{
    char utf8[32];
    const char16_t cutPair[] = {u'a', 0xD83D, 0};
    const char16_t brokenPair[] = {0xD83D, u'a', 0};
    EXPECT_EQ(utf16_to_utf8(cutPair, utf8, sizeof utf8), -1);
    EXPECT_EQ(utf16_to_utf8(brokenPair, utf8, sizeof utf8), -1);

    char16_t utf16[8];
    for (const std::string &text : {"\x80"s, "\xFF"s, "a\xC3"s, "\xE6\x96"s, "\xF0\x9F\x94"s,
                                    "\xF7\xBF\xBF\xBF"s, "\xF0\x80\x80\x80"s})
        EXPECT_EQ(utf8_to_utf16(text.data(), text.size(), utf16, 8), -1) << text;
}

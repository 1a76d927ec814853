#include "didu/legacy/hafs/unit_strings.h"

#include "didu/shared/hafs_codes.h"

#include <gtest/gtest.h>

TEST(UnitStrings, AreComparedAndSearched)
{
    const struct
    {
        const char16_t *one, *other;
        int whole, firstTwo;
    } cases[] = {{u"", u"", 0, 0},        {u"", u"a", -1, -1},     {u"a", u"", 1, 1},
                 {u"abc", u"abd", -1, 0}, {u"\uFFFF", u"a", 1, 1}, {u"ab", u"abc", -1, 0}};
    for (const auto &one : cases) {
        EXPECT_EQ(VELKStrCmp(one.one, one.other), one.whole);
        EXPECT_EQ(VELKStrnCmp(one.one, one.other, 2), one.firstTwo);
        EXPECT_EQ(VELKStrnCmp(one.one, one.other, 0), 0);
    }
    const char16_t *const text = u"\\a\\bc";
    EXPECT_EQ(VELKStrchr(text, u'\\'), text);
    EXPECT_EQ(VELKStrrchr(text, u'\\'), text + 2);
    EXPECT_EQ(VELKStrchr(text, 0), nullptr);
    EXPECT_EQ(VELKStrrchr(text, u'x'), nullptr);
    EXPECT_EQ(VELKStrStr(text, u"\\b"), text + 2);
    EXPECT_EQ(VELKStrStr(text, u""), nullptr);

    char16_t copy[8] = u"xxxxxxx";
    EXPECT_EQ(VELKStrnCpy(copy, u"ab", 2), copy);
    EXPECT_EQ(copy[2], u'x');
    EXPECT_EQ(std::u16string(VELKStrCat(VELKStrCpy(copy, u"ab"), u"cd")), u"abcd");
}

TEST(UnitStrings, ConversionsStayInTheirRoom)
{
    char16_t units[4] = u"xxx";
    EXPECT_EQ(UTFToUnicode("a\u6587", units, 1), 0u);
    EXPECT_EQ(UTFToUnicode("\xFF", units, 3), 0u);
    EXPECT_EQ(units[0], u'x');
    EXPECT_EQ(UTFToUnicode("a\u6587", units, 2), 3u);
    EXPECT_EQ(std::u16string(units), u"a\u6587x");
    char bytes[6] = "xxxxx";
    EXPECT_EQ(UnicodeToUTF(u"a\u6587", bytes, 3), 0u);
    EXPECT_EQ(bytes[0], 'x');
    EXPECT_EQ(UnicodeToUTF(u"a\u6587", bytes, 4), 5u);
    EXPECT_STREQ(bytes, "a\u6587x");

    for (const uint32_t character : {0x0u, 0x7Fu, 0x80u, 0x7FFu, 0x800u, 0xFFFFu, 0x10000u,
                                     0x1FFFFFu, 0x200000u, 0x3FFFFFFu, 0x4000000u, 0x7FFFFFFFu}) {
        unsigned char one[7] = {};
        uint32_t back = 1;
        const uint32_t length = enc_unicode_to_utf8_one(character, one, 6);
        EXPECT_EQ(enc_get_utf8_size(one[0]), length == 1 ? 0 : static_cast<int>(length));
        EXPECT_EQ(enc_utf8_to_unicode_one(one, &back), length);
        EXPECT_EQ(back, character);
        EXPECT_EQ(enc_unicode_to_utf8_one(character, one, 5), uint32_t{HAFS_INVALID_PARAMETER});
    }
    const unsigned char cut[] = {0xE6, 0x96, 0};
    uint32_t none = 0;
    EXPECT_EQ(enc_utf8_to_unicode_one(cut, &none), 0u);
}

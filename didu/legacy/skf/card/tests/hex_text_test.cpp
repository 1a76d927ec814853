/*
 * Checks the conversions between bytes and hexadecimal text, narrow and wide, and the byte order
 * in which numbers are laid out. The strict functions throw on bad text, while IN_StrToHexSKF
 * returns what it could read.
 */
#include "didu/legacy/skf/card/hex_text.h"

#include "didu/legacy/skf/card/card_codes.h"

#include <gmock/gmock.h>

namespace
{

TEST(HexText, GoesThereAndBack)
{
    const SecretBytes bytes = {0x0A, 0x1B, 0xFF};
    EXPECT_EQ(HexToStrA(bytes), "0A1BFF");
    EXPECT_EQ(HexToStrW(bytes), u"0A1BFF");
    EXPECT_EQ(IN_HexToStrSKF_LowerCase(bytes), "0a1bff");
    EXPECT_EQ(StrToHexA("0a1BfF"), bytes);
    EXPECT_EQ(StrToHexW(u"0a1BfF"), bytes);
    EXPECT_EQ(IN_StrToHexSKF("0a1BfF"), bytes);
}

TEST(HexText, OtherTextsAreRefusedOrCut)
{
    EXPECT_EQ(CardResultOf([] { StrToHexA("0G"); }), kCardWrongData);
    // The low byte of this character is 0x41, an "A", so it would pass if wide characters were cut
    // to bytes.
    EXPECT_EQ(CardResultOf([] { StrToHexW(u"0\u0141"); }), kCardWrongData);
    EXPECT_EQ(CardResultOf([] { StrToHexA("012"); }), kCardInvalidArgument);
    // Stops at the first pair that isn't hexadecimal and keeps those before it; an odd length
    // gives nothing at all.
    EXPECT_EQ(IN_StrToHexSKF("12x4"), SecretBytes{0x12});
    EXPECT_EQ(IN_StrToHexSKF("123"), SecretBytes());
}

TEST(HexText, NumbersBeginWithTheirMostSignificantByte)
{
    const uint32_t numbers[] = {0x01020304, 0xF0000000};
    // The 2 counts numbers, not bytes, so eight bytes come out.
    SecretBytes bytes = Int2CharLittle(numbers, 2);
    EXPECT_EQ(HexToStrA(bytes), "01020304F0000000");
    Reverse(bytes.data(), bytes.size());
    EXPECT_EQ(HexToStrA(bytes), "000000F004030201");
}

} // namespace

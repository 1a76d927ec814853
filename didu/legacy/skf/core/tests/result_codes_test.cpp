#include "didu/legacy/skf/core/result_codes.h"

#include <gmock/gmock.h>

namespace
{

TEST(ResultCodes, FollowTheCardsCodes)
{
    const struct
    {
        uint32_t card;
        ULONG code;
    } cases[] = {{0, SAR_OK},
                 {0x0F000001, SAR_INVALIDPARAMERR},
                 {0x0F000002, SAR_UNKNOWNERR},
                 {0x0F00000B, SAR_FAIL},
                 {0x0F00000E, SAR_DEVICE_REMOVED},
                 {0x0F000010, SAR_UNKNOWNERR},
                 {0x0F000025, SAR_USER_NOT_LOGGED_IN},
                 {0x0F00002C, SAR_FILE_NOT_EXIST},
                 {0x0F000035, SAR_FAIL},
                 {0x0F000036, SAR_UNKNOWNERR},
                 {0x0FFF6A82, SAR_FAIL}, // only what the card functions know themselves is told
                 {SAR_INVALIDPARAMERR, SAR_UNKNOWNERR}};
    for (const auto &c : cases)
        EXPECT_EQ(IN_ConvertErrCode(c.card), c.code) << std::hex << c.card;
}

TEST(ResultCodes, FollowStatusWords)
{
    EXPECT_EQ(IN_COSStateConvert(0x9000), SAR_OK);
    EXPECT_EQ(IN_COSStateConvert(0x6982), SAR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(IN_COSStateConvert(0x6A82), SAR_FILE_NOT_EXIST);
    EXPECT_EQ(IN_COSStateConvert(0x6A84), SAR_NO_ROOM);
    EXPECT_EQ(IN_COSStateConvert(0x6A80), SAR_FAIL);
}

} // namespace

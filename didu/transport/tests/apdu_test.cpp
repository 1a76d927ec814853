#include "didu/shared/sar_codes.h"
#include "didu/transport/keylink.h"

#include <gtest/gtest.h>
#include <vector>

TEST(Apdu, ChoosesTheFormThatTheLengthsNeed)
{
    struct
    {
        size_t payload, expected;
        std::vector<uint8_t> head, tail; // around the payload
    } const cases[] = {
        {0, 0, {0x80, 0x07, 0x20, 0}, {}},
        {0, 1, {0x80, 0x07, 0x20, 0}, {1}},
        {0, 256, {0x80, 0x07, 0x20, 0}, {0}},
        {0, 257, {0x80, 0x07, 0x20, 0}, {0, 1, 1}},
        {3, 0, {0x80, 0x07, 0x20, 0, 3}, {}},
        {255, 256, {0x80, 0x07, 0x20, 0, 255}, {0}},
        {3, 257, {0x80, 0x07, 0x20, 0, 0, 0, 3}, {1, 1}},
        {256, 0, {0x80, 0x07, 0x20, 0, 0, 1, 0}, {}},
        {65535, 65535, {0x80, 0x07, 0x20, 0, 0, 255, 255}, {255, 255}},
    };
    for (const auto &one : cases) {
        const std::vector<uint8_t> payload(one.payload, 0xAB);
        std::vector<uint8_t> expected = one.head;
        expected.insert(expected.end(), payload.begin(), payload.end());
        expected.insert(expected.end(), one.tail.begin(), one.tail.end());

        std::vector<uint8_t> command(expected.size());
        size_t length = command.size();
        EXPECT_EQ(apdu_build_command(0x0720, payload.data(), one.payload, one.expected,
                                     command.data(), &length),
                  0);
        EXPECT_EQ(command, expected) << one.payload << " " << one.expected;
        EXPECT_EQ(length, expected.size());
        --length;
        EXPECT_EQ(apdu_build_command(0x0720, payload.data(), one.payload, one.expected,
                                     command.data(), &length),
                  -1);
    }
    uint8_t command[8];
    size_t length = sizeof command;
    EXPECT_EQ(apdu_build_command(0x0720, nullptr, 0, 65536, command, &length), -1);
}

TEST(Apdu, CopiesNoMoreThanThereIsRoomFor)
{
    const uint8_t response[] = {1, 2, 3, 4, 0x65, 0x23};
    uint8_t data[4] = {};
    size_t length = 2;
    uint32_t code = 0;
    EXPECT_EQ(apdu_parse_response(response, sizeof response, data, &length, &code), 0);
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(data[1], 2);
    EXPECT_EQ(data[2], 0);
    EXPECT_EQ(code, uint32_t{SAR_DEVICE_REMOVED});
    EXPECT_EQ(apdu_parse_response(response, 1, data, &length, &code), -1);
}

TEST(Apdu, TellsResultsFromStatusWords)
{
    const std::pair<uint16_t, uint32_t> cases[] = {
        {0x9000, SAR_OK},   {0x63C2, SAR_PIN_INCORRECT}, {0x652D, SAR_USER_NOT_LOGGED_IN},
        {0x6500, SAR_FAIL}, {0x63D0, SAR_FAIL},          {0x6A82, SAR_FAIL},
    };
    for (const auto &[status, result] : cases)
        EXPECT_EQ(apdu_sw_to_sar(status), result) << std::hex << status;
}

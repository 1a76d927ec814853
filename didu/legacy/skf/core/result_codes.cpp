#include "didu/legacy/skf/core/result_codes.h"

#include "didu/legacy/skf/card/card_codes.h"

#include <cerrno>

namespace
{

struct Range
{
    uint32_t first, last;
    ULONG code;
};
constexpr Range kRanges[] = {
    {0x0F000001, 0x0F000001, SAR_INVALIDPARAMERR},
    {0x0F000002, 0x0F000002, SAR_UNKNOWNERR},
    {0x0F000003, 0x0F000003, SAR_MEMORYERR},
    {0x0F000004, 0x0F000004, SAR_BUFFER_TOO_SMALL},
    {0x0F000005, 0x0F000008, SAR_DEVICE_REMOVED},
    {0x0F000009, 0x0F000009, SAR_INDATAERR},
    {0x0F00000A, 0x0F00000A, SAR_INDATALENERR},
    {0x0F00000B, 0x0F00000B, SAR_FAIL},
    {0x0F00000C, 0x0F00000E, SAR_DEVICE_REMOVED},
    {0x0F00000F, 0x0F00001F, SAR_UNKNOWNERR},
    {0x0F000020, 0x0F000020, SAR_PIN_LEN_RANGE},
    {0x0F000021, 0x0F000021, SAR_PIN_INCORRECT},
    {0x0F000022, 0x0F000022, SAR_PIN_LOCKED},
    {0x0F000023, 0x0F000024, SAR_FAIL},
    {0x0F000025, 0x0F000026, SAR_USER_NOT_LOGGED_IN},
    {0x0F000027, 0x0F000027, SAR_FAIL},
    {0x0F000028, 0x0F000028, SAR_NOTSUPPORTYETERR},
    {0x0F000029, 0x0F000029, SAR_FAIL},
    {0x0F00002A, 0x0F00002A, SAR_NO_ROOM},
    {0x0F00002B, 0x0F00002B, SAR_FILE_ALREADY_EXIST},
    {0x0F00002C, 0x0F00002C, SAR_FILE_NOT_EXIST},
    {0x0F00002D, 0x0F00002D, SAR_UNKNOWNERR},
    {0x0F00002E, 0x0F000035, SAR_FAIL},
    // What the system says of a key that was pulled out
    {EIO, EIO, SAR_DEVICE_REMOVED},
    {ENXIO, ENXIO, SAR_DEVICE_REMOVED},
    {ENODEV, ENODEV, SAR_DEVICE_REMOVED},
};

} // namespace

ULONG IN_ConvertErrCode(uint32_t cardCode)
{
    if (cardCode == kCardDone)
        return SAR_OK;
    if ((cardCode & 0x0FFF0000) == kCardOtherStatus)
        return SAR_FAIL;
    for (const Range &range : kRanges)
        if (cardCode >= range.first && cardCode <= range.last)
            return range.code;
    return SAR_UNKNOWNERR;
}

ULONG IN_COSStateConvert(unsigned status)
{
    switch (status) {
    case 0x9000:
        return SAR_OK;
    case 0x6982:
        return SAR_USER_NOT_LOGGED_IN;
    case 0x6A82:
        return SAR_FILE_NOT_EXIST;
    case 0x6A84:
        return SAR_NO_ROOM;
    }
    return SAR_FAIL;
}

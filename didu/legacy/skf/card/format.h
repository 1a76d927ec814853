#pragma once

#include "didu/legacy/skf/card/token.h"

// Makes the files on a blank key that everything else builds on. Refused when there are any.
struct ZNCRYPT_FORMAT_INFO
{
    enum PinMode
    {
        UserOnly = 1,
        WithOfficer = 2
    };
    unsigned ulType = 1; // the lowest bit has to be set
    unsigned ulPinMode;
    // Each with 1 to 15 tries. They are only looked at: PINs come with the applications.
    const char *pszSOPin;
    unsigned ulSOPinTrials;
    const char *pszUserPin;
    unsigned ulUserPinTrials;
    // Selectors of HWGetPinRight; erasing is for 1, with an officer also for 2.
    unsigned ulCreateFileRightUnderRootDir, ulEraseDevRight;
};
void ZNCryptFormatDev(const Token &token, const ZNCRYPT_FORMAT_INFO &info);

#include "didu/legacy/skf/card/format.h"

#include "didu/legacy/ciphers/key_secrets.h"
#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/directory_commands.h"
#include "didu/legacy/skf/card/file_commands.h"

namespace
{

constexpr unsigned kMostTries = 15;
constexpr char kLabel[] = "MY_TOKEN";

constexpr uint8_t kDeviceKeyRight = 0x10; // for whoever has proven the device key
constexpr CardFile kKeys = {0xF001, CardFileType::KeyRecords, 8, 0, kDeviceKeyRight, 0};
constexpr CardFile kPins = {0xF003, CardFileType::PinRecords, 8, 0, 0x01, 0};
constexpr CardFile kCommon = {0x4F01, CardFileType::OfCard, 1096, 0, 0x01, 0x01};

void Require(bool condition)
{
    if (!condition)
        throw CardError{kCardInvalidArgument};
}

bool IsPin(const char *pin, unsigned tries)
{
    return pin && tries >= 1 && tries <= kMostTries;
}

// What all keys know at first, unless the settings have another.
SecretBytes FirstDeviceKey()
{
    SecretBytes key(16);
    if (!ReadKeySecret("device_key", key.data(), key.size()))
        key = ByteView("7390215473902154", 16).Copy();
    return key;
}

void MakeFiles(const Token &token, const ZNCRYPT_FORMAT_INFO &info)
{
    ZNCryptCreateDir(token, {kMasterFile, CardDirectory::Master, info.ulCreateFileRightUnderRootDir,
                             info.ulEraseDevRight});
    IN_CreateFile(token, kKeys);
    IN_CreateFile(token, kPins);
    ZNCryptWriteDefExternKey(token, FirstDeviceKey());
    ZNCryptCreateFile(token, kCommon);
    ZNCryptSetLabel(token, kLabel);
    HWActiveCard(token);
}

} // namespace

void ZNCryptFormatDev(const Token &token, const ZNCRYPT_FORMAT_INFO &info)
{
    const bool hasOfficer = info.ulPinMode == ZNCRYPT_FORMAT_INFO::WithOfficer;
    Require((info.ulType & 1) && (hasOfficer || info.ulPinMode == ZNCRYPT_FORMAT_INFO::UserOnly));
    Require(!hasOfficer || IsPin(info.pszSOPin, info.ulSOPinTrials));
    Require(IsPin(info.pszUserPin, info.ulUserPinTrials));
    ZNCryptGetSerial(token); // only a sound key has one
    const uint32_t found = CardResultOf([&] { SelectDirectory(token, kMasterFile); });
    if (found == kCardDone)
        throw CardError{kCardFormattedBefore};
    if (!IsRefusal(found))
        throw CardError{found};
    Require(info.ulEraseDevRight == 1 || (hasOfficer && info.ulEraseDevRight == 2));

    try {
        MakeFiles(token, info);
    } catch (const CardError &) {
        // A key that has only some of them could never be formatted again. Nobody else's are
        // deleted.
        if (found == kCardNoFile)
            CardResultOf([&] { ZNCryptDeleteDir(token, kMasterFile); });
        throw;
    }
}

#include "didu/legacy/ciphers/pin_proof.h"
#include "didu/legacy/hafs/layout.h"
#include "didu/legacy/transport/didu_sc.h"
#include "didu/shared/hafs_codes.h"

#include <cstdio>
#include <cstring>
#include <string>

// A DIduSC.dll for trials: one key, whose flash memory is a file that DIDU_TRIAL_FLASH names. Its
// PIN is "12345678".

namespace
{

constexpr char kName[] = "DUDAZI  MSCA01";
constexpr char kPin[] = "12345678";
constexpr uint32_t kSectors = 1 << 18;
constexpr int kHandle = 7;

bool g_isOpen = false; // the hidden area
uint8_t g_challenge[kPinChallenge];

bool Move(uint64_t sector, uint8_t *data, size_t length, bool writes)
{
    FILE *file = fopen(getenv("DIDU_TRIAL_FLASH"), "r+b");
    if (!file)
        return false;
    _fseeki64(file, static_cast<long long>(sector * kSector), SEEK_SET);
    memset(data, 0, writes ? 0 : length); // what was never written
    const size_t moved = writes ? fwrite(data, 1, length, file) : fread(data, 1, length, file);
    return fclose(file) == 0 && (!writes || moved == length);
}

unsigned long Verify(const uint8_t *proof)
{
    PinKeys keys;
    uint8_t expected[16];
    DerivePinKeys(kPin, strlen(kPin), g_challenge, keys);
    g_isOpen = MakePinProof(keys, expected) && memcmp(proof, expected, sizeof expected) == 0;
    return g_isOpen ? 0x9000 : 0x63C4;
}

unsigned long Answer(const uint8_t *command, size_t length, std::string &answer)
{
    const std::string head(reinterpret_cast<const char *>(command), 3);
    if (head == std::string("\x80\xE2\x08", 3)) {
        answer = std::string("\x20ZENTRO\0\0", 9) + std::string(24, '\0');
    } else if (head == std::string("\x80\xE2\x07", 3)) {
        answer = "\x01\x02\x03\x04\x05\x06\x07\x08";
    } else if (head == std::string("\x80\xE2\x05", 3)) {
        answer = {0, static_cast<char>(g_isOpen)};
    } else if (head == std::string("\x80\xE2\x06", 3)) {
        g_isOpen = false;
    } else if (head == std::string("\x80\xE2\x0C", 3)) {
        answer = {0, static_cast<char>(kSectors >> 16), static_cast<char>(kSectors >> 8), 0, 16, 0};
    } else if (head == std::string("\x00\x84\x00", 3)) {
        for (uint8_t &byte : g_challenge)
            byte = static_cast<uint8_t>(byte * 5 + 17);
        answer.assign(reinterpret_cast<const char *>(g_challenge), sizeof g_challenge);
    } else if (head == std::string("\x00\x20\x02", 3) && length == 23) {
        return Verify(command + 7);
    } else {
        return 0x6D00;
    }
    return 0x9000;
}

} // namespace

unsigned long DIduSCListDevs(char *pszDrives, unsigned long *pulDrivesLen,
                             unsigned long *pulDriveNum)
{
    memcpy(pszDrives, kName, sizeof kName);
    pszDrives[sizeof kName] = 0;
    *pulDrivesLen = sizeof kName + 1;
    *pulDriveNum = 1;
    return 0;
}

unsigned long DIduSCConnectDev(char *pszDevice, int *phDevice)
{
    *phDevice = kHandle;
    return strcmp(pszDevice, kName) == 0 ? HAFS_SUCCESS : HAFS_OUT_OF_MEMORY;
}

unsigned long DIduSCDisconnectDev(int)
{
    return 0;
}

unsigned long DIduSCTransmit(int, unsigned char *pbCommand, unsigned long ulCommandLen,
                             unsigned long, unsigned char *pbOutData, unsigned long *pulOutDataLen,
                             unsigned long *pulCosStatus)
{
    std::string answer;
    *pulCosStatus = Answer(pbCommand, ulCommandLen, answer);
    memcpy(pbOutData, answer.data(), answer.size());
    *pulOutDataLen = static_cast<unsigned long>(answer.size());
    return 0;
}

unsigned long DIduSCTransmitEx(int, unsigned char *, unsigned long, unsigned long, unsigned char *,
                               unsigned long *)
{
    return HAFS_NOT_SUPPORTED;
}

unsigned long DIduSCResetCard(int, unsigned char *, unsigned long *)
{
    return 0;
}

unsigned long DIduSCBeginTransaction(int)
{
    return 0;
}

unsigned long DIduSCEndTransaction(int)
{
    return 0;
}

unsigned long DIduHAReadData(int, unsigned long ulPageIndex, unsigned long ulReadLen,
                             unsigned char *pbOutData, unsigned long *pulOutDataLen)
{
    *pulOutDataLen = ulReadLen;
    return g_isOpen && Move(ulPageIndex, pbOutData, ulReadLen, false) ? HAFS_SUCCESS
                                                                      : HAFS_DEV_OP_ERROR;
}

unsigned long DIduHAWriteData(int, unsigned long ulPageIndex, unsigned char *pbInData,
                              unsigned long ulInDataLen)
{
    return g_isOpen && Move(ulPageIndex, pbInData, ulInDataLen, true) ? HAFS_SUCCESS
                                                                      : HAFS_DEV_OP_ERROR;
}

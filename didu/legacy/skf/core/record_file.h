#pragma once

#include "didu/legacy/skf/card/token.h"

#include <array>
#include <string>

// The card knows nothing of containers and named files: each application has a file that lists
// them, which begins with a record of the application and goes on with 24 slots. Numbers are
// little-endian.

#pragma pack(push, 1)

struct SKF_APP_CTX
{
    uint8_t bNameLen;
    char bName[64];
    uint8_t bAdminPinID, bUserPinID;
    uint8_t ulMaxConNum;
    uint16_t ulConAddrArray[12]; // where the slots of containers begin; 0: a free entry
    uint8_t bCreateDelRigth;
    uint8_t bReserved[3];
};

// Numbers of card files, 0 where there is none
struct SKF_KEY_FILES
{
    uint16_t ulPubFileID, ulPriFileID, ulCertFileID;
};

enum ContainerType : uint8_t
{
    kNoKeys = 0,
    kSm2Keys = 1,
    kRsa1024Keys = 2,
    kRsa2048Keys = 4,
    kSm9Keys = 8
};

struct SKF_CON_CTX
{
    uint8_t bCtxType; // 1
    uint8_t bNameLen;
    char bName[64];
    SKF_KEY_FILES sign, exchange;
    uint8_t bConType;
    uint8_t bReserved;

    SKF_KEY_FILES &Files(bool isSignature) { return isSignature ? sign : exchange; }
};

struct SKF_FILE_CTX
{
    uint8_t bCtxType; // 2
    uint8_t bNameLen;
    char bName[32];
    uint16_t ulFileID;
    uint16_t ulFileSize;
    uint8_t bReadRights, bWriteRights; // as callers know them
    uint16_t ulCtxAddr;
    uint8_t bReserved[38];
};

#pragma pack(pop)

constexpr size_t kLongestContainerName = 64, kLongestFileName = 32, kLongestApplicationName = 64;

// A key has room for three applications; everything else follows from the place.
struct ApplicationPlace
{
    uint16_t id;       // of the application and of its record file
    uint16_t pins;     // the administrator's and the user's
    uint8_t userRight; // what these PINs give
    uint8_t administratorRight;
};
constexpr ApplicationPlace kApplicationPlaces[] = {
    {0x9100, 0x0201, 0x01, 0x30}, {0x9200, 0x0403, 0x02, 0x50}, {0x9300, 0x0605, 0x04, 0x90}};
const ApplicationPlace &IN_GetPinIDAndRight(uint16_t application); // SAR_INVALIDPARAMERR

// The record file of the current application, as it was when this was made and what was written by
// it since. Containers are known by their entry, files by their slot.
class RecordFile
{
public:
    static constexpr unsigned kContainers = 12, kFiles = 12, kSlots = 24;
    static constexpr size_t kHeader = 96, kSlot = 80, kSize = kHeader + kSlots * kSlot;

    explicit RecordFile(const Token &token);

    // A new one; the card file must have been created.
    static void Write(const Token &token, const SKF_APP_CTX &application);

    std::string ApplicationName() const;
    const SKF_APP_CTX &Application() const { return m_application; }

    // The number behind the last one when there is none of that name.
    unsigned FindContainer(const std::string &name) const;
    unsigned FindFile(const std::string &name) const;

    bool HasContainer(unsigned entry) const; // a sound one
    bool HasFile(unsigned slot) const;
    SKF_CON_CTX Container(unsigned entry) const;
    SKF_FILE_CTX File(unsigned slot) const;
    std::vector<std::string> ContainerNames() const;
    std::vector<std::string> FileNames() const;

    // Each change is on the key when it returns, or not at all.
    unsigned AddContainer(const std::string &name); // SAR_NO_ROOM
    void SetContainer(unsigned entry, const SKF_CON_CTX &record);
    void RemoveContainer(unsigned entry);
    unsigned FreeFileSlot() const; // SAR_NO_ROOM
    void SetFile(unsigned slot, const SKF_FILE_CTX &record);
    void RemoveFile(unsigned slot);

private:
    using Slot = std::array<uint8_t, kSlot>;

    unsigned SlotOf(unsigned entry) const; // of a container; kSlots when it has none
    unsigned FreeSlot(uint8_t type, unsigned most) const;
    void WriteApplication(const SKF_APP_CTX &changed);
    void WriteSlot(unsigned slot, const Slot &changed);

    const Token *m_token;
    SKF_APP_CTX m_application;
    std::array<Slot, kSlots> m_slots;
};

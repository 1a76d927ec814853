#pragma once

#include "didu/legacy/skf/card/token.h"

#include <optional>

// Directories on the card: the master file, which holds everything, and one for each application.

constexpr uint16_t kMasterFile = 0x3F00;

// Who may do something in a directory, or with a PIN, as those who make them say it: a number from
// 0 to 4, for which the card has a byte. There is none for 3.
uint8_t HWGetPinRight(unsigned selector);

struct CardDirectory
{
    enum Kind : uint8_t
    {
        Master = 0x38,
        Application = 0x39
    };
    uint16_t id;
    Kind kind;
    unsigned createRight, deleteRight; // selectors
    std::string name = {};             // up to 16 characters, or none
};

void SelectDirectory(const Token &token, uint16_t id);
void ZNCryptCreateDir(const Token &token, const CardDirectory &directory);
void ZNCryptDeleteDir(const Token &token, uint16_t id);

enum class CardEntry
{
    MasterFile = 1,
    Directory = 2,
    File = 3 // of the current application
};
struct CardAttributes
{
    uint8_t type;
    uint8_t writeRight; // of directories: to create something in them
    uint8_t deleteRight;
    uint8_t readRight; // only of files, as the size
    size_t size;
};
// Nothing when it isn't there.
std::optional<CardAttributes> ZNCryptGetFileAttr(const Token &token, CardEntry kind, uint16_t id);

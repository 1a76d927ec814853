#pragma once

#include "didu/legacy/skf/card/token.h"

// Files and applications on the card. A file belongs to the application that was chosen by
// SetAppInfo; selecting or creating one makes it the current file, which is read and written.

enum class CardFileType : uint8_t
{
    Data = 0,
    OfCard = 1,     // these three belong to the card, not to an application
    KeyRecords = 4, // 40 bytes each
    PinRecords = 5,
    SymmetricKey = 9,
    RsaPublic = 10,
    RsaPrivate = 11,
    Sm2Public = 17,
    Sm2Private = 18,
    Sm9Public = 0x13,
    Sm9Private = 0x14
};

// Each right is made of the bits that must be given.
struct CardFile
{
    uint16_t id;
    CardFileType type;
    size_t size;                                // below 65536; or the number of records
    uint8_t readRight, writeRight, deleteRight; // reading is using for private keys
};

void ZNCryptSelectFile(const Token &token, uint16_t id);
// The numbers of the card's own files begin here. Only the second makes such files.
constexpr uint16_t kFirstOfCard = 0xF000;
void ZNCryptCreateFile(const Token &token, const CardFile &file);
void IN_CreateFile(const Token &token, const CardFile &file);
void ZNCryptDeleteFile(const Token &token, uint16_t id);
// Ends well when the file is gone, also when it was never there.
void MakeSureItIsGone(const Token &token, uint16_t id);
// Ends early where the file ends.
SecretBytes ZNCryptReadFile(const Token &token, size_t offset, size_t length);
void ZNCryptWriteFile(const Token &token, size_t offset, const ByteView &data);

// Of a file that isn't selected yet: the whole of it.
SecretBytes ZNCryptReadCert(const Token &token, uint16_t id);
size_t CertificateLength(const Token &token, uint16_t id);

struct CardApplication
{
    uint16_t id;
    std::string name;
};
std::vector<CardApplication> ZNCryptEnumApp(const Token &token);

struct NewPin
{
    const char *text;
    unsigned tries;
    uint8_t right; // what it gives
};
// The application that was chosen by SetAppInfo, which isn't there yet.
void ZNCryptCreateApp(const Token &token, const std::string &name, const NewPin &administrator,
                      const NewPin &user, uint8_t createRight);
void ZNCryptOpenApp(const Token &token, const std::string &name); // refused when there is none
void ZNCryptDelApp(const Token &token, const std::string &name);

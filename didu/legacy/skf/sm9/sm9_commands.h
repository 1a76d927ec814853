#pragma once

#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/crypto/algorithms.h"

// What the functions of SM9 have in common. The card computes everything; here its commands are put
// together. Points of the first group are x and y, 32 bytes each; those of the second have twice as
// much.

constexpr ULONG kLongestUserId = 256;
constexpr ULONG kLongestSm9Text = 860;
constexpr size_t kSm9Point = 64, kSm9Signature = 96;

// All containers of an application share its two master public keys.
struct MasterKeyKind
{
    uint16_t file; // behind the application's number
    uint8_t fileTag, elementTag;
    size_t length;
};
constexpr MasterKeyKind kSigningMaster = {7, 0x51, 0x31, 128};
constexpr MasterKeyKind kEncryptionMaster = {8, 0x50, 0x32, 64};

ByteView PointOf(const SM9SIGNMASTPUBLICKEYBLOB &key);
ByteView PointOf(const SM9ENCMASTPUBLICKEYBLOB &key);
void FillPoint(SM9ENCMASTPUBLICKEYBLOB &key, const ByteView &point);

// Point, digest and text, as the card wants them
SecretBytes CipherBytes(const SM9CIPHERBLOB &cipher);

// The key in a file's content or in an answer; SAR_KEYNOTFOUNTERR when there is none.
SecretBytes MasterKeyIn(const SecretBytes &content, const MasterKeyKind &kind);

// Files of a container's keys, behind its base; each has another one with the user's identity next
// to it.
enum class UserKeyFile : uint16_t
{
    Signature = 2,
    Encryption = 5,
    Agreement = 10
};
SecretBytes ReadUserId(const Token &token, uint16_t base, UserKeyFile key);

size_t Sm9KeyLength(const CipherChoice &choice); // of session keys

// Elements that many commands have
Apdu Sm9Command(uint32_t head, const Token &token); // begins with the application
void AppendKeyLength(Apdu &command, size_t length); // of the session key to be made
void AppendMaster(Apdu &command, const Token &token, const SM9ENCMASTPUBLICKEYBLOB *key);

// The whole command; SAR_INVALIDPARAMERR when it is longer than these may be.
SecretBytes WholeSm9(const Apdu &command);
// Its answer; SAR_FAIL for one that is shorter than that.
SecretBytes AskSm9(const Token &token, const Apdu &command, size_t shortestAnswer);

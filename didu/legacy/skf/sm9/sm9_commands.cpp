#include "didu/legacy/skf/sm9/sm9_commands.h"

#include "didu/legacy/skf/card/file_commands.h"

#include <algorithm>
#include <cstddef>

namespace
{

constexpr size_t kLongestCommand = 1024;
constexpr size_t kMoreThanUserId = 272;

} // namespace

// The parts of a point follow each other in the records.
ByteView PointOf(const SM9SIGNMASTPUBLICKEYBLOB &key)
{
    return {reinterpret_cast<const BYTE *>(&key) +
                offsetof(SM9SIGNMASTPUBLICKEYBLOB, cbXACoordinate),
            kSigningMaster.length};
}

ByteView PointOf(const SM9ENCMASTPUBLICKEYBLOB &key)
{
    return {reinterpret_cast<const BYTE *>(&key) + offsetof(SM9ENCMASTPUBLICKEYBLOB, cbXCoordinate),
            kSm9Point};
}

void FillPoint(SM9ENCMASTPUBLICKEYBLOB &key, const ByteView &point)
{
    std::copy_n(point.data, sizeof key.cbXCoordinate, key.cbXCoordinate);
    std::copy_n(point.From(sizeof key.cbXCoordinate).data, sizeof key.cbYCoordinate,
                key.cbYCoordinate);
}

SecretBytes CipherBytes(const SM9CIPHERBLOB &cipher)
{
    Require(cipher.ulC2Len <= kLongestSm9Text);
    SecretBytes bytes = ByteView(cipher.cbXCoordinate).Copy();
    Append(bytes, cipher.cbYCoordinate);
    Append(bytes, cipher.cbC3);
    Append(bytes, {cipher.cbC2, cipher.ulC2Len});
    return bytes;
}

SecretBytes MasterKeyIn(const SecretBytes &content, const MasterKeyKind &kind)
{
    const uint8_t header[] = {kind.fileTag, 0, static_cast<uint8_t>(kind.length + 1), 0x04};
    Require(content.size() >= sizeof header + kind.length &&
                ByteView(content).First(sizeof header) == ByteView(header),
            SAR_KEYNOTFOUNTERR);
    return ByteView(content).From(sizeof header).First(kind.length).Copy();
}

SecretBytes ReadUserId(const Token &token, uint16_t base, UserKeyFile key)
{
    ZNCryptSelectFile(token, static_cast<uint16_t>(base + static_cast<uint16_t>(key) + 1));
    SecretBytes id = ZNCryptReadFile(token, 0, kMoreThanUserId);
    Require(id.size() <= kLongestUserId, SAR_UNKNOWNERR);
    return id;
}

size_t Sm9KeyLength(const CipherChoice &choice)
{
    return choice.algorithm == kTokenAes256 ? 32 : 16;
}

Apdu Sm9Command(uint32_t head, const Token &token)
{
    return std::move(Apdu(head).Byte(0x54).Short(token.Application()));
}

void AppendKeyLength(Apdu &command, size_t length)
{
    command.Byte(0x2F).Short(static_cast<unsigned>(length));
}

void AppendMaster(Apdu &command, const Token &token, const SM9ENCMASTPUBLICKEYBLOB *key)
{
    if (key)
        command.Element(kEncryptionMaster.elementTag, PointOf(*key));
    else
        command.Byte(0x04).Short(token.Application() + kEncryptionMaster.file);
}

SecretBytes WholeSm9(const Apdu &command)
{
    SecretBytes whole = command.WithLongLength();
    Require(whole.size() <= kLongestCommand);
    return whole;
}

SecretBytes AskSm9(const Token &token, const Apdu &command, size_t shortestAnswer)
{
    SecretBytes answer = token.Ask(WholeSm9(command));
    Require(answer.size() >= shortestAnswer, SAR_FAIL);
    return answer;
}

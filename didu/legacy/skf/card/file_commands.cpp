#include "didu/legacy/skf/card/file_commands.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kEndOfOffsets = 0x10000;
constexpr size_t kLargeFile = 16384; // creating one takes long
constexpr size_t kRecord = 40;
constexpr size_t kApplicationRecord = 67, kApplicationName = 64;

Apdu OfApplication(const Token &token, uint32_t head)
{
    return std::move(Apdu(head).Short(token.Application()));
}

uint32_t At(uint32_t head, size_t offset)
{
    if (offset >= kEndOfOffsets)
        throw CardError{kCardInvalidArgument};
    return head | static_cast<uint32_t>(offset);
}

SecretBytes Select(const Token &token, uint16_t id)
{
    return token.Ask(OfApplication(token, 0x00A40200).Short(id).WithShortLength(), Token::NoFile);
}

Apdu CommandToCreate(const Token &token, const CardFile &file)
{
    Apdu command(0x80E00000);
    command.Short(file.id).Byte(static_cast<unsigned>(file.type)).Byte(0);
    const auto size = static_cast<unsigned>(file.size);
    switch (file.type) {
    case CardFileType::OfCard:
        command.Short(size).Byte(file.writeRight).Short(0);
        break;
    case CardFileType::KeyRecords:
    case CardFileType::PinRecords:
        command.Byte(size).Byte(kRecord).Byte(file.writeRight).Short(0);
        break;
    default:
        command.Short(token.Application())
            .Short(size)
            .Byte(file.readRight)
            .Byte(file.writeRight)
            .Byte(file.deleteRight);
    }
    return command;
}

void Create(const Token &token, const CardFile &file)
{
    if (file.size >= kEndOfOffsets)
        throw CardError{kCardInvalidArgument};
    token.Ask(CommandToCreate(token, file).WithShortLength(),
              Token::NotLoggedIn | Token::NoRoom | Token::FileExists,
              file.type == CardFileType::Data && file.size > kLargeFile ? kScLong : kScNormal);
}

void AppendPin(Apdu &command, const Token &token, uint8_t number, uint8_t flag, const NewPin &pin)
{
    const size_t length = strlen(pin.text);
    command.Byte(number)
        .Byte(0x80)
        .Byte(0)
        .Byte(pin.right)
        .Byte(pin.right)
        .Byte(pin.tries << 4 | pin.tries)
        .Byte(flag)
        .Byte(static_cast<unsigned>(length))
        .Bytes({pin.text, length})
        .Short(token.Application());
}

void AskByName(const Token &token, uint32_t head, const std::string &name)
{
    token.Ask(Apdu(head).Bytes({name.data(), name.size()}).WithShortLength(), Token::NoFile);
}

} // namespace

void ZNCryptSelectFile(const Token &token, uint16_t id)
{
    Select(token, id);
}

void ZNCryptCreateFile(const Token &token, const CardFile &file)
{
    if (file.id == 0 || file.id >= kFirstOfCard)
        throw CardError{kCardInvalidArgument};
    Create(token, file);
}

void IN_CreateFile(const Token &token, const CardFile &file)
{
    if (file.id < kFirstOfCard)
        throw CardError{kCardInvalidArgument};
    Create(token, file);
}

void ZNCryptDeleteFile(const Token &token, uint16_t id)
{
    token.Ask(OfApplication(token, 0x000E0200).Short(id).WithShortLength());
}

void MakeSureItIsGone(const Token &token, uint16_t id)
{
    const auto remove = [&]() -> uint32_t {
        const uint32_t result = CardResultOf([&] { ZNCryptDeleteFile(token, id); });
        return result == kCardNoFile ? kCardDone : result;
    };
    if (remove() == kCardDone)
        return;
    // Maybe only the answer was lost.
    if (const uint32_t result = remove())
        throw CardError{result};
}

SecretBytes ZNCryptReadFile(const Token &token, size_t offset, size_t length)
{
    if (length == 0)
        throw CardError{kCardNothingToRead};
    SecretBytes data;
    data.reserve(length);
    while (data.size() < length) {
        const size_t piece = std::min(length - data.size(), token.Limits().data);
        const SecretBytes answer = token.Ask(
            Apdu(At(0x00B00000, offset + data.size())).WantingLong(piece), Token::NotLoggedIn);
        if (answer.size() > piece)
            throw CardError{kCardWrongAnswer};
        Append(data, answer);
        if (answer.size() < piece)
            break;
    }
    return data;
}

void ZNCryptWriteFile(const Token &token, size_t offset, const ByteView &data)
{
    if (data.size == 0)
        throw CardError{kCardInvalidArgument};
    At(0, offset + data.size - 1); // refuses before anything is written
    for (size_t done = 0; done < data.size;) {
        const size_t piece = std::min(data.size - done, token.Limits().fileWrite);
        token.Ask(Apdu(At(0x00D60000, offset + done))
                      .Bytes(data.From(done).First(piece))
                      .WithLongLength(),
                  Token::NotLoggedIn);
        done += piece;
    }
}

size_t CertificateLength(const Token &token, uint16_t id)
{
    const SecretBytes answer = Select(token, id);
    if (answer.size() < 6)
        throw CardError{kCardShortAttributes};
    return answer[4] * 256u + answer[5];
}

SecretBytes ZNCryptReadCert(const Token &token, uint16_t id)
{
    const size_t length = CertificateLength(token, id);
    SecretBytes certificate = ZNCryptReadFile(token, 0, length);
    if (certificate.size() < length)
        throw CardError{kCardShortCertificate};
    return certificate;
}

std::vector<CardApplication> ZNCryptEnumApp(const Token &token)
{
    const SecretBytes answer = token.Ask(Apdu(0x80210000).Wanting(0), 0);
    std::vector<CardApplication> applications;
    for (size_t at = 0; at + kApplicationRecord <= answer.size(); at += kApplicationRecord) {
        const uint8_t *record = &answer[at];
        if (record[2] <= kApplicationName)
            applications.push_back({static_cast<uint16_t>(record[0] << 8 | record[1]),
                                    {reinterpret_cast<const char *>(record) + 3, record[2]}});
    }
    return applications;
}

void ZNCryptCreateApp(const Token &token, const std::string &name, const NewPin &administrator,
                      const NewPin &user, uint8_t createRight)
{
    Apdu command = OfApplication(token, 0x80200000);
    command.Byte(createRight)
        .Byte(token.AdministratorPin())
        .Byte(token.UserPin())
        .Short(0)
        .Byte(static_cast<unsigned>(name.size()))
        .Bytes({name.data(), name.size()});
    AppendPin(command, token, token.AdministratorPin(), 1, administrator);
    AppendPin(command, token, token.UserPin(), 2, user);
    token.Ask(command.WithShortLength(), 0);
}

void ZNCryptOpenApp(const Token &token, const std::string &name)
{
    AskByName(token, 0x80230001, name);
}

void ZNCryptDelApp(const Token &token, const std::string &name)
{
    AskByName(token, 0x80220001, name);
}

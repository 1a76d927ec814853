#include "didu/legacy/skf/card/directory_commands.h"

#include "didu/legacy/skf/card/file_commands.h"

namespace
{

constexpr size_t kLongestName = 16, kAttributes = 18;

} // namespace

uint8_t HWGetPinRight(unsigned selector)
{
    switch (selector) {
    case 0:
        return 0x00;
    case 1:
        return 0x55;
    case 2:
        return 0x57;
    case 4:
        return 0xFF;
    }
    throw CardError{kCardInvalidArgument};
}

void SelectDirectory(const Token &token, uint16_t id)
{
    token.Ask(Apdu(0x00A40000).Short(id).WithShortLength(), Token::NoFile);
}

void ZNCryptCreateDir(const Token &token, const CardDirectory &directory)
{
    const uint8_t createRight = HWGetPinRight(directory.createRight);
    const uint8_t deleteRight = HWGetPinRight(directory.deleteRight);
    if (directory.name.size() > kLongestName)
        throw CardError{kCardInvalidArgument};
    token.Ask(Apdu(0x80E00000)
                  .Short(directory.id)
                  .Byte(directory.kind)
                  .Short(0)
                  .Byte(createRight)
                  .Byte(deleteRight)
                  .Bytes({directory.name.data(), directory.name.size()})
                  .WithShortLength(),
              Token::NotLoggedIn | Token::NoRoom | Token::FileExists);
}

void ZNCryptDeleteDir(const Token &token, uint16_t id)
{
    token.Ask(Apdu(0x000E0000).Short(token.Application()).Short(id).WithShortLength());
}

std::optional<CardAttributes> ZNCryptGetFileAttr(const Token &token, CardEntry kind, uint16_t id)
{
    if (kind != CardEntry::MasterFile && (id == 0 || id >= kFirstOfCard))
        throw CardError{kCardInvalidArgument};
    const uint32_t head = kind == CardEntry::File ? 0x00A40200 : 0x00A40000;
    SecretBytes answer;
    const uint32_t result = CardResultOf([&] {
        answer = token.Ask(Apdu(head).Short(token.Application()).Short(id).WithShortLength(),
                           Token::NoFile);
    });
    if (result == kCardNoFile)
        return std::nullopt;
    if (result != kCardDone)
        throw CardError{result};
    if (answer.size() < kAttributes)
        throw CardError{kCardShortAttributes};
    CardAttributes attributes{answer[8], answer[12], answer[13], 0, 0};
    if (kind == CardEntry::File) {
        attributes.readRight = answer[11];
        attributes.size = answer[4] * 256u + answer[5];
    }
    return attributes;
}

#include "didu/legacy/skf/card/hex_text.h"

#include "didu/legacy/skf/card/card_codes.h"

#include <algorithm>

namespace
{

template <typename Text>
Text ToText(const ByteView &bytes, const char *digits)
{
    Text text;
    text.reserve(2 * bytes.size);
    for (const uint8_t byte : bytes) {
        text.push_back(static_cast<typename Text::value_type>(digits[byte >> 4]));
        text.push_back(static_cast<typename Text::value_type>(digits[byte & 15]));
    }
    return text;
}

int DigitOf(char16_t character)
{
    if (character >= '0' && character <= '9')
        return character - '0';
    const int letter = character | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Up to the first pair that is none.
template <typename Text>
SecretBytes PairsIn(const Text &text)
{
    SecretBytes bytes;
    for (size_t at = 0; at + 1 < text.size(); at += 2) {
        const int high = DigitOf(static_cast<char16_t>(text[at]));
        const int low = DigitOf(static_cast<char16_t>(text[at + 1]));
        if (high < 0 || low < 0)
            break;
        bytes.push_back(static_cast<uint8_t>(high << 4 | low));
    }
    return bytes;
}

template <typename Text>
SecretBytes AllPairsIn(const Text &text)
{
    if (text.size() % 2 != 0)
        throw CardError{kCardInvalidArgument};
    SecretBytes bytes = PairsIn(text);
    if (bytes.size() != text.size() / 2)
        throw CardError{kCardWrongData};
    return bytes;
}

} // namespace

std::string HexToStrA(const ByteView &bytes)
{
    return ToText<std::string>(bytes, "0123456789ABCDEF");
}

std::u16string HexToStrW(const ByteView &bytes)
{
    return ToText<std::u16string>(bytes, "0123456789ABCDEF");
}

std::string IN_HexToStrSKF_LowerCase(const ByteView &bytes)
{
    return ToText<std::string>(bytes, "0123456789abcdef");
}

SecretBytes StrToHexA(const std::string &text)
{
    return AllPairsIn(text);
}

SecretBytes StrToHexW(const std::u16string &text)
{
    return AllPairsIn(text);
}

SecretBytes IN_StrToHexSKF(const std::string &text)
{
    return text.size() % 2 == 0 ? PairsIn(text) : SecretBytes();
}

void Reverse(uint8_t *bytes, size_t length)
{
    std::reverse(bytes, bytes + length);
}

SecretBytes Int2CharLittle(const uint32_t *numbers, size_t count)
{
    SecretBytes bytes;
    for (const uint32_t *number = numbers; number < numbers + count; ++number)
        for (const int shift : {24, 16, 8, 0})
            bytes.push_back(static_cast<uint8_t>(*number >> shift));
    return bytes;
}

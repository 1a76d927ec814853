#include "face/framework/base64/base64_utl.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

namespace
{

constexpr char base64_charset[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr size_t kLineLength = 76;
constexpr size_t kSpare = 16; // for what stands behind the data

constexpr std::array<unsigned char, 256> MakeValues()
{
    std::array<unsigned char, 256> values{};
    for (unsigned char i = 0; i < 64; ++i)
        values[static_cast<unsigned char>(base64_charset[i])] = i;
    return values;
}

constexpr std::array<unsigned char, 256> kValues = MakeValues();

char _getBase64Char(unsigned char c)
{
    return base64_charset[c];
}

// 0 for whatever has no value.
unsigned char _getCharOfBase64(unsigned char c)
{
    return kValues[c];
}

bool IsCRLF(char x)
{
    return x == '\r' || x == '\n';
}

// The text behind the commas of "data:...,data:...,". Without a comma it stays whole, and the colon
// makes it fail.
std::string_view SkipDataUrls(std::string_view text)
{
    while (text.substr(0, 5) == "data:") {
        const size_t comma = text.find(',');
        if (comma == text.npos)
            break;
        text.remove_prefix(comma + 1);
    }
    return text;
}

std::string_view WithoutPadding(std::string_view text)
{
    return text.substr(0, text.find_last_not_of('=') + 1);
}

// Whether there are only characters of the alphabet before the padding.
bool checkbase64(std::string_view text)
{
    text = WithoutPadding(text);
    return std::all_of(text.begin(), text.end(), [](char c) {
        return _getBase64Char(_getCharOfBase64(static_cast<unsigned char>(c))) == c;
    });
}

// Gives the number of bytes.
size_t Decode(std::string_view data, unsigned char *output)
{
    const auto value = [data](size_t k) {
        return unsigned(_getCharOfBase64(static_cast<unsigned char>(data[k])));
    };
    unsigned char *const start = output;
    size_t i = 0;
    for (; i + 4 <= data.size(); i += 4) {
        const unsigned bits =
            value(i) << 18 | value(i + 1) << 12 | value(i + 2) << 6 | value(i + 3);
        *output++ = static_cast<unsigned char>(bits >> 16);
        *output++ = static_cast<unsigned char>(bits >> 8);
        *output++ = static_cast<unsigned char>(bits);
    }
    const size_t left = data.size() - i;
    if (left >= 2)
        *output++ = static_cast<unsigned char>(value(i) << 2 | value(i + 1) >> 4);
    if (left == 3)
        *output++ = static_cast<unsigned char>(value(i + 1) << 4 | value(i + 2) >> 2);
    return size_t(output - start);
}

} // namespace

bool CBase64Utl::Base64Encode(const unsigned char *input, size_t inlen, std::string &out)
{
    out.assign((inlen + 2) / 3 * 4, '=');
    char *text = out.data();
    size_t i = 0;
    for (; i + 3 <= inlen; i += 3) {
        const unsigned bits = unsigned(input[i]) << 16 | unsigned(input[i + 1]) << 8 | input[i + 2];
        *text++ = _getBase64Char(static_cast<unsigned char>(bits >> 18));
        *text++ = _getBase64Char(static_cast<unsigned char>(bits >> 12 & 63));
        *text++ = _getBase64Char(static_cast<unsigned char>(bits >> 6 & 63));
        *text++ = _getBase64Char(static_cast<unsigned char>(bits & 63));
    }
    if (i < inlen) {
        const unsigned second = i + 1 < inlen ? input[i + 1] : 0u;
        *text++ = _getBase64Char(static_cast<unsigned char>(input[i] >> 2));
        *text++ = _getBase64Char(static_cast<unsigned char>((input[i] & 3u) << 4 | second >> 4));
        if (i + 1 < inlen)
            *text++ = _getBase64Char(static_cast<unsigned char>((second & 15) << 2));
    }
    return true;
}

bool CBase64Utl::Base64Decode(const std::string &input, unsigned char *&output, uint32_t &outlen,
                              bool bImage)
{
    std::string_view text = SkipDataUrls(input);
    std::string joined;
    if (text.size() > kLineLength && IsCRLF(text[kLineLength])) {
        joined.reserve(text.size());
        std::remove_copy_if(text.begin(), text.end(), std::back_inserter(joined), IsCRLF);
        text = SkipDataUrls(joined);
    }
    if (text.empty() || text.size() % 4 != 0 || text.size() / 4 * 3 + kSpare > UINT32_MAX ||
        !checkbase64(text))
        return false;

    output = new unsigned char[text.size() / 4 * 3 + kSpare];
    outlen = uint32_t(Decode(WithoutPadding(text), output));
    if (bImage)
        memcpy(output + outlen, "\xFF\xD9", 2);
    else
        output[outlen] = 0;
    return true;
}

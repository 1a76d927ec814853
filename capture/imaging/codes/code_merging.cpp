#include "capture/imaging/codes/code_merging.h"

#include <algorithm>
#include <iconv.h>

namespace
{

bool IsQrCode(const std::string &name)
{
    return name.compare(0, 2, "QR") == 0;
}

// Symbologies that read some bars of a longer code as a code of their own.
bool MayBePart(const std::string &name)
{
    static const std::vector<std::string> names{"I2/5",  "ITF",   "Codabar", "EAN-8",
                                                "EAN-5", "EAN-2", "UPC-E"};
    return std::find(names.begin(), names.end(), name) != names.end();
}

std::string ToUtf8(const std::string &bytes, const char *characterSet)
{
    const iconv_t converter = iconv_open("UTF-8", characterSet);
    if (converter == iconv_t(-1))
        return {};
    std::string text(4 * bytes.size() + 4, '\0');
    char *input = const_cast<char *>(bytes.data()), *output = text.data();
    size_t left = bytes.size(), room = text.size();
    const bool isValid = iconv(converter, &input, &left, &output, &room) != size_t(-1);
    iconv_close(converter);
    text.resize(isValid ? text.size() - room : 0);
    return text;
}

// The outside library tells texts in UTF-8, ZBar the bytes of the code.
bool IsSameText(const std::string &text, const std::string &other)
{
    if (text == other)
        return true;
    const auto isPlain = [](const std::string &bytes) {
        return std::all_of(bytes.begin(), bytes.end(), [](char c) { return (c & 0x80) == 0; });
    };
    if (isPlain(text) || isPlain(other))
        return false;
    for (const char *characterSet : {"GB18030", "CP932", "ISO-8859-1"})
        if (ToUtf8(text, characterSet) == other || ToUtf8(other, characterSet) == text)
            return true;
    return false;
}

// Of two readings of the same bars only the longer one counts. A QR code may well hold the number
// of a bar code beside it.
bool IsPartOf(const std::string &name, const std::string &text, const std::string &otherName,
              const std::string &other)
{
    if (IsQrCode(name) != IsQrCode(otherName))
        return false;
    return IsSameText(text, other) || text == "0" + other || other == "0" + text ||
           (MayBePart(name) && other.find(text) != std::string::npos);
}

} // namespace

void AddUnseen(std::vector<std::string> &codes, const std::vector<ScannedCode> &found)
{
    for (const ScannedCode &code : found) {
        bool isKnown = false;
        for (size_t i = 0; i + 1 < codes.size() && !isKnown; i += 2)
            isKnown = IsPartOf(code.name, code.text, codes[i], codes[i + 1]);
        if (isKnown)
            continue;
        for (size_t i = 0; i + 1 < codes.size();) {
            if (IsPartOf(codes[i], codes[i + 1], code.name, code.text))
                codes.erase(codes.begin() + static_cast<std::ptrdiff_t>(i),
                            codes.begin() + static_cast<std::ptrdiff_t>(i) + 2);
            else
                i += 2;
        }
        Append(codes, {code});
    }
}

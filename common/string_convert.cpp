// The character-set conversions of CStringPro.
#include "common/string_pro.h"

#include <exception>
#include <iconv.h>

namespace
{

const char *CharacterSetName(unsigned int code)
{
    switch (code) {
    case CStringPro::kGbk:
        return "GBK";
    case CStringPro::kUtf8:
        return "UTF-8";
    case CStringPro::kWide:
        return "WCHAR_T";
    }
    return nullptr;
}

class Converter
{
public:
    Converter(const char *from, const char *to) : m_handle(iconv_open(to, from)) {}
    ~Converter()
    {
        if (IsOpen())
            iconv_close(m_handle);
    }
    Converter(const Converter &) = delete;
    Converter &operator=(const Converter &) = delete;

    bool IsOpen() const { return m_handle != iconv_t(-1); }
    bool Convert(const char *input, size_t length, char *output, size_t capacity)
    {
        return iconv(m_handle, const_cast<char **>(&input), &length, &output, &capacity) !=
               size_t(-1);
    }

private:
    iconv_t m_handle;
};

// Runs a conversion into a zeroed work buffer; the output gets the text up to its first zero.
template <typename Char, typename Convert>
int ConvertText(size_t capacity, std::basic_string<Char> &output, const Convert &convert)
{
    try {
        std::basic_string<Char> buffer(capacity, 0);
        const int result = convert(buffer.data(), capacity);
        if (result == CStringPro::kConverted)
            output = buffer.c_str();
        return result;
    } catch (const std::exception &) {
        return CStringPro::kConversionException;
    }
}

bool IsNarrow(unsigned int code)
{
    return code == CStringPro::kGbk || code == CStringPro::kUtf8;
}

} // namespace

int CStringPro::ConvertACP(const char *input, size_t length, char *output, const size_t &capacity,
                           unsigned int from, unsigned int to)
{
    const char *fromName = CharacterSetName(from);
    const char *toName = CharacterSetName(to);
    if (!fromName || !toName)
        return kUnknownCharacterSet;
    Converter converter(fromName, toName);
    if (!converter.IsOpen())
        return kUnknownCharacterSet;
    return converter.Convert(input, length, output, capacity) ? kConverted : kConversionFailed;
}

int CStringPro::ConvertWChar2Char(const wchar_t *input, size_t length, char *output,
                                  const size_t &capacity, unsigned int to)
{
    if (!IsNarrow(to))
        return kUnknownCharacterSet;
    return ConvertACP(reinterpret_cast<const char *>(input), length * sizeof(wchar_t), output,
                      capacity, kWide, to);
}

int CStringPro::ConvertChar2WChar(const char *input, size_t length, wchar_t *output,
                                  const size_t &capacity, unsigned int from)
{
    if (!IsNarrow(from))
        return kUnknownCharacterSet;
    return ConvertACP(input, length, reinterpret_cast<char *>(output), capacity * sizeof(wchar_t),
                      from, kWide);
}

int CStringPro::ConvertACP(const std::string &input, unsigned int from, std::string &output,
                           unsigned int to)
{
    return ConvertText(2 * input.size() + 1, output, [&](char *buffer, size_t capacity) {
        return ConvertACP(input.data(), input.size(), buffer, capacity, from, to);
    });
}

int CStringPro::Convertwstring2string(const std::wstring &input, std::string &output,
                                      unsigned int to)
{
    output.clear();
    return ConvertText(4 * input.size() + 1, output, [&](char *buffer, size_t capacity) {
        return ConvertWChar2Char(input.data(), input.size(), buffer, capacity, to);
    });
}

int CStringPro::Convertstring2wstring(const std::string &input, std::wstring &output,
                                      unsigned int from)
{
    output.clear();
    return ConvertText(input.size() + 1, output, [&](wchar_t *buffer, size_t capacity) {
        return ConvertChar2WChar(input.data(), input.size(), buffer, capacity, from);
    });
}

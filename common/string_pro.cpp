#include "common/string_pro.h"

#include <algorithm>
#include <cctype>
#include <type_traits>

// Every operation exists for narrow and wide texts. The templates below hold the one body, and the
// members at the end of the file name its two forms.
namespace
{

template <typename Char>
using Text = std::basic_string<Char>;

template <typename Char>
bool StartsWith(const Text<Char> &text, const Text<Char> &prefix)
{
    return text.compare(0, prefix.size(), prefix) == 0;
}

template <typename Char>
bool EndsWith(const Text<Char> &text, const Text<Char> &suffix)
{
    return suffix.size() <= text.size() &&
           text.compare(text.size() - suffix.size(), suffix.size(), suffix) == 0;
}

// The loops below end although a replacement may bring the pattern back: one that begins (or ends)
// with it would be found there for ever, so it is replaced once.
template <typename Char>
void ReplaceLeading(Text<Char> &text, const Text<Char> &pattern, const Text<Char> &replacement)
{
    while (StartsWith(text, pattern)) {
        text.replace(0, pattern.size(), replacement);
        if (StartsWith(replacement, pattern))
            return;
    }
}

template <typename Char>
void ReplaceTrailing(Text<Char> &text, const Text<Char> &pattern, const Text<Char> &replacement)
{
    while (EndsWith(text, pattern)) {
        text.replace(text.size() - pattern.size(), pattern.size(), replacement);
        if (EndsWith(replacement, pattern))
            return;
    }
}

// Matches that a replacement makes together with its surroundings are replaced too: "///" with "/"
// for "//" gives "/". Narrow texts look from the replacement on, wide ones from the start, which is
// safe as long as the text gets shorter.
template <typename Char>
void ReplaceAll(Text<Char> &text, const Text<Char> &pattern, const Text<Char> &replacement)
{
    const bool bringsPatternBack = replacement.find(pattern) != Text<Char>::npos;
    const bool fromStart = sizeof(Char) > 1 && replacement.size() < pattern.size();
    size_t from = 0;
    for (size_t at; (at = text.find(pattern, from)) != Text<Char>::npos;) {
        text.replace(at, pattern.size(), replacement);
        from = fromStart ? 0 : at + (bringsPatternBack ? replacement.size() : 0);
    }
}

template <typename Char>
Text<Char> Replace(const Text<Char> &source, const Text<Char> &pattern,
                   const Text<Char> &replacement, int mode, int count)
{
    Text<Char> text = source;
    if (source.empty() || pattern.empty())
        return text;
    switch (mode) {
    case 0:
        ReplaceLeading(text, pattern, replacement);
        break;
    case 1:
        ReplaceTrailing(text, pattern, replacement);
        break;
    case 2:
    case 3:
        for (int i = 0; i < count; ++i) {
            const size_t at = mode == 2 ? text.find(pattern) : text.rfind(pattern);
            if (at == Text<Char>::npos)
                break;
            text.replace(at, pattern.size(), replacement);
        }
        break;
    case 4:
        ReplaceAll(text, pattern, replacement);
        break;
    }
    return text;
}

template <typename Char>
Text<Char> Trim(Text<Char> text)
{
    for (const Char character : {' ', '\t', '\r', '\n'}) {
        text.erase(0, std::min(text.find_first_not_of(character), text.size()));
        text.erase(text.find_last_not_of(character) + 1);
    }
    return text;
}

template <typename Char>
Text<Char> ChangeCase(Text<Char> text, int (*change)(int))
{
    for (Char &character : text) {
        const auto code = static_cast<std::make_unsigned_t<Char>>(character);
        if (code <= 255)
            character = static_cast<Char>(change(static_cast<int>(code)));
    }
    return text;
}

template <typename Char>
bool OnlyDigits(const Text<Char> &text)
{
    for (const Char character : text)
        if (character < '0' || character > '9')
            return false;
    return true;
}

template <typename Char>
bool Compare(const Text<Char> &a, const Text<Char> &b, bool ignoreCase,
             bool (*holds)(const Text<Char> &, const Text<Char> &))
{
    return ignoreCase ? holds(ChangeCase(a, toupper), ChangeCase(b, toupper)) : holds(a, b);
}

template <typename Char>
bool Holds(const Text<Char> &text, const Text<Char> &part)
{
    return text.find(part) != Text<Char>::npos;
}

template <typename Char>
int Split(const Text<Char> &text, const Text<Char> &separator, std::vector<Text<Char>> &pieces,
          bool keepEmpty)
{
    if (text.empty())
        return 0;
    std::vector<Text<Char>> result; // apart, as the text may be an element of the list
    const auto add = [&](const Text<Char> &piece) {
        if (keepEmpty || !piece.empty())
            result.push_back(piece);
    };
    size_t from = 0;
    if (!separator.empty())
        for (size_t at; (at = text.find(separator, from)) != Text<Char>::npos;
             from = at + separator.size())
            add(text.substr(from, at - from));
    add(text.substr(from));
    pieces.swap(result);
    return static_cast<int>(pieces.size());
}

} // namespace

std::string CStringPro::ReplaceFromString(const std::string &source, const std::string &pattern,
                                          const std::string &replacement, int mode, int count)
{
    return Replace(source, pattern, replacement, mode, count);
}

std::wstring CStringPro::ReplaceFromString(const std::wstring &source, const std::wstring &pattern,
                                           const std::wstring &replacement, int mode, int count)
{
    return Replace(source, pattern, replacement, mode, count);
}

std::string CStringPro::RemoveFromString(const std::string &source, const std::string &pattern,
                                         int mode, int count)
{
    return Replace(source, pattern, {}, mode, count);
}

std::wstring CStringPro::RemoveFromString(const std::wstring &source, const std::wstring &pattern,
                                          int mode, int count)
{
    return Replace(source, pattern, {}, mode, count);
}

std::string CStringPro::TrimString(const std::string &source)
{
    return Trim(source);
}
std::wstring CStringPro::TrimString(const std::wstring &source)
{
    return Trim(source);
}
std::string CStringPro::ToUpper(const std::string &source)
{
    return ChangeCase(source, toupper);
}
std::wstring CStringPro::ToUpper(const std::wstring &source)
{
    return ChangeCase(source, toupper);
}
std::string CStringPro::ToLower(const std::string &source)
{
    return ChangeCase(source, tolower);
}
std::wstring CStringPro::ToLower(const std::wstring &source)
{
    return ChangeCase(source, tolower);
}

std::string CStringPro::NumberA(int number)
{
    return std::to_string(number);
}
std::string CStringPro::NumberA(double number)
{
    return std::to_string(number);
}
std::wstring CStringPro::NumberW(int number)
{
    return std::to_wstring(number);
}
std::wstring CStringPro::NumberW(double number)
{
    return std::to_wstring(number);
}

bool CStringPro::IsNumber(const std::string &text)
{
    return OnlyDigits(text);
}
bool CStringPro::IsNumber(const std::wstring &text)
{
    return OnlyDigits(text);
}

// The string and the pointer form of one test or of splitting.
#define BOTH_TESTS(name, holds, Char)                                                              \
    bool CStringPro::name(const Text<Char> &text, const Text<Char> &part, bool ignoreCase)         \
    {                                                                                              \
        return Compare<Char>(text, part, ignoreCase, holds);                                       \
    }                                                                                              \
    bool CStringPro::name(const Char *text, const Char *part, bool ignoreCase)                     \
    {                                                                                              \
        return name(Text<Char>(text), Text<Char>(part), ignoreCase);                               \
    }
BOTH_TESTS(Contains, Holds, char)
BOTH_TESTS(Contains, Holds, wchar_t)
BOTH_TESTS(IsBeginWith, StartsWith, char)
BOTH_TESTS(IsBeginWith, StartsWith, wchar_t)
BOTH_TESTS(IsEndWith, EndsWith, char)
BOTH_TESTS(IsEndWith, EndsWith, wchar_t)
#undef BOTH_TESTS

bool CStringPro::CompareNoCase(const std::string &a, const std::string &b)
{
    return a.size() == b.size() && ToUpper(a) == ToUpper(b);
}

bool CStringPro::CompareNoCase(const std::wstring &a, const std::wstring &b)
{
    return a.size() == b.size() && ToUpper(a) == ToUpper(b);
}

int CStringPro::SplitString(const std::string &text, const std::string &separator,
                            std::vector<std::string> &pieces, bool keepEmpty)
{
    return Split(text, separator, pieces, keepEmpty);
}

int CStringPro::SplitString(const char *text, const char *separator,
                            std::vector<std::string> &pieces, bool keepEmpty)
{
    return Split(std::string(text), std::string(separator), pieces, keepEmpty);
}

int CStringPro::SplitString(const std::wstring &text, const std::wstring &separator,
                            std::vector<std::wstring> &pieces, bool keepEmpty)
{
    return Split(text, separator, pieces, keepEmpty);
}

int CStringPro::SplitString(const wchar_t *text, const wchar_t *separator,
                            std::vector<std::wstring> &pieces, bool keepEmpty)
{
    return Split(std::wstring(text), std::wstring(separator), pieces, keepEmpty);
}

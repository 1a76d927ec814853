#include "didu/legacy/hafs/names.h"

#include "didu/legacy/hafs/export.h"
#include "didu/shared/utf_text.h"

namespace
{

constexpr size_t kLongestPin = 32;

std::u16string CheckName(const char16_t *name, const char16_t *forbidden)
{
    Require(name && *name == u'\\', HAFS_INVALID_PARAMETER);
    const std::u16string text(name);
    Require(text.size() <= kLongestName, HAFS_NAME_TOO_LONG);
    Require(text.find_first_of(forbidden) == std::u16string::npos &&
                text.find(u"\\\\") == std::u16string::npos,
            HAFS_INVALID_PARAMETER);
    return text;
}

} // namespace

std::u16string IN_CheckHAFileName(const char16_t *name)
{
    return CheckName(name, u"|\"?<>:/*");
}

std::u16string CheckDirectoryName(const char16_t *name)
{
    std::u16string text = IN_CheckHAFileName(name);
    if (text.size() > 1 && text.back() == u'\\')
        text.pop_back();
    return text;
}

std::u16string IN_GetFileName(const char16_t *pattern)
{
    return CheckName(pattern, u"|\"?");
}

SplitName HAFsDetachPath(const std::u16string &name)
{
    const size_t end = name.rfind(u'\\') + 1;
    SplitName split{name.substr(0, end), name.substr(end)};
    Require(!split.name.empty() && split.name[0] != u'.', HAFS_INVALID_PARAMETER);
    return split;
}

std::string PinOf(const char16_t *pin)
{
    Require(pin != nullptr, HAFS_INVALID_PARAMETER);
    char text[kLongestPin + 1];
    const int length = utf16_to_utf8(pin, text, sizeof text);
    Require(length >= 0, HAFS_PIN_LENGTH_ERROR);
    return std::string(text, static_cast<size_t>(length));
}

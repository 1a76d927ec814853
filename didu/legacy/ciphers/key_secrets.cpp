#include "didu/legacy/ciphers/key_secrets.h"

#include "didu/shared/secret_memory.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

namespace
{

constexpr size_t kLongestLine = 1024;

std::string SettingsFile()
{
#ifdef _WIN32
    if (const char *path = getenv("DIDU_LEGACYKEY_SETTINGS"))
        return path;
    const char *folder = getenv("ProgramData");
    return std::string(folder ? folder : "C:\\ProgramData") + "\\didu\\legacykey.ini";
#else
    // A program with more rights than its caller doesn't let that one choose.
    const char *path = secure_getenv("DIDU_LEGACYKEY_SETTINGS");
    return path ? path : "/etc/didu/legacykey.ini";
#endif
}

int DigitOf(char character)
{
    const char *const digits = "0123456789ABCDEF0123456789abcdef";
    const char *found = character ? strchr(digits, character) : nullptr;
    return found ? static_cast<int>((found - digits) % 16) : -1;
}

// Exactly so many bytes, until a blank or the end.
bool FromHex(const char *text, uint8_t *value, size_t length)
{
    for (size_t i = 0; i < length; ++i) {
        const int high = DigitOf(text[2 * i]), low = high < 0 ? -1 : DigitOf(text[2 * i + 1]);
        if (low < 0)
            return false;
        value[i] = static_cast<uint8_t>(high << 4 | low);
    }
    return strchr(" \t\r\n", text[2 * length]) != nullptr; // also finds the closing zero
}

// The text behind "name = ", or null.
const char *ValueIn(const char *line, const char *name)
{
    line += strspn(line, " \t");
    if (strncmp(line, name, strlen(name)) != 0)
        return nullptr;
    line += strlen(name);
    line += strspn(line, " \t");
    return *line == '=' ? line + 1 + strspn(line + 1, " \t") : nullptr;
}

} // namespace

bool ReadKeySecret(const char *name, uint8_t *value, size_t length)
{
    const std::unique_ptr<FILE, int (*)(FILE *)> file(fopen(SettingsFile().c_str(), "r"), fclose);
    if (!file)
        return false;
    char line[kLongestLine], buffer[BUFSIZ];
    const WipeAtEnd wipeLine(line, sizeof line);
    setvbuf(file.get(), buffer, _IOFBF, sizeof buffer);
    bool isFound = false;
    while (!isFound && fgets(line, sizeof line, file.get()))
        if (const char *text = ValueIn(line, name))
            isFound = FromHex(text, value, length);
    WipeMemory(buffer, sizeof buffer);
    return isFound;
}

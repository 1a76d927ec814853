#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/format.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/key_commands.h"
#include "didu/legacy/hafs/names.h"
#include "didu/legacy/hafs/text.h"
#include "didu/legacy/hafs/volume.h"
#include "didu/shared/secret_memory.h"

// PINs, sizes and formatting.

namespace
{

// A PIN in UTF-8, wiped when it has served.
class Pin
{
public:
    explicit Pin(const HAFS_TEXT *text)
    {
        Require(text != nullptr, HAFS_INVALID_PARAMETER);
        std::u16string units = UnitsOf(text);
        const WipeAtEnd wipe(units.data(), units.size() * sizeof(char16_t));
        m_text = PinOf(units.c_str());
    }
    ~Pin() { WipeMemory(m_text.data(), m_text.size()); }
    Pin(const Pin &) = delete;
    Pin &operator=(const Pin &) = delete;
    const std::string &Get() const { return m_text; }
    void RequireText() const { Require(!m_text.empty(), HAFS_PIN_LENGTH_ERROR); }

private:
    std::string m_text;
};

void CheckFormat(int device, unsigned long mode)
{
    Require(device != -1 && mode <= HAFS_FORMAT_QUICK, HAFS_INVALID_PARAMETER);
}

} // namespace

uint32_t HAFS_VerifyPIN(int device, const HAFS_TEXT *pin, uint8_t *tries)
{
    return Export("HAFS_VerifyPIN", [&] {
        Require(device != -1, HAFS_INVALID_PARAMETER);
        const Pin given(pin);
        given.RequireText();
        const Connection key = ConnectionOf(device);
        {
            const KeyLock lock(key->szDevSN);
            Check(COM_VerifyPIN(device, given.Get(), tries));
        }
        Volume::Mount(key);
    });
}

uint32_t HAFS_ChangePIN(int device, const HAFS_TEXT *oldPin, const HAFS_TEXT *newPin,
                        uint8_t *tries)
{
    return Export("HAFS_ChangePIN", [&] {
        Require(device != -1, HAFS_INVALID_PARAMETER);
        const Pin from(oldPin), to(newPin);
        to.RequireText(); // what the old one is, the key decides
        const Connection key = ConnectionOf(device);
        const KeyLock lock(key->szDevSN);
        Check(COM_ChangePIN(device, from.Get(), to.Get(), tries));
    });
}

uint32_t HAFS_Logout(int device)
{
    return Export("HAFS_Logout", [&] {
        const Connection key = ConnectionOf(device);
        const KeyLock lock(key->szDevSN);
        Check(COM_Logout(device));
    });
}

uint32_t HAFS_Format(int device, unsigned long mode)
{
    return Export("HAFS_Format", [&] {
        CheckFormat(device, mode);
        HAFSFormat(ConnectionOf(device), mode == HAFS_FORMAT_FULL, nullptr);
    });
}

uint32_t HAFS_FormatEx(int device, unsigned long mode, unsigned long, uint8_t *key,
                       unsigned long keyLength)
{
    return Export("HAFS_FormatEx", [&] {
        CheckFormat(device, mode);
        Require(key && keyLength == kAreaKeyLength, HAFS_INVALID_PARAMETER);
        HAFSFormat(ConnectionOf(device), mode == HAFS_FORMAT_FULL, key);
    });
}

uint32_t HAFS_GetTotalSize(int device, unsigned long *kibibytes)
{
    return Export("HAFS_GetTotalSize", [&] {
        Require(device != -1 && kibibytes, HAFS_INVALID_PARAMETER);
        const Volume volume(ConnectionOf(device));
        *kibibytes = volume.Layout().dwDataTotalSec / 2;
    });
}

uint32_t HAFS_GetFreeSize(int device, unsigned long *kibibytes)
{
    return Export("HAFS_GetFreeSize", [&] {
        Require(device != -1 && kibibytes, HAFS_INVALID_PARAMETER);
        Volume volume(ConnectionOf(device));
        *kibibytes = static_cast<unsigned long>(uint64_t(volume.Table().CountFree()) *
                                                volume.Layout().bSecPerClus / 2);
    });
}

uint32_t HAFS_GetBlockSize(int device, unsigned long *bytes)
{
    return Export("HAFS_GetBlockSize", [&] {
        Require(device != -1 && bytes, HAFS_INVALID_PARAMETER);
        const Volume volume(ConnectionOf(device));
        *bytes = static_cast<unsigned long>(volume.Layout().ClusterLength());
    });
}

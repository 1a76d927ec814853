#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/shared/hafs_commands.h"
#include "didu/shared/utf_text.h"

namespace
{

constexpr int kLongestPin = 32; // bytes
constexpr size_t kLongestFormatKey = 32;

// A PIN in UTF-8, wiped when it goes.
class Pin
{
public:
    explicit Pin(const char16_t *text) : m_length(utf16_to_utf8(text, m_bytes, sizeof m_bytes)) {}
    ~Pin() { WipeMemory(m_bytes, sizeof m_bytes); }

    bool IsText() const { return m_length >= 0; }
    bool MayBeSet() const { return m_length >= 1 && m_length <= kLongestPin; }
    int Length() const { return m_length; }

    void AddTo(Payload &payload) const
    {
        payload.Byte(static_cast<uint8_t>(m_length)).Bytes(m_bytes, static_cast<size_t>(m_length));
    }

private:
    char m_bytes[64];
    int m_length;
};

void SendPins(const hafs_device &device, uint16_t code, const Payload &pins,
              unsigned char *triesLeft)
{
    Answer<4> answer;
    const unsigned long result = Send(device, code, pins, answer);
    if (triesLeft && answer.length > 0) // a wrong PIN is answered too
        *triesLeft = answer.bytes[0];
    Check(result);
}

} // namespace

unsigned long HAFS_VerifyPIN(int number, const HAFS_CHAR *text, unsigned char *triesLeft)
{
    return Export("VerifyPIN", number, [&] {
        const DevicePointer device = get_device(number);
        Require(text, HAFS_INVALID_PARAMETER);
        const Pin pin(text);
        Require(pin.MayBeSet(), HAFS_PIN_LENGTH_ERROR);
        debug_log_msg("HAFS", "VerifyPIN: pinLen=%d", pin.Length());
        Payload payload;
        pin.AddTo(payload);
        SendPins(*device, hafs_commands::kVerifyPin, payload, triesLeft);
    });
}

unsigned long HAFS_ChangePIN(int number, const HAFS_CHAR *oldText, const HAFS_CHAR *newText,
                             unsigned char *triesLeft)
{
    return Export("ChangePIN", number, [&] {
        const DevicePointer device = get_device(number);
        Require(oldText && newText, HAFS_INVALID_PARAMETER);
        const Pin oldPin(oldText);
        const Pin newPin(newText);
        // The old one may be longer than a PIN can be verified with: changing it is the way back
        // in.
        Require(oldPin.IsText() && newPin.MayBeSet(), HAFS_PIN_LENGTH_ERROR);
        Payload payload;
        oldPin.AddTo(payload);
        newPin.AddTo(payload);
        SendPins(*device, hafs_commands::kChangePin, payload, triesLeft);
    });
}

unsigned long HAFS_Logout(int device)
{
    return Export("Logout", device,
                  [&] { Check(Send(*get_device(device), hafs_commands::kLogOut, Payload())); });
}

unsigned long HAFS_Format(int device, unsigned long flag)
{
    debug_log_msg("HAFS", "Format: hDevice=%d flag=%lu", device, flag);
    return Export("Format", [&] {
        Check(Send(*get_device(device), hafs_commands::kFormat,
                   Payload().Number(static_cast<uint32_t>(flag))));
    });
}

unsigned long HAFS_FormatEx(int number, unsigned long flag, unsigned long algorithm,
                            const unsigned char *key, unsigned long keyLength)
{
    debug_log_msg("HAFS", "FormatEx: hDevice=%d flag=%lu algId=%lu keyLen=%lu", number, flag,
                  algorithm, keyLength);
    return Export("FormatEx", [&] {
        const DevicePointer device = get_device(number);
        Require(keyLength <= kLongestFormatKey && (key || keyLength == 0), HAFS_INVALID_PARAMETER);
        Payload payload;
        payload.Number(static_cast<uint32_t>(flag)).Number(static_cast<uint32_t>(algorithm));
        payload.Number(static_cast<uint32_t>(keyLength)).Bytes(key, keyLength);
        Check(Send(*device, hafs_commands::kFormatWithKey, payload));
    });
}

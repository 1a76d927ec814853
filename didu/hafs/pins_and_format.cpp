#include "didu/hafs/command_channel.h"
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

unsigned long SendPins(const hafs_device &device, uint16_t code, const Payload &pins,
                       unsigned char *triesLeft)
{
    Answer<4> answer;
    const unsigned long result = Send(device, code, pins, answer);
    if (triesLeft && answer.length > 0) // a wrong PIN is answered too
        *triesLeft = answer.bytes[0];
    return result;
}

unsigned long Verify(int number, const char16_t *text, unsigned char *triesLeft)
{
    const DevicePointer device = get_device(number);
    if (!device || !text)
        return HAFS_INVALID_PARAMETER;
    const Pin pin(text);
    if (!pin.MayBeSet())
        return HAFS_PIN_LENGTH_ERROR;
    debug_log_msg("HAFS", "VerifyPIN: pinLen=%d", pin.Length());
    Payload payload;
    pin.AddTo(payload);
    return SendPins(*device, hafs_commands::kVerifyPin, payload, triesLeft);
}

unsigned long Change(int number, const char16_t *oldText, const char16_t *newText,
                     unsigned char *triesLeft)
{
    const DevicePointer device = get_device(number);
    if (!device || !oldText || !newText)
        return HAFS_INVALID_PARAMETER;
    const Pin oldPin(oldText);
    const Pin newPin(newText);
    // The old one may be longer than a PIN can be verified with: changing it is the way back in.
    if (!oldPin.IsText() || !newPin.MayBeSet())
        return HAFS_PIN_LENGTH_ERROR;
    Payload payload;
    oldPin.AddTo(payload);
    newPin.AddTo(payload);
    return SendPins(*device, hafs_commands::kChangePin, payload, triesLeft);
}

unsigned long FormatWithKey(int number, unsigned long flag, unsigned long algorithm,
                            const unsigned char *key, unsigned long keyLength)
{
    const DevicePointer device = get_device(number);
    if (!device || keyLength > kLongestFormatKey || (keyLength > 0 && !key))
        return HAFS_INVALID_PARAMETER;
    Payload payload;
    payload.Number(static_cast<uint32_t>(flag)).Number(static_cast<uint32_t>(algorithm));
    payload.Number(static_cast<uint32_t>(keyLength)).Bytes(key, keyLength);
    return Send(*device, hafs_commands::kFormatWithKey, payload);
}

} // namespace

unsigned long HAFS_VerifyPIN(int device, const HAFS_CHAR *pin, unsigned char *triesLeft)
{
    hafs_flow_enter("VerifyPIN", device);
    return hafs_flow_ret("VerifyPIN", Verify(device, pin, triesLeft));
}

unsigned long HAFS_ChangePIN(int device, const HAFS_CHAR *oldPin, const HAFS_CHAR *newPin,
                             unsigned char *triesLeft)
{
    hafs_flow_enter("ChangePIN", device);
    return hafs_flow_ret("ChangePIN", Change(device, oldPin, newPin, triesLeft));
}

unsigned long HAFS_Logout(int number)
{
    hafs_flow_enter("Logout", number);
    const DevicePointer device = get_device(number);
    return hafs_flow_ret("Logout", device ? Send(*device, hafs_commands::kLogOut, Payload())
                                          : HAFS_INVALID_PARAMETER);
}

unsigned long HAFS_Format(int number, unsigned long flag)
{
    debug_log_msg("HAFS", "Format: hDevice=%d flag=%lu", number, flag);
    const DevicePointer device = get_device(number);
    if (!device)
        return hafs_flow_ret("Format", HAFS_INVALID_PARAMETER);
    Payload payload;
    payload.Number(static_cast<uint32_t>(flag));
    return hafs_flow_ret("Format", Send(*device, hafs_commands::kFormat, payload));
}

unsigned long HAFS_FormatEx(int device, unsigned long flag, unsigned long algorithm,
                            const unsigned char *key, unsigned long keyLength)
{
    debug_log_msg("HAFS", "FormatEx: hDevice=%d flag=%lu algId=%lu keyLen=%lu", device, flag,
                  algorithm, keyLength);
    return hafs_flow_ret("FormatEx", FormatWithKey(device, flag, algorithm, key, keyLength));
}

#include "didu/legacy/ciphers/aes128.h"
#include "didu/legacy/ciphers/pin_proof.h"
#include "didu/legacy/hafs/key_commands.h"
#include "didu/legacy/transport/didu_sc.h"
#include "didu/shared/hafs_codes.h"

#include <array>

namespace
{

constexpr size_t kProof = 16, kBlock = 16;
constexpr uint8_t kApplication[] = {0x91, 0x00}; // the card's, which guards the hidden area

// With room for so much data.
Bytes CommandOf(const std::array<uint8_t, 4> &head, size_t length)
{
    Bytes command(head.size() + 1 + length);
    std::copy(head.begin(), head.end(), command.begin());
    command[head.size()] = static_cast<uint8_t>(length);
    return command;
}

// Asks for a challenge, and gives it back whatever happens: nobody else may take one before the
// proof has arrived.
class Challenge
{
public:
    explicit Challenge(int device) : m_device(device)
    {
        m_result = static_cast<uint32_t>(DIduSCBeginTransaction(device));
        m_hasBegun = m_result == HAFS_SUCCESS;
        if (!m_hasBegun)
            return;
        const KeyReply reply = AskKey(device, {0, 0x84, 0, 0, kPinChallenge});
        m_result = reply.Folded();
        m_bytes = reply.data;
        if (m_result == HAFS_SUCCESS && m_bytes.size() != kPinChallenge)
            m_result = HAFS_INVALID_PARAMETER;
    }
    ~Challenge()
    {
        if (m_hasBegun)
            DIduSCEndTransaction(m_device);
    }
    Challenge(const Challenge &) = delete;
    Challenge &operator=(const Challenge &) = delete;

    uint32_t Result() const { return m_result; }
    const uint8_t *Get() const { return m_bytes.data(); }

private:
    const int m_device;
    bool m_hasBegun;
    uint32_t m_result;
    Bytes m_bytes;
};

// The blocks aren't chained: each is mixed with the same start. The key expects it so.
Bytes EncryptNewPin(const PinKeys &keys, const std::string &pin)
{
    const size_t padding = kBlock - pin.size() % kBlock;
    Bytes text(pin.size() + padding, static_cast<uint8_t>(padding));
    std::copy(pin.begin(), pin.end(), text.begin());
    const Aes128 cipher(keys.key);
    for (size_t at = 0; at < text.size(); at += kBlock) {
        for (size_t i = 0; i < kBlock; ++i)
            text[at + i] ^= keys.NewPinStart()[i];
        cipher.Encrypt(&text[at], &text[at]);
    }
    return text;
}

uint32_t ResultOf(const KeyReply &reply, uint8_t *tries)
{
    const unsigned long status = reply.status;
    const bool isLocked = (status & 0x6983) == 0x6983, isWrong = (status & 0x63C0) == 0x63C0;
    if (reply.result != HAFS_SUCCESS || status == 0x9000 || (!isLocked && !isWrong))
        return reply.Folded();
    const auto left = static_cast<uint8_t>(isWrong ? status & 0xF : 0);
    if (tries)
        *tries = left;
    return left > 0 ? HAFS_PIN_INCORRECT : HAFS_PIN_LOCKED;
}

} // namespace

uint32_t COM_VerifyPIN(int device, const std::string &pin, uint8_t *tries)
{
    const Challenge challenge(device);
    if (challenge.Result() != HAFS_SUCCESS)
        return challenge.Result();
    PinKeys keys;
    DerivePinKeys(pin.data(), pin.size(), challenge.Get(), keys);
    Bytes command = CommandOf({0, 0x20, 2, 1}, 2 + kProof);
    std::copy(std::begin(kApplication), std::end(kApplication), &command[5]);
    if (!MakePinProof(keys, &command[7]))
        return HAFS_NOT_INITIALIZED;
    return ResultOf(AskKey(device, std::move(command)), tries);
}

uint32_t COM_ChangePIN(int device, const std::string &oldPin, const std::string &newPin,
                       uint8_t *tries)
{
    const Challenge challenge(device);
    if (challenge.Result() != HAFS_SUCCESS)
        return challenge.Result();
    PinKeys keys;
    DerivePinKeys(oldPin.data(), oldPin.size(), challenge.Get(), keys);
    uint8_t proof[kProof];
    if (!MakePinProof(keys, proof))
        return HAFS_NOT_INITIALIZED;
    const Bytes secret = EncryptNewPin(keys, newPin);
    // The proof and the new PIN, each behind its length
    const size_t data = 4 + kProof + secret.size();
    Bytes command = CommandOf({0x80, 0x5E, 2, 1}, data);
    uint8_t *at = std::copy(std::begin(kApplication), std::end(kApplication), &command[5]);
    *at++ = kProof;
    at = std::copy(std::begin(proof), std::end(proof), at);
    *at++ = static_cast<uint8_t>(secret.size());
    std::copy(secret.begin(), secret.end(), at);
    return ResultOf(AskKey(device, std::move(command)), tries);
}

uint32_t COM_SetHAKey(int device, const uint8_t *key, size_t length)
{
    if (!key || length != 16)
        return HAFS_INVALID_PARAMETER;
    Bytes command = CommandOf({0x80, 0xE8, 5, 0}, length);
    std::copy(key, key + length, &command[5]);
    return AskKey(device, std::move(command)).Folded();
}

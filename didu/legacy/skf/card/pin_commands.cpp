#include "didu/legacy/skf/card/pin_commands.h"

#include "didu/legacy/ciphers/aes128.h"
#include "didu/legacy/ciphers/key_secrets.h"
#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/directory_commands.h"
#include "didu/legacy/skf/trace/trace.h"

#include <cstring>

namespace
{

constexpr size_t kBlock = 16, kProof = 16;
constexpr unsigned kLastOpenVersion = 34;
constexpr uint8_t kUserPinFlag = 0x82;
constexpr size_t kKeyType = 2; // where a key's record has it

uint8_t NumberOf(const Token &token, PinType type)
{
    return type == PinType::Administrator ? token.AdministratorPin() : token.UserPin();
}

SecretBytes ProofOf(const PinKeys &keys)
{
    SKF_Log_String("PIN: proof");
    SecretBytes proof(kProof);
    if (!MakePinProof(keys, proof.data()))
        throw CardError{kCardMissingSecret};
    return proof;
}

// Filled up to whole blocks, and chained.
SecretBytes Encipher(const PinKeys &keys, SecretBytes text)
{
    const size_t padding = kBlock - text.size() % kBlock;
    text.resize(text.size() + padding, static_cast<uint8_t>(padding));
    const Aes128 cipher(keys.key);
    const uint8_t *previous = keys.NewPinStart();
    for (size_t at = 0; at < text.size(); at += kBlock) {
        for (size_t i = 0; i < kBlock; ++i)
            text[at + i] ^= previous[i];
        cipher.Encrypt(&text[at], &text[at]);
        previous = &text[at];
    }
    return text;
}

// The keys that only who knows the secret can have. To be called in a transaction that lasts until
// they were used.
void DeriveKeys(const Token &token, const ByteView &secret, PinKeys &keys)
{
    SKF_Log_String("PIN: challenge");
    uint8_t challenge[kPinChallenge];
    ZNCryptGenRandom(token, challenge, sizeof challenge);
    SKF_Log_String("PIN: keys");
    DerivePinKeys(reinterpret_cast<const char *>(secret.data), secret.size, challenge, keys);
}

ByteView TextOf(const char *pin)
{
    if (!pin)
        throw CardError{kCardInvalidArgument};
    const size_t length = strlen(pin);
    if (length == 0 || length > kLongestPin)
        throw CardError{kCardPinLength};
    return {pin, length};
}

void SendProof(const Token &token, const SecretBytes &command, unsigned &left)
{
    const unsigned status = token.Transmit(command).status;
    if (status == 0x9000)
        return;
    if (status != 0x6983 && (status & 0xFFF0) != 0x63C0)
        throw CardError{kCardOtherStatus + status};
    left = status == 0x6983 ? 0 : status & 0xF;
    throw CardError{left > 0 ? kCardPinIncorrect : kCardPinLocked};
}

void VerifyBy(const Token &token, uint32_t head, const char *pin, unsigned &left)
{
    const Token::Transaction transaction(token);
    PinKeys keys;
    DeriveKeys(token, TextOf(pin), keys);
    const SecretBytes proof = ProofOf(keys);
    SendProof(token, Apdu(head).Short(token.Application()).Bytes(proof).WithShortLength(), left);
}

uint8_t Twice(unsigned tries)
{
    return static_cast<uint8_t>((tries & 0xF) << 4 | (tries & 0xF));
}

// Behind the header follow the length and the text.
void WriteRecord(const Token &token, SecretBytes record, const char *pin)
{
    const ByteView text = TextOf(pin);
    record.push_back(static_cast<uint8_t>(text.size));
    Append(record, text);
    Download(token, Downloaded::Pin, record);
}

} // namespace

PinTries ZNCryptGetPinTrials(const Token &token, uint8_t number)
{
    const SecretBytes answer =
        token.Ask(Apdu(0x00200100 | number).Short(token.Application()).WithShortLength(), 0);
    if (answer.size() != 2)
        throw CardError{kCardWrongAnswer};
    const unsigned tries = answer[0];
    return {tries >> 4, tries & 0xF, (answer[1] & 0x80) == 0};
}

PinTries ZNCryptGetPinTrialsEx(const Token &token, PinType type)
{
    return ZNCryptGetPinTrials(token, NumberOf(token, type));
}

void ZNCryptVerifyEncryptedPin(const Token &token, PinType type, const char *pin, unsigned &left)
{
    VerifyBy(token, 0x00200200 | NumberOf(token, type), pin, left);
}

void IN_LoginSAByPIN(const Token &token, const char *pin, unsigned &left)
{
    VerifyBy(token, 0x00208201, pin, left);
}

void ZNCryptChangeEncryptedPin(const Token &token, PinType type, const char *oldPin,
                               const char *newPin, unsigned &left)
{
    const Token::Transaction transaction(token);
    PinKeys keys;
    DeriveKeys(token, TextOf(oldPin), keys);
    const SecretBytes proof = ProofOf(keys), secret = Encipher(keys, TextOf(newPin).Copy());
    SendProof(token,
              Apdu(0x805E0200 | NumberOf(token, type))
                  .Short(token.Application())
                  .Byte(kProof)
                  .Bytes(proof)
                  .Byte(static_cast<unsigned>(secret.size()))
                  .Bytes(secret)
                  .WithShortLength(),
              left);
}

void ZNCryptWritePinEx(const Token &token, uint8_t right, unsigned tries, const char *pin)
{
    WriteRecord(token, {token.UserPin(), 0x80, 0, right, right, Twice(tries), kUserPinFlag}, pin);
}

void ZNCryptVerifyPinEx(const Token &token, uint8_t number, const char *pin, unsigned &left)
{
    SendProof(
        token,
        Apdu(0x00200000 | number).Short(token.Application()).Bytes(TextOf(pin)).WithShortLength(),
        left);
}

void ZNCryptChangePinEx(const Token &token, uint8_t number, const char *oldPin, const char *newPin,
                        unsigned &left)
{
    Apdu command(0x805E0000 | number);
    command.Short(token.Application());
    for (const ByteView &text : {TextOf(oldPin), TextOf(newPin)})
        command.Byte(static_cast<unsigned>(text.size)).Bytes(text);
    SendProof(token, command.WithShortLength(), left);
}

void ZNCryptWritePin(const Token &token, const ZNCRYPT_PIN_INFO &info)
{
    unsigned tries = info.ulRetryCount;
    CardResultOf([&] { tries = ZNCryptGetPinTrials(token, info.number).most; });
    WriteRecord(token,
                {info.number, 0x80, HWGetPinRight(info.ulUseRight),
                 HWGetPinRight(info.ulChangeRight), HWGetPinRight(info.ulVerifyStatus),
                 Twice(tries), 0},
                info.pszPin);
}

void ZNCryptUnlockUserPin(const Token &token, const char *newPin)
{
    const unsigned most = ZNCryptGetPinTrials(token, token.UserPin()).most;
    ZNCryptWritePin(token, {token.UserPin(), 0, 1, 1, most, newPin});
}

void ZNCryptLogout(const Token &token)
{
    token.Ask(Apdu(0x80E20600).Short(token.Application()).WithShortLength(), 0);
}

void Download(const Token &token, Downloaded what, const SecretBytes &record)
{
    const bool isPin = what == Downloaded::Pin;
    const unsigned version = token.Limits().cardVersion;
    if (version != 0 && version <= kLastOpenVersion) {
        const uint32_t head = isPin ? 0x00D40000 : 0x80D40000 | record[kKeyType];
        token.Ask(Apdu(head).Bytes(record).WithShortLength());
        return;
    }
    SecretBytes secret(32);
    if (!ReadKeySecret(isPin ? "pin_transport_key" : "key_transport_key", secret.data(),
                       secret.size()))
        throw CardError{kCardMissingSecret};
    const Token::Transaction transaction(token);
    PinKeys keys;
    DeriveKeys(token, secret, keys);
    SecretBytes text = record;
    if (isPin)
        text.insert(text.end(), {static_cast<uint8_t>(token.Application() >> 8),
                                 static_cast<uint8_t>(token.Application())});
    token.Ask(Apdu(isPin ? 0x04D44001 : 0x84D40040).Bytes(Encipher(keys, text)).WithShortLength());
}

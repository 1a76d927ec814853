#pragma once

#include "didu/legacy/ciphers/pin_proof.h"
#include "didu/legacy/skf/card/token.h"

// PINs, which never travel in the clear unless the card is too old for anything else.

constexpr size_t kLongestPin = 32;

enum class PinType
{
    Administrator = 0,
    User = 1
};

struct PinTries
{
    unsigned most;
    unsigned left;
    bool isDefault;
};
PinTries ZNCryptGetPinTrialsEx(const Token &token, PinType type);

// Both compute the proof by a challenge of their own. After a wrong PIN `left` tells the tries.
void ZNCryptVerifyEncryptedPin(const Token &token, PinType type, const char *pin, unsigned &left);
void ZNCryptChangeEncryptedPin(const Token &token, PinType type, const char *oldPin,
                               const char *newPin, unsigned &left);
void IN_LoginSAByPIN(const Token &token, const char *pin, unsigned &left); // the officer

// A new user PIN in place of a forgotten one, for whoever has that right.
void ZNCryptWritePinEx(const Token &token, uint8_t right, unsigned tries, const char *pin);

void ZNCryptLogout(const Token &token);

// ---- PINs by their numbers on the card: 1 the user's and 2 the administrator's of the first
// application, and so on ----

// In the clear, for cards that know no proofs.
void ZNCryptVerifyPinEx(const Token &token, uint8_t number, const char *pin, unsigned &left);
void ZNCryptChangePinEx(const Token &token, uint8_t number, const char *oldPin, const char *newPin,
                        unsigned &left);
PinTries ZNCryptGetPinTrials(const Token &token, uint8_t number);

// Rights are selectors of HWGetPinRight. A PIN that is there already keeps its number of tries.
struct ZNCRYPT_PIN_INFO
{
    uint8_t number;
    unsigned ulUseRight, ulChangeRight, ulVerifyStatus;
    unsigned ulRetryCount;
    const char *pszPin;
};
void ZNCryptWritePin(const Token &token, const ZNCRYPT_PIN_INFO &info);
void ZNCryptUnlockUserPin(const Token &token, const char *newPin);

// Sends a record that others mustn't see, such as a new PIN or key: enciphered by a secret that
// only we and the key know, unless the card is too old for that.
enum class Downloaded
{
    Pin,
    Key
};
void Download(const Token &token, Downloaded what, const SecretBytes &record);

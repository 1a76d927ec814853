#pragma once

#include "didu/testkit/crypto/random_source.h"
#include "didu/testkit/faults.h"

#include <map>
#include <string>

// The PINs of an older key, and who is logged in. They never come in the clear: a program proves
// that it knows one with a challenge, which is good for one proof. The hidden area opens with the
// first application's user PIN.
//
// A right is a byte, and given when all its bits are set in the state.
class CardLogin
{
public:
    struct Pin
    {
        std::string text;
        uint8_t most = 0, left = 0; // tries
        uint8_t grants = 0;         // bits of the state
        bool changed = false;
    };

    static constexpr uint8_t kHiddenArea = 1; // the number of its PIN
    static constexpr uint8_t kDevice = 0;     // no PIN: whoever knows the device key

    explicit CardLogin(RandomSource &random) : m_random(random) {}

    void PowerUp();
    Bytes Challenge(size_t length);
    Bytes TakeChallenge(); // the last one, once

    void Set(uint8_t id, const Pin &pin) { m_pins[id] = pin; }
    Pin &At(uint8_t id); // refuses when there is none
    bool Has(uint8_t id) const { return m_pins.count(id) > 0; }
    void Remove(uint8_t id) { m_pins.erase(id); }

    // Each refuses as the chip does: 63Cx for a wrong PIN, 6983 for a locked one.
    void VerifyText(uint8_t id, const std::string &text);
    void VerifyProof(uint8_t id, const Bytes &proof);
    void Change(uint8_t id, const Bytes &proof, const Bytes &cipher);
    // Deciphers what was enciphered under a transport key and the last challenge.
    Bytes OpenSecured(const Bytes &transportKey, const Bytes &cipher);

    uint8_t State() const;
    bool IsLoggedIn(uint8_t id) const { return m_granted.count(id) > 0; }
    void Grant(uint8_t id, uint8_t bits) { m_granted[id] = bits; }
    void LogOut(uint8_t id) { m_granted.erase(id); }
    void Check(uint8_t right) const; // refuses with 6982

private:
    struct Keys
    {
        Bytes key, digest; // 16 and 20 bytes
    };
    Keys Derive(const Bytes &secret); // uses the challenge up
    void Count(uint8_t id, bool right);

    RandomSource &m_random;
    std::map<uint8_t, Pin> m_pins;
    Bytes m_challenge;
    std::map<uint8_t, uint8_t> m_granted; // bits of the state, by PIN
};

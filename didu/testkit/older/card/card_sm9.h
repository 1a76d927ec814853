#pragma once

#include "didu/testkit/crypto/sm9.h"
#include "didu/testkit/older/card/card_sessions.h"

// The chip's SM9: users' keys come wrapped from a key centre and stay in files; signatures,
// ciphers, key packages and agreements are made with them.
class CardSm9
{
public:
    CardSm9(CardFiles &files, CardSessions &sessions, RandomSource &random)
        : m_files(files), m_sessions(sessions), m_random(random)
    {
    }

    // None for other commands.
    std::optional<Bytes> Answer(const CardCommand &command);

private:
    Bytes GenerateMasterKeys();
    void ImportUserKey(const CardCommand &command);
    Bytes Sign(const CardCommand &command);
    void Verify(const CardCommand &command);
    Bytes Encrypt(const CardCommand &command);
    Bytes Decrypt(const CardCommand &command);
    Bytes BeginAgreement(const CardCommand &command);
    Bytes FinishAgreement(const CardCommand &command);

    Bytes MasterKeyIn(uint16_t application, uint32_t file) const;
    Bytes UserKeyIn(uint16_t application, uint32_t file, sm9::Use use);

    CardFiles &m_files;
    CardSessions &m_sessions;
    RandomSource &m_random;
    std::map<Bytes, Bytes> m_masterKeys; // own ones: private by public
};

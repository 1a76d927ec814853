#pragma once

#include "didu/testkit/older/card/card_sessions.h"

// The chip's RSA and SM2: key pairs in files, signatures, ciphers, the keys that travel wrapped
// under them, and SM2's key agreement.
class CardKeys
{
public:
    CardKeys(CardFiles &files, CardSessions &sessions, RandomSource &random)
        : m_files(files), m_sessions(sessions), m_random(random)
    {
    }

    // None for other commands.
    std::optional<Bytes> Answer(const CardCommand &command);

private:
    std::optional<Bytes> AnswerRsa(const CardCommand &command);
    std::optional<Bytes> AnswerSm2(const CardCommand &command);

    Bytes GenerateRsa(const CardCommand &command);
    void ImportRsa(const CardCommand &command);
    Bytes GenerateSm2(const CardCommand &command);
    Bytes SignSm2(const CardCommand &command);
    void VerifySm2(const CardCommand &command);
    Bytes IdentityValue(const CardCommand &command);
    Bytes BeginAgreement(const CardCommand &command);
    Bytes FinishAgreement(const CardCommand &command);
    void ImportSm2(const CardCommand &command);
    Bytes ImportWrappedKey(const CardCommand &command);
    Bytes ExportKey(const CardCommand &command);

    Bytes PrivateSm2(uint16_t application, uint32_t number);
    Bytes PublicSm2(uint16_t application, uint32_t number);

    CardFiles &m_files;
    CardSessions &m_sessions;
    RandomSource &m_random;
};

#pragma once

#include "didu/testkit/crypto/random_source.h"
#include "didu/testkit/older/card/card_files.h"

#include <map>

// What the chip holds for programs until they close it: keys of ciphers, running digests and key
// agreements. There are few places, so that programs notice what they forget to close.
class CardSessions
{
public:
    static constexpr size_t kKeys = 16, kDigests = 8, kAgreements = 4;

    struct Agreement
    {
        Bytes secret, publicKey; // the temporary ones
    };

    // Some chips want an initial vector of 16 bytes with every piece.
    CardSessions(CardFiles &files, RandomSource &random, bool alwaysHasVector)
        : m_files(files), m_random(random), m_alwaysHasVector(alwaysHasVector)
    {
    }

    void PowerUp();
    // For symmetric ciphers, digests and the closing of anything; none for other commands.
    std::optional<Bytes> Answer(const CardCommand &command);

    // Answers the number of the place.
    uint8_t OpenKey(uint8_t algorithm, const Bytes &key);
    // Into a key file, too, when one is named.
    Bytes StoreOrOpen(uint8_t algorithm, const Bytes &key, const class Elements &elements);
    uint8_t OpenAgreement(const Agreement &agreement);
    const Bytes &KeyAt(uint8_t number) const;
    const Agreement &AgreementAt(uint8_t number) const;
    // In single blocks, as keys travel that are wrapped under other keys.
    Bytes Decipher(uint8_t number, const Bytes &data) const;
    static Bytes Decipher(uint8_t algorithm, const Bytes &key, const Bytes &data);

    static size_t KeyLength(uint8_t algorithm);    // refuses unknown ones
    static const char *DigestName(uint8_t number); // of OpenSSL; likewise

private:
    struct Key
    {
        uint8_t algorithm = 0;
        Bytes key;
        uint8_t mode = 0;
        bool encrypts = true;
        Bytes vector;
    };
    struct RunningDigest
    {
        const char *algorithm = nullptr;
        Bytes data;
    };

    Bytes Generate(const CardCommand &command);
    Bytes Load(const CardCommand &command);
    Bytes ImportPlain(const CardCommand &command);
    int VectorLength(uint8_t session) const;
    Bytes BeginCipher(const CardCommand &command);
    Bytes ContinueCipher(const CardCommand &command);
    Bytes Crypt(Key &key, const Bytes &data);
    Bytes CryptByCounter(const Key &key, const Bytes &counter, const Bytes &data) const;
    Bytes Digest(const CardCommand &command);
    void Close(const CardCommand &command);

    CardFiles &m_files;
    RandomSource &m_random;
    const bool m_alwaysHasVector;
    std::map<uint8_t, Key> m_keys;
    std::map<uint8_t, RunningDigest> m_digests;
    std::map<uint8_t, Agreement> m_agreements;
};

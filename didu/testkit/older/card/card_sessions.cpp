#include "didu/testkit/older/card/card_sessions.h"

#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/older/card/elements.h"

#include <algorithm>

namespace
{

constexpr uint16_t kNoRoom = 0x6A84;
constexpr uint16_t kNoSuchSession = 0x6A88;
constexpr uint16_t kWrongData = 0x6A80;
constexpr uint16_t kBadLength = 0x6700;

constexpr uint8_t kClosingBit = 0x80;
constexpr uint8_t kWithoutVector = 0x10; // high half of the mode
constexpr uint8_t kByCounter = 0x30;
constexpr uint8_t kEncrypt = 1;
constexpr uint8_t kLastDes = 3;

struct Algorithm
{
    size_t keyLength;
    const char *blocks, *chained; // as OpenSSL has them
    uint8_t change = 0;           // makes unpublished ciphers out of a published one
};

// The card's numbers. SM1 and SSF33 aren't published: they are SM4 under a changed key here.
const std::map<uint8_t, Algorithm> kAlgorithms = {
    {1, {8, "DES-EDE3-ECB", "DES-EDE3-CBC"}},  {2, {16, "DES-EDE3-ECB", "DES-EDE3-CBC"}},
    {3, {24, "DES-EDE3-ECB", "DES-EDE3-CBC"}}, {4, {16, "AES-128-ECB", "AES-128-CBC"}},
    {5, {24, "AES-192-ECB", "AES-192-CBC"}},   {6, {32, "AES-256-ECB", "AES-256-CBC"}},
    {7, {16, "SM4-ECB", "SM4-CBC", 0x51}},     {8, {16, "SM4-ECB", "SM4-CBC", 0xF3}},
    {9, {16, "SM4-ECB", "SM4-CBC"}},
};

const std::map<uint8_t, const char *> kDigestNames = {
    {32, "SM3"}, {33, "SHA1"}, {35, "SHA256"}, {39, "SHA256"}, {40, "SHA512"}};

const Algorithm &AlgorithmOf(uint8_t number)
{
    const auto found = kAlgorithms.find(number);
    if (found == kAlgorithms.end())
        throw Refusal{kWrongData};
    return found->second;
}

// One, two or three keys of DES make the three of OpenSSL.
Bytes ChangedKey(const Algorithm &algorithm, Bytes key)
{
    for (uint8_t &byte : key)
        byte ^= algorithm.change;
    const size_t length = key.size();
    for (size_t i = 0; length < 24 && algorithm.blocks[0] == 'D' && i < 24 - length; ++i)
        key.push_back(key[i]);
    return key;
}

template <class Session>
uint8_t Place(std::map<uint8_t, Session> &sessions, size_t most, Session session)
{
    uint8_t number = 1;
    while (sessions.count(number))
        ++number;
    if (number > most)
        throw Refusal{kNoRoom};
    sessions[number] = std::move(session);
    return number;
}

template <class Sessions>
auto &At(Sessions &sessions, uint8_t number)
{
    const auto found = sessions.find(number);
    if (found == sessions.end())
        throw Refusal{kNoSuchSession};
    return found->second;
}

} // namespace

void CardSessions::PowerUp()
{
    m_keys.clear();
    m_digests.clear();
    m_agreements.clear();
}

size_t CardSessions::KeyLength(uint8_t algorithm)
{
    return AlgorithmOf(algorithm).keyLength;
}

uint8_t CardSessions::OpenKey(uint8_t algorithm, const Bytes &key)
{
    if (key.size() != KeyLength(algorithm))
        throw Refusal{kWrongData};
    Key session;
    session.algorithm = algorithm;
    session.key = key;
    return Place(m_keys, kKeys, session);
}

uint8_t CardSessions::OpenAgreement(const Agreement &agreement)
{
    return Place(m_agreements, kAgreements, agreement);
}

const Bytes &CardSessions::KeyAt(uint8_t number) const
{
    return At(m_keys, number).key;
}

const CardSessions::Agreement &CardSessions::AgreementAt(uint8_t number) const
{
    return At(m_agreements, number);
}

Bytes CardSessions::Decipher(uint8_t algorithm, const Bytes &key, const Bytes &data)
{
    const Algorithm &cipher = AlgorithmOf(algorithm);
    return ciphers::Decrypt(cipher.blocks, ChangedKey(cipher, key), {}, data);
}

Bytes CardSessions::Decipher(uint8_t number, const Bytes &data) const
{
    const Key &key = At(m_keys, number);
    return Decipher(key.algorithm, key.key, data);
}

const char *CardSessions::DigestName(uint8_t number)
{
    const auto found = kDigestNames.find(number);
    if (found == kDigestNames.end())
        throw Refusal{kWrongData};
    return found->second;
}

std::optional<Bytes> CardSessions::Answer(const CardCommand &command)
{
    if (command.classByte != 0x80)
        return std::nullopt;
    switch (command.instruction) {
    case 0x52:
        return Generate(command);
    case 0x53:
        return Load(command);
    case 0x55:
        if (command.p1 == 0)
            return ImportPlain(command);
        break;
    case 0x56:
        return BeginCipher(command);
    case 0x57:
        return ContinueCipher(command);
    case 0x61:
        return Digest(command);
    case 0x64:
        return Close(command), Bytes();
    }
    return std::nullopt;
}

Bytes CardSessions::StoreOrOpen(uint8_t algorithm, const Bytes &key, const Elements &elements)
{
    if (elements.Has(0x04)) {
        Bytes record = {algorithm};
        Append(record, key);
        m_files.Store(m_files.Written(static_cast<uint16_t>(elements.Number(0x54)),
                                      static_cast<uint16_t>(elements.Number(0x04))),
                      record);
    }
    return {OpenKey(algorithm, key)};
}

Bytes CardSessions::Generate(const CardCommand &command)
{
    const Elements elements(command.data, {{0x01, 1}, {0x03, 1}, {0x54, 2}, {0x04, 2}});
    const auto algorithm = static_cast<uint8_t>(elements.Number(0x01));
    return StoreOrOpen(algorithm, m_random.Take(KeyLength(algorithm)), elements);
}

Bytes CardSessions::Load(const CardCommand &command)
{
    CardData application(command.data);
    const Bytes &record = m_files.Used(application.Short(), command.Selector()).data;
    const size_t length = record.empty() ? 0 : KeyLength(record[0]);
    if (record.size() < 1 + length)
        throw Refusal{kWrongData};
    return {OpenKey(
        record[0], {record.begin() + 1, record.begin() + 1 + static_cast<std::ptrdiff_t>(length)})};
}

Bytes CardSessions::ImportPlain(const CardCommand &command)
{
    CardData data(command.data);
    if (data.Byte() != 0x02)
        throw Refusal{kWrongData};
    const uint8_t algorithm = data.Byte();
    const Bytes key = data.Take(KeyLength(algorithm));
    return StoreOrOpen(algorithm, key, Elements(data.Rest(), {{0x03, 1}, {0x54, 2}, {0x04, 2}}));
}

// The initial vector is as long as a block of the cipher.
int CardSessions::VectorLength(uint8_t session) const
{
    return At(m_keys, session).algorithm <= kLastDes ? 8 : 16;
}

// In this command the announced length leaves out the tag of the data.
Bytes CardSessions::BeginCipher(const CardCommand &command)
{
    if (command.data.size() < 2 || command.data[0] != 0x05)
        throw Refusal{kWrongData};
    const uint8_t session = command.data[1];
    const Elements elements(command.data, {{0x05, 1},
                                           {0x07, 1},
                                           {0x08, 1},
                                           {0x09, VectorLength(session)},
                                           {0x0A, Elements::kToTheEnd}});
    if (command.data.size() != command.length + elements.Has(0x0A))
        throw Refusal{kBadLength};
    Key &key = At(m_keys, session);
    key.mode = static_cast<uint8_t>(elements.Number(0x07));
    key.encrypts = elements.Number(0x08) == kEncrypt;
    key.vector = elements.Has(0x09) ? elements[0x09] : Bytes();
    return elements.Has(0x0A) ? Crypt(key, elements[0x0A]) : Bytes();
}

Bytes CardSessions::ContinueCipher(const CardCommand &command)
{
    const int vectorLength = m_alwaysHasVector ? 16 : VectorLength(command.p2);
    const Elements elements(command.data,
                            {{0x09, vectorLength}, {0x0A, Elements::kLongLength}, {0x30, 4}});
    if (m_alwaysHasVector && !elements.Has(0x09))
        throw Refusal{kWrongData};
    Key &key = At(m_keys, command.p2);
    if (elements.Has(0x09)) {
        key.vector = elements[0x09];
        key.vector.resize(static_cast<size_t>(VectorLength(command.p2)));
    }
    const Bytes data = elements.Has(0x0A) ? elements[0x0A] : Bytes();
    Bytes answer;
    if (elements.Has(0x30)) {
        answer = CryptByCounter(key, elements[0x30], data);
    } else if (key.mode == kByCounter && !m_alwaysHasVector && !data.empty()) {
        const Bytes counter = m_random.Take(4);
        answer = Join({counter, CryptByCounter(key, counter, data)});
    } else {
        answer = Crypt(key, data);
    }
    if (command.p1 & kClosingBit)
        m_keys.erase(command.p2);
    return answer;
}

// Each piece has a key stream of its own, which four bytes choose that go with the cipher.
Bytes CardSessions::CryptByCounter(const Key &key, const Bytes &counter, const Bytes &data) const
{
    Bytes vector = key.vector;
    std::copy(counter.begin(), counter.end(), vector.begin());
    Bytes blocks = data;
    blocks.resize((data.size() + 15) / 16 * 16);
    Bytes answer = ciphers::Encrypt("SM4-OFB", ChangedKey(AlgorithmOf(key.algorithm), key.key),
                                    vector, blocks);
    answer.resize(data.size());
    return answer;
}

Bytes CardSessions::Crypt(Key &key, const Bytes &data)
{
    if (data.empty())
        return {};
    const Algorithm &algorithm = AlgorithmOf(key.algorithm);
    const bool chained = (key.mode & 0xF0) != kWithoutVector;
    const char *name = chained ? algorithm.chained : algorithm.blocks;
    const Bytes changed = ChangedKey(algorithm, key.key);
    const Bytes answer = key.encrypts ? ciphers::Encrypt(name, changed, key.vector, data)
                                      : ciphers::Decrypt(name, changed, key.vector, data);
    const Bytes &enciphered = key.encrypts ? answer : data;
    if (chained && enciphered.size() >= key.vector.size())
        std::copy(enciphered.end() - static_cast<std::ptrdiff_t>(key.vector.size()),
                  enciphered.end(), key.vector.begin());
    return answer;
}

// P1: 0 all at once, 1 begin, 2 go on, 3 end, 4 the value so far.
Bytes CardSessions::Digest(const CardCommand &command)
{
    const uint8_t step = command.p1 & ~kClosingBit;
    if (step <= 1) {
        const char *algorithm = DigestName(command.p2);
        if (step == 0)
            return ciphers::Digest(algorithm, command.data);
        return {Place(m_digests, CardSessions::kDigests, {algorithm, command.data})};
    }
    RunningDigest &digest = At(m_digests, command.p2);
    Append(digest.data, command.data);
    if (step == 2)
        return {};
    const Bytes answer = ciphers::Digest(digest.algorithm, digest.data);
    if (command.p1 & kClosingBit)
        m_digests.erase(command.p2);
    return answer;
}

void CardSessions::Close(const CardCommand &command)
{
    size_t closed = 0;
    switch (command.p1) {
    case 0x01:
        closed = m_keys.erase(command.p2);
        break;
    case 0x02:
        closed = m_digests.erase(command.p2);
        break;
    case 0x04: // SM2
    case 0x10: // SM9
        closed = m_agreements.erase(command.p2);
        break;
    }
    if (!closed)
        throw Refusal{kNoSuchSession};
}

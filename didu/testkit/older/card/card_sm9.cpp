#include "didu/testkit/older/card/card_sm9.h"

#include "didu/testkit/older/card/elements.h"

namespace
{

constexpr uint16_t kWrongData = 0x6A80;
constexpr uint16_t kWrongSignature = 0x6988;
constexpr uint16_t kSigningMasterFile = 7; // of each application

constexpr int kLong = Elements::kLongLength;
const Elements::Table kElements = {
    {0x54, 2},
    {0x04, 2},
    {0x2D, 2},
    {0x2E, 2},
    {0x26, kLong},
    {0x28, kLong},
    {0x29, kLong},
    {0x2F, 2},
    {0x30, 1},
    {0x2C, 1},
    {0x2A, Elements::kShortLength},
    {0x01, 1},
    {0x0A, kLong},
    {0x0D, kLong},
    {0x0F, kLong},
    {0x15, kLong},
    {0x31, kLong},
    {0x32, kLong},
    {0x33, kLong},
    {0x34, kLong},
};

uint16_t ApplicationOf(const Elements &elements)
{
    return static_cast<uint16_t>(elements.Number(0x54));
}

// Master public keys in files and answers: a tag by their length, the point after 04, an end mark.
Bytes MasterFile(const Bytes &publicKey)
{
    const size_t length = publicKey.size() + 1;
    Bytes file = {static_cast<uint8_t>(publicKey.size() == sm9::kSecondPoint ? 0x51 : 0x50), 0,
                  static_cast<uint8_t>(length), 0x04};
    Append(file, publicKey);
    file.push_back(0xFF);
    return file;
}

} // namespace

Bytes CardSm9::MasterKeyIn(uint16_t application, uint32_t number) const
{
    const Bytes &file = m_files.Find(application, static_cast<uint16_t>(number)).data;
    CardData data(file);
    const uint8_t tag = data.Byte();
    const Bytes value = data.Field();
    if ((tag != 0x50 && tag != 0x51) || value.size() < 2)
        throw Refusal{kWrongData};
    return {value.begin() + 1, value.end()};
}

// Private keys lie in files after their length.
Bytes CardSm9::UserKeyIn(uint16_t application, uint32_t number, sm9::Use use)
{
    const Bytes &file = m_files.Used(application, static_cast<uint16_t>(number)).data;
    CardData data(file);
    const Bytes key = data.Take(data.Byte());
    if (use == sm9::Use::Sign ? !sm9::IsFirstPoint(key) : !sm9::IsSecondPoint(key))
        throw Refusal{kWrongData};
    return key;
}

std::optional<Bytes> CardSm9::Answer(const CardCommand &command)
{
    if (command.classByte != 0x80)
        return std::nullopt;
    switch (command.instruction) {
    case 0xB7:
        return GenerateMasterKeys();
    case 0xBD:
        return ImportUserKey(command), Bytes();
    case 0xBA:
        return Sign(command);
    case 0xBB:
        return Verify(command), Bytes();
    case 0xB8:
    case 0xBE:
        return Encrypt(command);
    case 0xB9:
        return Decrypt(command);
    case 0xBC:
        return command.p2 == 0 ? BeginAgreement(command) : FinishAgreement(command);
    }
    return std::nullopt;
}

// The pair under which a key centre wraps users' keys for this chip.
Bytes CardSm9::GenerateMasterKeys()
{
    const Bytes master = sm9::NewNumber(m_random);
    const Bytes publicKey = sm9::EncryptionMasterPublicKey(master);
    m_masterKeys[publicKey] = master;
    return MasterFile(publicKey);
}

// P1: 1 signing and 2 other keys with a packaged symmetric key, 3 and 4 with an enciphered one.
void CardSm9::ImportUserKey(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const uint16_t application = ApplicationOf(elements);
    const bool signs = command.p1 % 2 == 1, packaged = command.p1 <= 2;
    const Bytes &identity = elements[0x26], &wrapping = elements[0x33];
    const auto algorithm = static_cast<uint8_t>(elements.Number(0x01));
    const auto master = m_masterKeys.find(elements[0x34]);
    if (command.p1 < 1 || command.p1 > 4 || master == m_masterKeys.end())
        throw Refusal{kWrongData}; // made for another chip

    const Bytes own = sm9::UserKey(master->second, identity, sm9::Use::Encrypt);
    const Bytes symmetricKey =
        packaged ? sm9::Decapsulate(own, identity, wrapping, CardSessions::KeyLength(algorithm))
                 : sm9::Decrypt(own, identity, wrapping).value_or(Bytes());
    if (symmetricKey.size() != CardSessions::KeyLength(algorithm))
        throw Refusal{kWrongData};
    const Bytes key = CardSessions::Decipher(algorithm, symmetricKey, elements[0x0A]);
    if (signs ? !sm9::IsFirstPoint(key) : !sm9::IsSecondPoint(key))
        throw Refusal{kWrongData};

    Bytes file = {static_cast<uint8_t>(key.size())};
    Append(file, key);
    m_files.Store(m_files.Written(application, static_cast<uint16_t>(elements.Number(0x2D))),
                  MasterFile(elements[signs ? 0x31 : 0x32]));
    m_files.Store(m_files.Written(application, static_cast<uint16_t>(elements.Number(0x2E))), file);
}

Bytes CardSm9::Sign(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const uint16_t application = ApplicationOf(elements);
    return sm9::Sign(UserKeyIn(application, elements.Number(0x04), sm9::Use::Sign),
                     MasterKeyIn(application, application + kSigningMasterFile), elements[0x0D],
                     m_random);
}

void CardSm9::Verify(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const Bytes master = elements.Has(0x31)
                             ? elements[0x31]
                             : MasterKeyIn(ApplicationOf(elements), elements.Number(0x04));
    if (!sm9::Verify(master, elements[0x26], elements[0x0F], elements[0x15]))
        throw Refusal{kWrongSignature};
}

// P1: 0 enciphers the data, 1 makes a key and its package.
Bytes CardSm9::Encrypt(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const Bytes master = elements.Has(0x32)
                             ? elements[0x32]
                             : MasterKeyIn(ApplicationOf(elements), elements.Number(0x04));
    if (!sm9::IsFirstPoint(master))
        throw Refusal{kWrongData};
    if (command.p1 == 0)
        return sm9::Encrypt(master, elements[0x26], elements[0x0A], m_random);
    const sm9::Package package =
        sm9::Encapsulate(master, elements[0x26], elements.Number(0x2F), m_random);
    Bytes answer = package.key;
    Append(answer, package.point);
    return answer;
}

Bytes CardSm9::Decrypt(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const Bytes key = UserKeyIn(ApplicationOf(elements), elements.Number(0x04), sm9::Use::Encrypt);
    const Bytes text =
        command.p1 == 0
            ? sm9::Decrypt(key, elements[0x26], elements[0x0A]).value_or(Bytes())
            : sm9::Decapsulate(key, elements[0x26], elements[0x0A], elements.Number(0x2F));
    if (text.empty())
        throw Refusal{kWrongData};
    return text;
}

// The master key's file tells the application.
Bytes CardSm9::BeginAgreement(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const uint32_t file = elements.Number(0x04);
    const Bytes master = MasterKeyIn(static_cast<uint16_t>(file & 0xFF00), file);
    const Bytes secret = sm9::NewNumber(m_random);
    const Bytes publicKey = sm9::TemporaryKey(master, elements[0x26], secret);
    Bytes answer = {m_sessions.OpenAgreement({secret, publicKey}), 0, 0, 0, 0};
    Append(answer, publicKey);
    return answer;
}

Bytes CardSm9::FinishAgreement(const CardCommand &command)
{
    const Elements elements(command.data, kElements);
    const uint16_t application = ApplicationOf(elements);
    const bool begins = elements.Number(0x30) == 0;
    const CardSessions::Agreement &session =
        m_sessions.AgreementAt(static_cast<uint8_t>(elements.Number(0x2C)));
    const Bytes &own = session.publicKey, &other = elements[0x2A];
    const sm9::Agreement agreement = {elements[0x28], elements[0x29], begins ? own : other,
                                      begins ? other : own};
    const Bytes key =
        sm9::AgreedKey(agreement, begins, MasterKeyIn(application, elements.Number(0x2D)),
                       UserKeyIn(application, elements.Number(0x2E), sm9::Use::Encrypt),
                       session.secret, elements.Number(0x2F));
    if (key.empty())
        throw Refusal{kWrongData};
    return key;
}

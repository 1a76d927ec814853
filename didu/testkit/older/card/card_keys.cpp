#include "didu/testkit/older/card/card_keys.h"

#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/older/card/card_key_files.h"
#include "didu/testkit/older/card/elements.h"

namespace
{

constexpr uint16_t kWrongData = 0x6A80;
constexpr uint16_t kWrongCipher = 0x6A81;
constexpr uint16_t kWrongSignature = 0x6988;
constexpr uint16_t kNotSupported = 0x6A86;

// How RSA pads, by the low half of P1 or of a flag
enum RsaForm : uint8_t
{
    kAsItIs = 0,
    kPadded = 1,
    kOaep = 2,
    kPss = 3
};
constexpr size_t kNumber = 32;

const Elements::Table kRsaElements = {{0x54, 2},
                                      {0x04, 2},
                                      {0x0A, Elements::kLongLength},
                                      {0x0B, 2},
                                      {0x0C, 1},
                                      {0x0D, Elements::kLongLength},
                                      {0x0E, Elements::kLongLength}};

uint16_t ApplicationOf(const Elements &elements)
{
    return static_cast<uint16_t>(elements.Number(0x54));
}

uint16_t FileOf(const Elements &elements, uint8_t tag = 0x04)
{
    return static_cast<uint16_t>(elements.Number(tag));
}

const char *DigestIn(const Elements &elements)
{
    return elements.Has(0x0C)
               ? CardSessions::DigestName(static_cast<uint8_t>(elements.Number(0x0C)))
               : "SHA1";
}

Bytes LabelIn(const Elements &elements)
{
    return elements.Has(0x0E) ? elements[0x0E] : Bytes();
}

// What is too long for the key and its padding comes without any.
const Bytes &Padded(const Bytes &block)
{
    if (block.empty())
        throw Refusal{kWrongData};
    return block;
}

Bytes EncryptRsa(const rsa::Key &key, uint32_t form, const Elements &elements, const Bytes &data,
                 RandomSource &random)
{
    switch (form & 0x0F) {
    case kAsItIs:
        return rsa::PublicOperation(key, data);
    case kPadded:
        return rsa::PublicOperation(key, Padded(rsa::PadForEncryption(data, key.Length(), random)));
    case kOaep:
        return rsa::PublicOperation(key, Padded(rsa::PadOaep(data, key.Length(), DigestIn(elements),
                                                             LabelIn(elements), random)));
    }
    throw Refusal{kNotSupported};
}

Bytes DecryptRsa(const rsa::Key &key, uint32_t form, const Elements &elements, const Bytes &cipher)
{
    const Bytes block = rsa::PrivateOperation(key, cipher);
    switch (form & 0x0F) {
    case kAsItIs:
        return block;
    case kPadded:
        return rsa::Unpad(block);
    case kOaep:
        return rsa::UnpadOaep(block, DigestIn(elements), LabelIn(elements));
    }
    throw Refusal{kNotSupported};
}

// The beginning of a DigestInfo, up to the digest
Bytes DigestHeader(const std::string &digest)
{
    static const std::map<std::string, const char *> headers = {
        {"SHA1", "3021300906052B0E03021A05000414"},
        {"SHA256", "3031300D060960864801650304020105000420"},
        {"SHA512", "3051300D060960864801650304020305000440"},
        {"SM3", "3030300C06082A811CCF5501831105000420"}};
    return FromHex(headers.at(digest));
}

Bytes SignRsa(const rsa::Key &key, uint32_t form, const Elements &elements, RandomSource &random)
{
    const char *digest = DigestIn(elements);
    if (form == kPss) {
        const int salt =
            elements.Has(0x0B) ? static_cast<int16_t>(elements.Number(0x0B)) : rsa::kSaltAsDigest;
        const Bytes ready =
            elements.Has(0x0D) ? elements[0x0D] : ciphers::Digest(digest, elements[0x0A]);
        return rsa::PrivateOperation(key,
                                     Padded(rsa::PadPss(ready, key.modulus, digest, salt, random)));
    }
    Bytes data = elements[0x0A];
    if (elements.Has(0x0C))
        data = Join({DigestHeader(digest), ciphers::Digest(digest, data)});
    if (form > kPadded)
        throw Refusal{kNotSupported};
    return rsa::PrivateOperation(
        key, form == kPadded ? Padded(rsa::PadForSignature(data, key.Length())) : data);
}

Bytes DecryptSm2(const Bytes &privateKey, const Bytes &card)
{
    const std::optional<Bytes> text = sm2::Decrypt(privateKey, FromCardCipher(card));
    if (!text)
        throw Refusal{kWrongCipher};
    return *text;
}

// ---- What is signed: a digest that comes ready, or a message after an identity ----

const Elements::Table kSignatureElements = {
    {0x54, 2},
    {0x04, 2},
    {0x15, Elements::kLongLength},
    {0x21, Elements::kLongLength},
    {0x43, 1},
    {0x0D, Elements::kLongLength},
    {0x0F, Elements::kLongLength},
    {0x0A, Elements::kLongLength},
    {0x0C, 1},
};

Bytes DigestToSign(const Elements &elements, uint8_t readyTag, const Bytes &publicKey)
{
    if (elements.Has(readyTag)) {
        if (elements[readyTag].size() != kNumber)
            throw Refusal{kWrongData};
        return elements[readyTag];
    }
    Bytes message = sm2::IdentityDigest(elements[0x21], publicKey);
    Append(message, elements[0x0A]);
    return sm2::Digest(message);
}

} // namespace

std::optional<Bytes> CardKeys::Answer(const CardCommand &command)
{
    if (command.classByte != 0x80)
        return std::nullopt;
    switch (command.instruction) {
    case 0x54:
        return ExportKey(command);
    case 0x55:
        return ImportWrappedKey(command);
    case 0x59:
        if (command.p1 == 0x80)
            return ImportRsa(command), Bytes();
        return ImportSm2(command), Bytes();
    case 0xCA:
    case 0xC4:
    case 0xC5:
    case 0xC6:
    case 0xC7:
        return AnswerRsa(command);
    }
    return AnswerSm2(command);
}

std::optional<Bytes> CardKeys::AnswerRsa(const CardCommand &command)
{
    if (command.instruction == 0xCA)
        return GenerateRsa(command);
    const Elements elements(command.data, kRsaElements);
    const rsa::Key key = RsaKeyIn(m_files.Used(ApplicationOf(elements), FileOf(elements)).data);
    Bytes answer;
    switch (command.instruction) {
    case 0xC4:
        answer = EncryptRsa(key, command.p1, elements, elements[0x0A], m_random);
        break;
    case 0xC5:
        answer = DecryptRsa(key, command.p1, elements, elements[0x0A]);
        break;
    case 0xC6:
        answer = SignRsa(key, command.p1, elements, m_random);
        break;
    default:
        return std::nullopt;
    }
    if (answer.empty())
        throw Refusal{kWrongCipher};
    return answer;
}

// With files named the pair goes there; without them it is the program's.
Bytes CardKeys::GenerateRsa(const CardCommand &command)
{
    CardData data(command.data);
    const unsigned bits = data.Short();
    if (bits != 1024 && bits != 2048)
        throw Refusal{kWrongData};
    if (data.Left() == 0) {
        const rsa::Key key = rsa::Generate(bits);
        Bytes answer = RsaHeader(key);
        const std::pair<uint8_t, const Bytes &> elements[] = {
            {0x20, key.modulus},   {0x22, key.publicExponent}, {0x23, key.privateExponent},
            {0x24, key.prime1},    {0x25, key.prime2},         {0x26, key.exponent1},
            {0x27, key.exponent2}, {0x28, key.coefficient}};
        for (const auto &[tag, value] : elements)
            AppendElement(answer, tag, value);
        return answer;
    }
    const uint16_t publicFile = data.Short(), privateFile = data.Short();
    const uint16_t application = data.Short();
    CardFiles::File &publicKey = m_files.Written(application, publicFile);
    CardFiles::File &privateKey = m_files.Written(application, privateFile);
    const rsa::Key key = rsa::Generate(bits);
    m_files.Store(publicKey, PublicRsaFile(key));
    m_files.Store(privateKey, PrivateRsaFile(key));
    return {};
}

// The pair comes under a symmetric key, as PKCS #1 has private keys or as the files here have them.
void CardKeys::ImportRsa(const CardCommand &command)
{
    const Elements elements(command.data,
                            {{0x54, 2}, {0x1D, 2}, {0x1E, 2}, {0x0A, Elements::kLongLength}});
    const Bytes pair = m_sessions.Decipher(command.p2, elements[0x0A]);
    const std::optional<rsa::Key> der = rsa::FromDer(pair);
    const rsa::Key key = der ? *der : RsaKeyIn(pair);
    m_files.Store(m_files.Written(ApplicationOf(elements), FileOf(elements, 0x1D)),
                  PublicRsaFile(key));
    m_files.Store(m_files.Written(ApplicationOf(elements), FileOf(elements, 0x1E)),
                  PrivateRsaFile(key));
}

Bytes CardKeys::PrivateSm2(uint16_t application, uint32_t number)
{
    return Sm2Element(m_files.Used(application, static_cast<uint16_t>(number)).data,
                      kPrivateElement);
}

Bytes CardKeys::PublicSm2(uint16_t application, uint32_t number)
{
    const Bytes point =
        Sm2Element(m_files.Used(application, static_cast<uint16_t>(number)).data, kPublicElement);
    if (point.size() != 1 + sm2::kPointLength)
        throw Refusal{kWrongData};
    return Part(point, 1, sm2::kPointLength);
}

std::optional<Bytes> CardKeys::AnswerSm2(const CardCommand &command)
{
    switch (command.instruction) {
    case 0xB0:
        return GenerateSm2(command);
    case 0xB1: {
        const Elements elements(command.data, kRsaElements);
        return ToCardCipher(sm2::Encrypt(PublicSm2(ApplicationOf(elements), FileOf(elements)),
                                         elements[0x0A], m_random));
    }
    case 0xB2: {
        const Elements elements(command.data, kRsaElements);
        return DecryptSm2(PrivateSm2(ApplicationOf(elements), FileOf(elements)), elements[0x0A]);
    }
    case 0xB3:
        return SignSm2(command);
    case 0xB4:
        return VerifySm2(command), Bytes();
    case 0xB5:
        return command.p2 == 0 ? BeginAgreement(command) : FinishAgreement(command);
    case 0xB6:
        return IdentityValue(command);
    }
    return std::nullopt;
}

// A temporary pair is the program's, a lasting one goes into files.
Bytes CardKeys::GenerateSm2(const CardCommand &command)
{
    const Bytes privateKey = sm2::NewPrivateKey(m_random);
    const Bytes publicKey = sm2::PublicKey(privateKey);
    if (command.p2 == 1)
        return Sm2File(publicKey, &privateKey);
    CardData data(command.data);
    const uint16_t publicFile = data.Short(), privateFile = data.Short();
    const uint16_t application = data.Short();
    CardFiles::File &publicKeyFile = m_files.Written(application, publicFile);
    CardFiles::File &privateKeyFile = m_files.Written(application, privateFile);
    m_files.Store(publicKeyFile, Sm2File(publicKey));
    m_files.Store(privateKeyFile, Sm2File(publicKey, &privateKey));
    return {};
}

Bytes CardKeys::SignSm2(const CardCommand &command)
{
    const Elements elements(command.data, kSignatureElements);
    const Bytes key = PrivateSm2(ApplicationOf(elements), FileOf(elements));
    return sm2::Sign(key, DigestToSign(elements, 0x0D, sm2::PublicKey(key)), m_random);
}

void CardKeys::VerifySm2(const CardCommand &command)
{
    const Elements elements(command.data, kSignatureElements);
    const Bytes key = PublicSm2(ApplicationOf(elements), FileOf(elements));
    if (!sm2::Verify(key, DigestToSign(elements, 0x0F, key), elements[0x15]))
        throw Refusal{kWrongSignature};
}

// The value that an identity and a public key contribute; with P1 1 digested with a message.
Bytes CardKeys::IdentityValue(const CardCommand &command)
{
    const Elements elements(command.data, {{0x21, Elements::kLongLength},
                                           {0x22, Elements::kLongLength},
                                           {0x0A, Elements::kLongLength}});
    Bytes value = sm2::IdentityDigest(elements[0x21], elements[0x0A]);
    if (command.p1 == 0)
        return value;
    Append(value, elements[0x22]);
    return sm2::Digest(value);
}

Bytes CardKeys::BeginAgreement(const CardCommand &command)
{
    // Three zeros stand between the length and the data.
    if (command.data.size() != 3 + 3 * kNumber)
        throw Refusal{0x6700};
    const Bytes publicKey = Part(command.data, 3, sm2::kPointLength);
    const Bytes secret = Part(command.data, 3 + sm2::kPointLength, kNumber);
    if (sm2::PublicKey(secret) != publicKey)
        throw Refusal{kWrongData};
    Bytes answer = {m_sessions.OpenAgreement({secret, publicKey}), 0, 0, 0, 0};
    Append(answer, publicKey);
    return answer;
}

Bytes CardKeys::FinishAgreement(const CardCommand &command)
{
    constexpr int kShort = Elements::kShortLength;
    const Elements elements(command.data, {{0x54, 2},
                                           {0x01, 1},
                                           {0x20, 1},
                                           {0x1F, 2},
                                           {0x1C, 1},
                                           {0x1D, 2},
                                           {0x1E, 2},
                                           {0x16, kShort},
                                           {0x17, kShort},
                                           {0x18, kShort},
                                           {0x19, kShort},
                                           {0x1A, kShort},
                                           {0x1B, kShort}});
    const uint16_t application = ApplicationOf(elements);
    const CardSessions::Agreement &session =
        m_sessions.AgreementAt(static_cast<uint8_t>(elements.Number(0x1C)));
    sm2::Party self, other;
    self.publicKey = PublicSm2(application, elements.Number(0x1D));
    self.identityDigest = sm2::IdentityDigest(elements[0x16], self.publicKey);
    self.temporaryKey = session.publicKey;
    other.publicKey = elements[0x18];
    Append(other.publicKey, elements[0x19]);
    other.identityDigest = sm2::IdentityDigest(elements[0x17], other.publicKey);
    other.temporaryKey = elements[0x1A];
    Append(other.temporaryKey, elements[0x1B]);
    const size_t length = elements.Has(0x1F) ? elements.Number(0x1F)
                          : elements.Has(0x01)
                              ? CardSessions::KeyLength(static_cast<uint8_t>(elements.Number(0x01)))
                              : 16;
    const Bytes key = sm2::AgreedKey(self, PrivateSm2(application, elements.Number(0x1E)),
                                     session.secret, other, elements.Number(0x20) == 0, length);
    if (key.empty())
        throw Refusal{kWrongData};
    return key;
}

void CardKeys::ImportSm2(const CardCommand &command)
{
    const Elements elements(
        command.data,
        {{0x54, 2}, {0x04, 2}, {0x30, Elements::kLongLength}, {0x0A, Elements::kLongLength}});
    const Bytes privateKey = m_sessions.Decipher(command.p2, elements[0x0A]);
    if (privateKey.size() != kNumber || sm2::PublicKey(privateKey) != elements[0x30])
        throw Refusal{kWrongData};
    m_files.Store(m_files.Written(ApplicationOf(elements), FileOf(elements)),
                  Sm2File(elements[0x30], &privateKey));
}

// P1: 1 under RSA, 2 under SM2.
Bytes CardKeys::ImportWrappedKey(const CardCommand &command)
{
    const Elements elements(command.data, {{0x54, 2},
                                           {0x01, 1},
                                           {0x11, 2},
                                           {0x12, 1},
                                           {0x10, Elements::kLongLength},
                                           {0x0C, 1},
                                           {0x04, 2},
                                           {0x03, 1}});
    const uint16_t application = ApplicationOf(elements), file = FileOf(elements, 0x11);
    Bytes key;
    if (command.p1 == 2) {
        key = DecryptSm2(PrivateSm2(application, file), elements[0x10]);
    } else {
        key = DecryptRsa(RsaKeyIn(m_files.Used(application, file).data), elements.Number(0x12),
                         elements, elements[0x10]);
        if (key.empty())
            throw Refusal{kWrongCipher};
    }
    return m_sessions.StoreOrOpen(static_cast<uint8_t>(elements.Number(0x01)), key, elements);
}

// Under a public key that comes with the command.
Bytes CardKeys::ExportKey(const CardCommand &command)
{
    const Elements elements(command.data, {{0x54, 2},
                                           {0x13, 2},
                                           {0x20, Elements::kLongLength},
                                           {0x22, Elements::kLongLength},
                                           {0x12, 1},
                                           {0x0C, 1},
                                           {0x30, Elements::kLongLength},
                                           {0x04, 2}});
    const auto number =
        command.p1 & 0x80 ? static_cast<uint8_t>(elements.Number(0x04)) : command.p2;
    const Bytes &key = m_sessions.KeyAt(number);
    if (elements.Has(0x30)) {
        const Bytes &point = elements[0x30];
        const Bytes cipher = sm2::Encrypt(
            Part(point, point.empty() ? 0 : 1, point.size() - !point.empty()), key, m_random);
        if (cipher.empty())
            throw Refusal{kWrongData};
        return ToCardCipher(cipher);
    }
    rsa::Key publicKey;
    publicKey.modulus = elements[0x20];
    publicKey.publicExponent = elements[0x22];
    const Bytes cipher = EncryptRsa(publicKey, elements.Number(0x12), elements, key, m_random);
    if (cipher.empty())
        throw Refusal{kWrongData};
    return cipher;
}

#include "didu/testkit/older/card/card_key_files.h"

#include "didu/testkit/older/card_command.h"

#include <map>

namespace
{

constexpr uint16_t kWrongData = 0x6A80;
constexpr uint16_t kWrongCipher = 0x6A81;
constexpr uint8_t kEndMark = 0xFF;
constexpr size_t kDigest = 32;

} // namespace

void AppendElement(Bytes &to, uint8_t tag, const Bytes &value)
{
    Append(to,
           Bytes{tag, static_cast<uint8_t>(value.size() >> 8), static_cast<uint8_t>(value.size())});
    Append(to, value);
}

Bytes RsaHeader(const rsa::Key &key)
{
    const size_t bits = key.Length() * 8;
    return {static_cast<uint8_t>(bits >> 8), static_cast<uint8_t>(bits)};
}

Bytes PublicRsaFile(const rsa::Key &key)
{
    Bytes file = RsaHeader(key);
    AppendElement(file, 0x20, key.modulus);
    AppendElement(file, 0x22, key.publicExponent);
    file.push_back(kEndMark);
    return file;
}

Bytes PrivateRsaFile(const rsa::Key &key)
{
    Bytes file = RsaHeader(key);
    AppendElement(file, 0x20, key.modulus);
    AppendElement(file, 0x23, key.privateExponent);
    file.push_back(kEndMark);
    return file;
}

rsa::Key RsaKeyIn(const Bytes &file)
{
    rsa::Key key;
    const std::map<uint8_t, Bytes rsa::Key::*> fields = {
        {0x20, &rsa::Key::modulus},         {0x22, &rsa::Key::publicExponent},
        {0x23, &rsa::Key::privateExponent}, {0x24, &rsa::Key::prime1},
        {0x25, &rsa::Key::prime2},          {0x26, &rsa::Key::exponent1},
        {0x27, &rsa::Key::exponent2},       {0x28, &rsa::Key::coefficient}};
    CardData data(file);
    const size_t length = data.Short() / 8u;
    while (data.Left() > 0 && data.Next() != kEndMark) {
        const auto field = fields.find(data.Byte());
        if (field == fields.end())
            break;
        key.*field->second = data.Field();
    }
    // The private form with primes has no modulus.
    if (key.modulus.empty() && !key.prime1.empty())
        key.modulus = rsa::Product(key.prime1, key.prime2);
    if (length == 0 || key.Length() != length)
        throw Refusal{kWrongData};
    return key;
}

Bytes Sm2File(const Bytes &publicKey, const Bytes *privateKey)
{
    Bytes file;
    AppendElement(file, kPublicElement, Join({{0x04}, publicKey}));
    if (privateKey)
        AppendElement(file, kPrivateElement, *privateKey);
    file.push_back(kEndMark);
    return file;
}

Bytes Sm2Element(const Bytes &file, uint8_t wanted)
{
    CardData data(file);
    while (data.Left() > 0 && (data.Next() == kPublicElement || data.Next() == kPrivateElement)) {
        const uint8_t tag = data.Byte();
        const Bytes value = data.Field();
        if (tag == wanted)
            return value;
    }
    throw Refusal{kWrongData};
}

Bytes ToCardCipher(const Bytes &cipher)
{
    return Join({{0x04},
                 Part(cipher, 0, sm2::kPointLength),
                 Part(cipher, sm2::kCipherOverhead, cipher.size() - sm2::kCipherOverhead),
                 Part(cipher, sm2::kPointLength, kDigest)});
}

Bytes FromCardCipher(const Bytes &card)
{
    if (card.size() <= 1 + sm2::kCipherOverhead || card[0] != 0x04)
        throw Refusal{kWrongCipher};
    return Join({Part(card, 1, sm2::kPointLength), Part(card, card.size() - kDigest, kDigest),
                 Part(card, 1 + sm2::kPointLength, card.size() - 1 - sm2::kCipherOverhead)});
}

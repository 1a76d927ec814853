#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/crypto/sm2.h"
#include "didu/testkit/newer/newer_firmware.h"
#include "didu/testkit/newer/status_words.h"

// Containers with their keys and certificates, and all that is done with SM2 keys.

namespace
{

constexpr size_t kMostContainers = 16;
constexpr size_t kLongestName = 64;
constexpr size_t kLargestCertificate = 4096;
constexpr uint32_t kEllipticKeys = 2; // type of a container
constexpr uint32_t kSm4Ecb = 0x401;
constexpr size_t kSessionKeyLength = 16;

// Big numbers stand in fields of twice their length, to the right.
constexpr size_t kHalf = 32;
constexpr uint32_t kBits = 256;

Bytes RightHalf(Payload &payload)
{
    payload.Take(kHalf);
    const uint8_t *number = payload.Take(kHalf);
    return {number, number + kHalf};
}

Bytes PairOfNumbers(Payload &payload)
{
    Bytes pair = RightHalf(payload);
    Append(pair, RightHalf(payload));
    return pair;
}

void AppendPair(Bytes &to, const Bytes &pair)
{
    for (const size_t half : {size_t(0), kHalf}) {
        to.insert(to.end(), kHalf, 0);
        Append(to, pair.data() + half, kHalf);
    }
}

// The length in bits, then the numbers.
Bytes PublicKeyFrom(Payload &payload)
{
    const uint32_t bits = payload.Number();
    const Bytes key = PairOfNumbers(payload);
    if (bits != kBits || !sm2::IsPoint(key))
        throw Refusal{skf_status::kBadData};
    return key;
}

Bytes PrivateKeyFrom(Payload &payload)
{
    const uint32_t bits = payload.Number();
    const Bytes key = RightHalf(payload);
    if (bits != kBits || sm2::PublicKey(key).empty())
        throw Refusal{skf_status::kBadData};
    return key;
}

Bytes PublicKeyBlob(const Bytes &key)
{
    Bytes blob = NumberBytes(kBits);
    AppendPair(blob, key);
    return blob;
}

Bytes SignatureBlob(const Bytes &signature)
{
    Bytes blob;
    AppendPair(blob, signature);
    return blob;
}

} // namespace

NewerFirmware::Container &NewerFirmware::ContainerOf(uint32_t number)
{
    Application &application = Current();
    if (number == 0 || number > m_opened.size())
        throw Refusal{skf_status::kBadHandle};
    const std::string prefix = m_current + '\n', &opened = m_opened[number - 1];
    if (opened.compare(0, prefix.size(), prefix) != 0)
        throw Refusal{skf_status::kBadHandle}; // an application, or of another one
    const auto found = application.containers.find(opened.substr(prefix.size()));
    if (found == application.containers.end())
        throw Refusal{skf_status::kBadHandle};
    return found->second;
}

Bytes NewerFirmware::CreateContainer(Payload &payload)
{
    const std::string name = payload.Text();
    Application &application = CurrentForUser();
    if (name.empty() || name.size() > kLongestName)
        throw Refusal{skf_status::kBadNameLength};
    if (application.containers.count(name))
        throw Refusal{skf_status::kFileExists};
    if (application.containers.size() == kMostContainers)
        throw Refusal{skf_status::kTooManyContainers};
    if (m_power.TakePage())
        application.containers[name] = {};
    return NumberBytes(NumberOf(m_current + '\n' + name));
}

Bytes NewerFirmware::DeleteContainer(Payload &payload)
{
    const std::string name = payload.Text();
    Application &application = CurrentForUser();
    if (!application.containers.count(name))
        throw Refusal{skf_status::kNoFile};
    if (m_power.TakePage())
        application.containers.erase(name);
    return {};
}

Bytes NewerFirmware::ListContainers(Payload &)
{
    return NameList(Current().containers);
}

Bytes NewerFirmware::OpenContainer(Payload &payload)
{
    const std::string name = payload.Text();
    if (!Current().containers.count(name))
        throw Refusal{skf_status::kNoFile};
    return NumberBytes(NumberOf(m_current + '\n' + name));
}

Bytes NewerFirmware::CloseContainer(Payload &payload)
{
    ContainerOf(payload.Number());
    return {};
}

Bytes NewerFirmware::ContainerType(Payload &payload)
{
    const Container &container = ContainerOf(payload.Number());
    return NumberBytes(container.keys[0] || container.keys[1] ? kEllipticKeys : 0);
}

Bytes NewerFirmware::ImportCertificate(Payload &payload)
{
    Container &container = ContainerOf(payload.Number());
    const bool signs = payload.Byte() != 0;
    const Bytes certificate = payload.Rest();
    CurrentForUser();
    if (certificate.empty() || certificate.size() > kLargestCertificate)
        throw Refusal{skf_status::kBadDataLength};
    if (m_power.TakePage())
        container.certificates[signs] = certificate;
    return {};
}

Bytes NewerFirmware::ExportCertificate(Payload &payload)
{
    const Container &container = ContainerOf(payload.Number());
    const Bytes &certificate = container.certificates[payload.Byte() != 0];
    if (certificate.empty())
        throw Refusal{skf_status::kNoCertificate};
    return certificate;
}

Bytes NewerFirmware::ExportPublicKey(Payload &payload)
{
    const Container &container = ContainerOf(payload.Number());
    const std::optional<KeyPair> &keys = container.keys[payload.Byte() != 0];
    if (!keys)
        throw Refusal{skf_status::kNoKey};
    return PublicKeyBlob(keys->publicKey);
}

// For signing, whatever the algorithm number says; the other pair is imported.
Bytes NewerFirmware::GenerateKeyPair(Payload &payload)
{
    Container &container = ContainerOf(payload.Number());
    payload.Number();
    CurrentForUser();
    KeyPair keys;
    keys.privateKey = sm2::NewPrivateKey(m_random);
    keys.publicKey = sm2::PublicKey(keys.privateKey);
    if (m_power.TakePage())
        container.keys[1] = keys;
    return PublicKeyBlob(keys.publicKey);
}

Bytes NewerFirmware::ImportKeyPair(Payload &payload)
{
    Container &container = ContainerOf(payload.Number());
    CurrentForUser();
    payload.Number(); // version
    const uint32_t algorithm = payload.Number(), bits = payload.Number();
    const Bytes enciphered = RightHalf(payload), publicKey = PublicKeyFrom(payload);
    Bytes wrapped = PairOfNumbers(payload);
    Append(wrapped, payload.Take(32), 32);
    const size_t length = payload.Number();
    Append(wrapped, payload.Take(length), length);

    if (!container.keys[1])
        throw Refusal{skf_status::kNoKey};
    const std::optional<Bytes> key = sm2::Decrypt(container.keys[1]->privateKey, wrapped);
    if (algorithm != kSm4Ecb || bits != kBits || !key || key->size() != kSessionKeyLength)
        throw Refusal{skf_status::kBadData};
    const Bytes privateKey = ciphers::Decrypt("SM4-ECB", *key, {}, enciphered);
    if (sm2::PublicKey(privateKey) != publicKey)
        throw Refusal{skf_status::kBadData};
    if (m_power.TakePage())
        container.keys[0] = KeyPair{privateKey, publicKey};
    return {};
}

Bytes NewerFirmware::Sign(Payload &payload)
{
    const Container &container = ContainerOf(payload.Number());
    const Bytes digest = payload.Rest();
    CurrentForUser();
    if (digest.size() != 32)
        throw Refusal{skf_status::kBadDataLength};
    if (!container.keys[1])
        throw Refusal{skf_status::kNoKey};
    return SignatureBlob(sm2::Sign(container.keys[1]->privateKey, digest, m_random));
}

Bytes NewerFirmware::Verify(Payload &payload)
{
    const Bytes key = PublicKeyFrom(payload);
    const uint8_t *digest = payload.Take(32);
    if (!sm2::Verify(key, {digest, digest + 32}, PairOfNumbers(payload)))
        throw Refusal{skf_status::kBadSignature};
    return {};
}

Bytes NewerFirmware::ExportSessionKey(Payload &payload)
{
    ContainerOf(payload.Number());
    payload.Number(); // algorithm
    return sm2::Encrypt(PublicKeyFrom(payload), m_random.Take(kSessionKeyLength), m_random);
}

Bytes NewerFirmware::EncryptWithGivenKey(Payload &payload)
{
    const Bytes key = PublicKeyFrom(payload);
    const std::string text = payload.LongText();
    if (text.empty())
        throw Refusal{skf_status::kBadDataLength};
    return sm2::Encrypt(key, {text.begin(), text.end()}, m_random);
}

Bytes NewerFirmware::DecryptWithGivenKey(Payload &payload)
{
    const Bytes key = PrivateKeyFrom(payload);
    const std::optional<Bytes> text = sm2::Decrypt(key, payload.Rest());
    if (!text)
        throw Refusal{skf_status::kBadData};
    return *text;
}

Bytes NewerFirmware::SignWithGivenKey(Payload &payload)
{
    const Bytes key = PrivateKeyFrom(payload), digest = payload.Rest();
    if (digest.size() != 32)
        throw Refusal{skf_status::kBadDataLength};
    return SignatureBlob(sm2::Sign(key, digest, m_random));
}

// The key was wrapped for the container's encryption keys, or for its only ones.
Bytes NewerFirmware::ImportSessionKey(Payload &payload)
{
    const Container &container = ContainerOf(payload.Number());
    const std::string wrapped = payload.LongText();
    CurrentForUser();
    const std::optional<KeyPair> &keys = container.keys[container.keys[0] ? 0 : 1];
    if (!keys)
        throw Refusal{skf_status::kNoKey};
    const std::optional<Bytes> key =
        sm2::Decrypt(keys->privateKey, {wrapped.begin(), wrapped.end()});
    if (!key || key->size() != kSessionKeyLength)
        throw Refusal{skf_status::kBadData};
    return *key;
}

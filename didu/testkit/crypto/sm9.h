#pragma once

#include "didu/testkit/crypto/random_source.h"

#include <optional>

// SM9 as the chips of older keys do it, and as a key centre does it that makes keys for users.
// Numbers are 32 bytes, big-endian. A point of the first group is x and y; one of the second x and
// y, too, but each has two parts, the one with u first.
namespace sm9
{

constexpr size_t kFirstPoint = 64;
constexpr size_t kSecondPoint = 128;

// What a private key is for; it goes into the key.
enum class Use : uint8_t
{
    Sign = 1,
    Agree = 2,
    Encrypt = 3,
};

// ---- The key centre ----

Bytes NewNumber(RandomSource &random);                // a master key, or a secret number
Bytes SigningMasterPublicKey(const Bytes &master);    // of the second group
Bytes EncryptionMasterPublicKey(const Bytes &master); // of the first group
// For signing of the first group, else of the second.
Bytes UserKey(const Bytes &master, const Bytes &identity, Use use);

// ---- Users ----

bool IsFirstPoint(const Bytes &point);
bool IsSecondPoint(const Bytes &point);

// h, then the point S.
constexpr size_t kSignature = 32 + kFirstPoint;
Bytes Sign(const Bytes &userKey, const Bytes &masterPublicKey, const Bytes &message,
           RandomSource &random);
bool Verify(const Bytes &masterPublicKey, const Bytes &identity, const Bytes &message,
            const Bytes &signature);

struct Package
{
    Bytes point, key;
};
Package Encapsulate(const Bytes &masterPublicKey, const Bytes &identity, size_t keyLength,
                    RandomSource &random);
Bytes Decapsulate(const Bytes &userKey, const Bytes &identity, const Bytes &point,
                  size_t keyLength);

// Point (64), digest (32), text.
constexpr size_t kCipherOverhead = kFirstPoint + 32;
Bytes Encrypt(const Bytes &masterPublicKey, const Bytes &identity, const Bytes &text,
              RandomSource &random);
std::optional<Bytes> Decrypt(const Bytes &userKey, const Bytes &identity, const Bytes &cipher);

// Agreement: each makes a temporary public key for the other from a secret number, then both know
// the same key.
Bytes TemporaryKey(const Bytes &masterPublicKey, const Bytes &otherIdentity, const Bytes &secret);
struct Agreement
{
    Bytes beginnerIdentity, answererIdentity;
    Bytes beginnerTemporaryKey, answererTemporaryKey;
};
Bytes AgreedKey(const Agreement &agreement, bool begins, const Bytes &masterPublicKey,
                const Bytes &userKey, const Bytes &secret, size_t length);

} // namespace sm9

#include "didu/legacy/ciphers/pin_proof.h"

#include "didu/legacy/ciphers/aes128.h"
#include "didu/legacy/ciphers/ciphers.h"
#include "didu/legacy/ciphers/key_secrets.h"
#include "didu/shared/secret_memory.h"

#include <cstring>

namespace
{
constexpr int kDigestRounds = 8;
}

PinKeys::~PinKeys()
{
    WipeMemory(key, sizeof key);
    WipeMemory(digest, sizeof digest);
}

void DerivePinKeys(const char *pin, size_t length, const uint8_t challenge[kPinChallenge],
                   PinKeys &keys)
{
    SHA1Context context;
    const WipeAtEnd wipe(&context, sizeof context);
    SHA1Reset(&context);
    SHA1Input(&context, reinterpret_cast<const uint8_t *>(pin), static_cast<unsigned int>(length));
    SHA1Input(&context, challenge, kPinChallenge);
    SHA1Result(&context);
    for (int i = 0; i < 20; ++i)
        keys.digest[i] = static_cast<uint8_t>(context.Message_Digest[i / 4] >> (24 - 8 * (i % 4)));
    for (int round = 1; round < kDigestRounds; ++round)
        SHA1(keys.digest, sizeof keys.digest, keys.digest);
    memcpy(keys.key, keys.digest, sizeof keys.key);
    SHA1(keys.digest, sizeof keys.digest, keys.digest);
}

bool MakePinProof(const PinKeys &keys, uint8_t proof[16])
{
    uint8_t block[16];
    const WipeAtEnd wipe(block, sizeof block);
    if (!ReadKeySecret("pin_proof_block", block, sizeof block))
        return false;
    for (int i = 0; i < 16; ++i)
        block[i] ^= keys.ProofStart()[i];
    Aes128(keys.key).Encrypt(block, proof);
    return true;
}

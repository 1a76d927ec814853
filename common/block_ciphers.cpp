// The members of CEncryptionManager that apply DES and TEA to whole buffers.
#include "common/des.h"
#include "common/encryption_manager.h"
#include "common/tea.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t kBlock = 8;
constexpr uint8_t kInitialisationVector[kBlock] = {0x12, 0x34, 0x56, 0x78, 0x90, 0xAB, 0xCD, 0xEF};

struct RoundKeys
{
    explicit RoundKeys(const uint8_t *key) { DES::GenerateSubKey(keys, key); }
    void Apply(uint8_t *block, bool encrypt) const
    {
        DES::DESProgress(block, block, keys, encrypt);
    }
    uint8_t keys[16][48];
};

bool AreWholeBlocks(const void *source, uint32_t length, const void *key, const void *destination)
{
    return source && key && destination && length > 0 && length % kBlock == 0;
}

bool SingleDes(const void *source, uint32_t length, const void *key, void *destination,
               bool encrypt)
{
    if (!AreWholeBlocks(source, length, key, destination))
        return false;
    const RoundKeys keys(static_cast<const uint8_t *>(key));
    auto *block = static_cast<uint8_t *>(destination);
    memmove(block, source, length);
    for (uint32_t i = 0; i < length; i += kBlock)
        keys.Apply(block + i, encrypt);
    return true;
}

void XorBlock(uint8_t *block, const uint8_t *other)
{
    for (uint32_t i = 0; i < kBlock; ++i)
        block[i] ^= other[i];
}

// Every block is mixed with the cipher text of the one before it.
bool TripleDes(const void *source, uint32_t length, const void *key, void *destination,
               bool encrypt)
{
    if (!AreWholeBlocks(source, length, key, destination))
        return false;
    const auto *keyBytes = static_cast<const uint8_t *>(key);
    const RoundKeys key1(keyBytes), key2(keyBytes + 8), key3(keyBytes + 16);
    auto *block = static_cast<uint8_t *>(destination);
    memmove(block, source, length);
    uint8_t chain[kBlock], cipherText[kBlock];
    memcpy(chain, kInitialisationVector, kBlock);
    for (uint32_t i = 0; i < length; i += kBlock, block += kBlock) {
        if (encrypt) {
            XorBlock(block, chain);
            key1.Apply(block, true);
            key2.Apply(block, false);
            key3.Apply(block, true);
            memcpy(chain, block, kBlock);
        } else {
            memcpy(cipherText, block, kBlock);
            key3.Apply(block, false);
            key2.Apply(block, true);
            key1.Apply(block, false);
            XorBlock(block, chain);
            memcpy(chain, cipherText, kBlock);
        }
    }
    return true;
}

} // namespace

bool CEncryptionManager::EncryptDES(const void *source, uint32_t length, const void *key,
                                    void *destination)
{
    return SingleDes(source, length, key, destination, true);
}

bool CEncryptionManager::DecryptDES(const void *source, uint32_t length, const void *key,
                                    void *destination)
{
    return SingleDes(source, length, key, destination, false);
}

bool CEncryptionManager::Encrypt3DES(const void *source, uint32_t length, const void *key,
                                     void *destination)
{
    return TripleDes(source, length, key, destination, true);
}

bool CEncryptionManager::Decrypt3DES(const void *source, uint32_t length, const void *key,
                                     void *destination)
{
    return TripleDes(source, length, key, destination, false);
}

bool CEncryptionManager::EncryptTEA(const void *source, uint32_t length, const char *key,
                                    char *destination, uint32_t &size)
{
    const uint64_t needed = (uint64_t(length) + 7) / 8 * 16;
    if (size < needed || !key || (length > 0 && (!source || !destination)))
        return false;
    const auto *bytes = static_cast<const uint8_t *>(source);
    for (uint32_t i = 0; i < length; i += kBlock) {
        uint8_t block[kBlock] = {};
        memcpy(block, bytes + i, std::min(kBlock, length - i));
        TEA::EnCode(block, block, key);
        char text[2 * kBlock + 1];
        TEA::ByteArrayToHexString(block, text, kBlock);
        memcpy(destination + 2 * size_t(i), text, 2 * kBlock);
    }
    size = static_cast<uint32_t>(needed);
    return true;
}

bool CEncryptionManager::DecryptTEA(const char *source, uint32_t length, const char *key,
                                    void *destination, uint32_t &size)
{
    const uint32_t blocks = length / 16;
    if (size < blocks * kBlock || !key || (blocks > 0 && (!source || !destination)))
        return false;
    auto *out = static_cast<uint8_t *>(destination);
    for (uint32_t i = 0; i < blocks; ++i) {
        char text[17] = {};
        memcpy(text, source + size_t(i) * 16, 16);
        uint8_t block[kBlock] = {};
        TEA::HexStringToByteArray(text, block);
        TEA::DeCode(block, out + size_t(i) * kBlock, key);
    }
    size = blocks * kBlock;
    return true;
}

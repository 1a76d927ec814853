#include "common/encryption_manager.h"

#include "common/file_pro.h"

#include <array>
#include <cstring>
#include <vector>

namespace
{

constexpr size_t kMaximumKeyLength = 33;

// Shifts every byte by the key's bytes in turn, forth or back.
template <typename Key>
void ShiftBytes(const void *source, uint32_t length, const Key &key, uint32_t keyLength, int sign,
                void *destination)
{
    const auto *in = static_cast<const uint8_t *>(source);
    auto *out = static_cast<uint8_t *>(destination);
    for (uint32_t i = 0, k = 0; i < length; ++i) {
        out[i] = static_cast<uint8_t>(in[i] + sign * key[k]);
        if (++k == keyLength)
            k = 0;
    }
}

bool Caesar(const void *source, uint32_t length, int32_t shift, int sign, void *destination)
{
    if (shift < -255 || shift > 255)
        return false;
    ShiftBytes(source, length, &shift, 1, sign, destination);
    return true;
}

// Data shorter than the key uses a key folded to its length: the sums of the bytes that lie this
// far apart, as often as the length goes into the key.
std::vector<uint8_t> FoldKey(const std::string &key, size_t length)
{
    std::vector<uint8_t> folded(length);
    for (size_t i = 0; i < length; ++i) {
        unsigned int sum = 0;
        for (size_t fold = 0; fold < key.size() / length; ++fold)
            sum += static_cast<uint8_t>(key[i + fold * length]);
        folded[i] = static_cast<uint8_t>(sum % 255);
    }
    return folded;
}

bool Vigenere(const void *source, uint32_t length, const char *keyText, int sign, void *destination)
{
    const std::string key = keyText ? keyText : "";
    if (key.empty() || key.size() > kMaximumKeyLength)
        return false;
    const std::vector<uint8_t> used =
        length < key.size() ? FoldKey(key, length) : std::vector<uint8_t>(key.begin(), key.end());
    ShiftBytes(source, length, used, static_cast<uint32_t>(used.size()), sign, destination);
    return true;
}

template <typename Transform>
int32_t TransformFile(const std::string &sourcePath, const std::string &destinationPath,
                      const Transform &transform)
{
    const long size = CFilePro::size(sourcePath);
    if (size <= 0)
        return CEncryptionManager::kSourceEmpty;
    if (size > INT32_MAX)
        return CEncryptionManager::kSourceNotRead;
    std::vector<uint8_t> data(static_cast<size_t>(size));
    if (CFilePro::LoadFile(sourcePath, data.data(), data.size()) != CFilePro::kOk)
        return CEncryptionManager::kSourceNotRead;
    if (!transform(data.data(), static_cast<uint32_t>(size)))
        return CEncryptionManager::kRefused;
    if (CFilePro::SaveFile(data.data(), static_cast<int>(size), destinationPath) != CFilePro::kOk)
        return CEncryptionManager::kDestinationNotWritten;
    return CEncryptionManager::kDone;
}

constexpr char ENCODE_BASE64_TABLE[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::array<uint8_t, 256> build_decoding_table()
{
    std::array<uint8_t, 256> table{};
    for (uint8_t i = 0; i < 64; ++i)
        table[static_cast<uint8_t>(ENCODE_BASE64_TABLE[i])] = i;
    return table;
}

constexpr std::array<uint8_t, 256> DECODE_BASE64_TABLE = build_decoding_table();

} // namespace

bool CEncryptionManager::EncryptCaesar(const void *source, uint32_t length, int32_t shift,
                                       void *destination)
{
    return Caesar(source, length, shift, 1, destination);
}

bool CEncryptionManager::DecryptCaesar(const void *source, uint32_t length, int32_t shift,
                                       void *destination)
{
    return Caesar(source, length, shift, -1, destination);
}

int32_t CEncryptionManager::EncryptCaesar(const std::string &sourcePath, int32_t shift,
                                          const std::string &destinationPath)
{
    return TransformFile(sourcePath, destinationPath, [&](void *data, uint32_t length) {
        return EncryptCaesar(data, length, shift, data);
    });
}

int32_t CEncryptionManager::DecryptCaesar(const std::string &sourcePath, int32_t shift,
                                          const std::string &destinationPath)
{
    return TransformFile(sourcePath, destinationPath, [&](void *data, uint32_t length) {
        return DecryptCaesar(data, length, shift, data);
    });
}

bool CEncryptionManager::EncryptVigenere(const void *source, uint32_t length, const char *key,
                                         void *destination)
{
    return length == 0 || Vigenere(source, length, key, 1, destination);
}

bool CEncryptionManager::DecryptVigenere(const void *source, uint32_t length, const char *key,
                                         void *destination)
{
    return length != 0 && Vigenere(source, length, key, -1, destination);
}

int32_t CEncryptionManager::EncryptVigenere(const std::string &sourcePath, const char *key,
                                            const std::string &destinationPath)
{
    return TransformFile(sourcePath, destinationPath, [&](void *data, uint32_t length) {
        return EncryptVigenere(data, length, key, data);
    });
}

int32_t CEncryptionManager::DecryptVigenere(const std::string &sourcePath, const char *key,
                                            const std::string &destinationPath)
{
    return TransformFile(sourcePath, destinationPath, [&](void *data, uint32_t length) {
        return DecryptVigenere(data, length, key, data);
    });
}

bool CEncryptionManager::EncodeBase64(const void *source, uint32_t length, char *destination,
                                      uint32_t &size)
{
    static constexpr uint32_t mod_table[] = {0, 2, 1};
    const uint64_t needed = 4 * ((uint64_t(length) + 2) / 3);
    if (!source || needed > UINT32_MAX || (destination && size < needed))
        return false;
    size = static_cast<uint32_t>(needed);
    if (!destination)
        return true;

    const auto *bytes = static_cast<const uint8_t *>(source);
    const auto byteAt = [&](uint32_t i) { return i < length ? uint32_t(bytes[i]) : 0; };
    char *next = destination;
    for (uint32_t i = 0; i < length; i += 3) {
        const uint32_t group = byteAt(i) << 16 | byteAt(i + 1) << 8 | byteAt(i + 2);
        for (int shift = 18; shift >= 0; shift -= 6)
            *next++ = ENCODE_BASE64_TABLE[group >> shift & 63];
    }
    memset(next - mod_table[length % 3], '=', mod_table[length % 3]);
    return true;
}

bool CEncryptionManager::DecodeBase64(const char *source, uint32_t length, void *destination,
                                      uint32_t &size)
{
    if (!source || length % 4 != 0)
        return false;
    uint32_t decoded = length / 4 * 3;
    if (length > 0 && source[length - 1] == '=')
        decoded -= source[length - 2] == '=' ? 2 : 1;
    if (!destination) {
        size = decoded;
        return true;
    }

    size = decoded < size ? decoded : size;
    auto *out = static_cast<uint8_t *>(destination);
    for (uint32_t i = 0, written = 0; i < length && written < size; i += 4) {
        uint32_t group = 0;
        for (uint32_t k = 0; k < 4; ++k)
            group = group << 6 | DECODE_BASE64_TABLE[static_cast<uint8_t>(source[i + k])];
        for (int shift = 16; shift >= 0 && written < size; shift -= 8)
            out[written++] = static_cast<uint8_t>(group >> shift);
    }
    return true;
}

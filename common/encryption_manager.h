#pragma once

#include <cstdint>
#include <string>

// Byte transforms over the caller's buffers, and Base64. No state; any thread may call them.
// Source and destination may be the same buffer. Refused calls give false and change nothing.
class CEncryptionManager
{
public:
    // Results of the file forms.
    static constexpr int kDone = 0;
    static constexpr int kDestinationNotWritten = -10995;
    static constexpr int kSourceNotRead = -10996;
    static constexpr int kRefused = -10998;
    static constexpr int kSourceEmpty = -10999; // or missing

    // Adds the shift, -255 to 255, to every byte.
    static bool EncryptCaesar(const void *source, uint32_t length, int32_t shift,
                              void *destination);
    static bool DecryptCaesar(const void *source, uint32_t length, int32_t shift,
                              void *destination);
    static int32_t EncryptCaesar(const std::string &sourcePath, int32_t shift,
                                 const std::string &destinationPath);
    static int32_t DecryptCaesar(const std::string &sourcePath, int32_t shift,
                                 const std::string &destinationPath);

    // Adds a text key of 1 to 33 bytes over and over. The result is as long as the source. Hides
    // data from a casual look; it does not protect secrets.
    static bool EncryptVigenere(const void *source, uint32_t length, const char *key,
                                void *destination);
    static bool DecryptVigenere(const void *source, uint32_t length, const char *key,
                                void *destination);
    static int32_t EncryptVigenere(const std::string &sourcePath, const char *key,
                                   const std::string &destinationPath);
    static int32_t DecryptVigenere(const std::string &sourcePath, const char *key,
                                   const std::string &destinationPath);

    // `size` is the destination's capacity on entry and what was written afterwards. Without a
    // destination the call gives the size needed. No terminating zero is written.
    static bool EncodeBase64(const void *source, uint32_t length, char *destination,
                             uint32_t &size);
    static bool DecodeBase64(const char *source, uint32_t length, void *destination,
                             uint32_t &size);

    // DES in ECB mode and triple DES in CBC mode: keys of 8 and 24 bytes, lengths a multiple of 8.
    static bool EncryptDES(const void *source, uint32_t length, const void *key, void *destination);
    static bool DecryptDES(const void *source, uint32_t length, const void *key, void *destination);
    static bool Encrypt3DES(const void *source, uint32_t length, const void *key,
                            void *destination);
    static bool Decrypt3DES(const void *source, uint32_t length, const void *key,
                            void *destination);

    // TEA with a key of 32 hexadecimal digits; the cipher text is hexadecimal too. `size` as above.
    static bool EncryptTEA(const void *source, uint32_t length, const char *key, char *destination,
                           uint32_t &size);
    static bool DecryptTEA(const char *source, uint32_t length, const char *key, void *destination,
                           uint32_t &size);
};

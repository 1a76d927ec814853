#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Bytes to Base64 text and back. Any thread may call both.
class CBase64Utl
{
public:
    static bool Base64Encode(const unsigned char *input, size_t inlen, std::string &out);

    // Takes a data URL too ("data:...,"), and text broken into lines of 76 characters. The caller
    // owns the output. Behind it stand, uncounted, a zero byte or, for an image, the end mark of a
    // JPEG. Without success both outputs stay as they were.
    static bool Base64Decode(const std::string &input, unsigned char *&output, uint32_t &outlen,
                             bool bImage);
};

#pragma once

#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <cstddef>

// An SM2 ciphertext as keys send and take it: x, y and hash in 32 bytes each, then the encrypted
// bytes.
constexpr size_t kCompactHeader = 96;
constexpr size_t kCipherBlobHeader = offsetof(ECCCIPHERBLOB, Cipher);
constexpr size_t kLongestCipher = 65536; // of encrypted bytes

// `length` is at least kCompactHeader; the blob has room for the rest after its header.
void ToBlob(const uint8_t *compact, size_t length, ECCCIPHERBLOB &blob);
Command &AppendCompact(Command &command, const ECCCIPHERBLOB &blob);

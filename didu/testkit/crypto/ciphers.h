#pragma once

#include "didu/testkit/firmware.h"

// OpenSSL's ciphers and digests by their names. No padding: the data are whole blocks.
namespace ciphers
{

Bytes Encrypt(const char *cipher, const Bytes &key, const Bytes &vector, const Bytes &data);
Bytes Decrypt(const char *cipher, const Bytes &key, const Bytes &vector, const Bytes &data);
Bytes Digest(const char *digest, const Bytes &data);

} // namespace ciphers

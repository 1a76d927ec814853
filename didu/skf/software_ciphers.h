#pragma once

#include "didu/skf/host_ciphers.h"

// Our own SM4 and SM3, for systems whose library has none.
std::unique_ptr<Sm4Cipher> MakeSoftwareSm4(Sm4Cipher::Mode mode, bool encrypts, const uint8_t *key);
std::unique_ptr<HostDigest> MakeSoftwareSm3();

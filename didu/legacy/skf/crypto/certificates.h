#pragma once

#include "didu/legacy/skf/crypto/rsa.h"

#include <optional>

// The certificate in that DER, or the end with the code.
OpensslCertificate ParseCertificate(const ByteView &der, ULONG code = SAR_FAIL);

// IN_GetModulusFromCert: the modulus of an RSA key, else the key as the certificate has it, which
// is a point of 65 bytes for SM2.
SecretBytes KeyNumberIn(const X509 &certificate);

// Nothing for keys of other kinds; SAR_FAIL for longer ones than the record holds.
std::optional<RSAPUBLICKEYBLOB> RsaKeyIn(const X509 &certificate);

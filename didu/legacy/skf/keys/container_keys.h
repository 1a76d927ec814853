#pragma once

#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/crypto/algorithms.h"

// The file of a container's private key; SAR_FILE_NOT_EXIST when it has none.
uint16_t PrivateKeyOf(ContainerCall &container, bool isSignature);

// A random key to be wrapped for somebody, at least 16 bytes long.
SecretBytes NewSessionKey(const Token &token, const CipherChoice &choice);

// IN_ExportPublicKey: an ECCPUBLICKEYBLOB or an RSAPUBLICKEYBLOB. SAR_KEYNOTFOUNTERR when the
// container has neither.
SecretBytes PublicKeyOf(ContainerCall &container, bool isSignature);

#pragma once

#include "didu/legacy/skf/core/call.h"

// Signs a message, usually a record in DER, with a container's signature key on the card. SM2 needs
// the signer's public point, for RSA that is empty. SM2 signatures come in DER, too.
// SAR_INVALIDPARAMERR when the digest's algorithm doesn't go with the key.
SecretBytes IN_Sign(ContainerCall &container, ULONG algorithm, const SecretBytes &point,
                    const ByteView &message);

// Signatures differ in length from call to call: whoever asks for the length is told a little more,
// so that the next one fits.
constexpr ULONG kSpareRoom = 5;
void GiveSigned(const SecretBytes &record, ULONG spareRoom, BYTE *buffer, ULONG *length);

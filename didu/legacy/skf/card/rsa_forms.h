#pragma once

#include "didu/legacy/skf/card/key_commands.h"

// How the card is told a padding of RSA: in a parameter of the command, and by the number of a
// digest behind the data, unless that is 0.
struct RsaForm
{
    uint8_t parameter, digest;
};

// Each refuses what belongs to the other.
RsaForm FormOfCipher(RsaPadding padding);
RsaForm FormOfSignature(RsaPadding padding);

inline Apdu &AppendDigest(Apdu &to, uint8_t digest)
{
    return digest ? to.Byte(0x0C).Byte(digest) : to;
}

#pragma once

#include "didu/legacy/skf/card/key_commands.h"
#include "didu/legacy/skf/skf.h"

// What the numbers of symmetric algorithms mean: how the card calls the algorithm, its mode, and
// whether the card has to do it or the host can.
struct CipherChoice
{
    enum Mode : uint8_t
    {
        Ecb = CardCipher::Ecb,
        Cbc = CardCipher::Cbc,
        Ofb = 0x30
    };
    TokenAlgorithm algorithm;
    Mode mode;

    size_t KeyLength() const;
    size_t Block() const { return algorithm == kTokenDes || algorithm == kToken3Des ? 8 : 16; }
    bool IsOnCard() const { return algorithm == kTokenSm1 || algorithm == kTokenSsf33; }
};

CipherChoice IN_GetAlgIDAndMode(ULONG algorithm); // SAR_INVALIDPARAMERR for all others

// The same for algorithms under which key pairs come to a key.
TokenAlgorithm WrappingAlgorithm(ULONG algorithm);

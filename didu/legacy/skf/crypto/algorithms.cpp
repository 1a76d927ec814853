#include "didu/legacy/skf/crypto/algorithms.h"

#include "didu/legacy/skf/core/result_codes.h"

namespace
{

struct Row
{
    ULONG number;
    CipherChoice choice;
    bool wrapsKeyPairs;
};
constexpr Row kAlgorithms[] = {
    {SGD_SM1_ECB, {kTokenSm1, CipherChoice::Ecb}, true},
    {SGD_SM1_CBC, {kTokenSm1, CipherChoice::Cbc}, true},
    {SGD_SM1_MAC, {kTokenSm1, CipherChoice::Cbc}, false},
    {SGD_SSF33_ECB, {kTokenSsf33, CipherChoice::Ecb}, true},
    {SGD_SSF33_CBC, {kTokenSsf33, CipherChoice::Cbc}, true},
    {SGD_SSF33_MAC, {kTokenSsf33, CipherChoice::Cbc}, false},
    {SGD_SM4_ECB, {kTokenSm4, CipherChoice::Ecb}, true},
    {SGD_SM4_CBC, {kTokenSm4, CipherChoice::Cbc}, true},
    {SGD_SM4_MAC, {kTokenSm4, CipherChoice::Cbc}, false},
    {SGD_SM4_OFB, {kTokenSm4, CipherChoice::Ofb}, false},
    {SGD_AES256_ECB, {kTokenAes256, CipherChoice::Ecb}, true},
    {SGD_AES256_CBC, {kTokenAes256, CipherChoice::Cbc}, true},
    {SGD_DES_ECB, {kTokenDes, CipherChoice::Ecb}, false},
    {SGD_DES_CBC, {kTokenDes, CipherChoice::Cbc}, false},
    {SGD_3DES_ECB, {kToken3Des, CipherChoice::Ecb}, true},
    {SGD_3DES_CBC, {kToken3Des, CipherChoice::Cbc}, true},
};

const Row &Find(ULONG algorithm)
{
    for (const Row &row : kAlgorithms)
        if (row.number == algorithm)
            return row;
    Fail(SAR_INVALIDPARAMERR);
}

} // namespace

size_t CipherChoice::KeyLength() const
{
    switch (algorithm) {
    case kTokenDes:
        return 8;
    case kToken3Des:
        return 24;
    case kTokenAes256:
        return 32;
    default:
        return 16;
    }
}

CipherChoice IN_GetAlgIDAndMode(ULONG algorithm)
{
    return Find(algorithm).choice;
}

TokenAlgorithm WrappingAlgorithm(ULONG algorithm)
{
    const Row &row = Find(algorithm);
    Require(row.wrapsKeyPairs);
    return row.choice.algorithm;
}

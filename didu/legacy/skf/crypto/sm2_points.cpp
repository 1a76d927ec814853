#include "didu/legacy/skf/crypto/sm2_points.h"

#include "didu/legacy/skf/crypto/sm2.h"

#include <openssl/core_names.h>

namespace
{

constexpr size_t kNumber = 32;

void AppendPadded(SecretBytes &to, const ByteView &number)
{
    Require(number.size <= kNumber);
    to.resize(to.size() + kNumber - number.size);
    Append(to, number);
}

CurvePoint NewPoint()
{
    return CurvePoint(Made(EC_POINT_new(SM2Curve())));
}

} // namespace

const EC_GROUP *SM2Curve()
{
    static const EC_GROUP *const curve = EC_GROUP_new_by_curve_name(NID_sm2);
    return Made(curve);
}

SecretBytes WholePointString(const ByteView &string)
{
    Require(string.size % 2 == 1 && string.size > 1);
    const uint8_t form = string.data[0];
    const ByteView numbers = string.From(1);
    SecretBytes whole = {form};
    switch (form) {
    case 2: // x, and whether y is odd
    case 3:
        AppendPadded(whole, numbers);
        return whole;
    case 6: // both, and that as well
    case 7:
        Require((form & 1) == (numbers.Last(1).data[0] & 1));
        [[fallthrough]];
    case 4:
        AppendPadded(whole, numbers.First(numbers.size / 2));
        AppendPadded(whole, numbers.Last(numbers.size / 2));
        return whole;
    default:
        Fail(SAR_INVALIDPARAMERR);
    }
}

CurvePoint ParsePoint(const ByteView &string)
{
    const SecretBytes whole = WholePointString(string);
    CurvePoint point = NewPoint();
    Require(EC_POINT_oct2point(SM2Curve(), point.get(), whole.data(), whole.size(), nullptr) > 0,
            SAR_UNKNOWNERR);
    return point;
}

SecretBytes PackagePoint(const EC_POINT &point)
{
    SecretBytes string(kPointString);
    Require(EC_POINT_point2oct(SM2Curve(), &point, POINT_CONVERSION_UNCOMPRESSED, string.data(),
                               string.size(), nullptr) == kPointString,
            SAR_UNKNOWNERR);
    return string;
}

bool tcm_ecc_is_point_valid(const ByteView &point)
{
    return !tcm_ecc_point_to_uncompressed(point).empty();
}

SecretBytes tcm_ecc_point_to_uncompressed(const ByteView &point)
{
    try {
        return PackagePoint(*ParsePoint(point));
    } catch (const Failure &) {
        return {};
    }
}

Sm2KeyPair tcm_ecc_genkey()
{
    const OpensslKey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2"));
    BIGNUM *number = nullptr;
    Require(key && EVP_PKEY_get_bn_param(key.get(), OSSL_PKEY_PARAM_PRIV_KEY, &number) > 0,
            SAR_UNKNOWNERR);
    const OpensslNumber owner(number);
    Sm2KeyPair pair;
    pair.privateKey.resize(kNumber);
    Require(BN_bn2binpad(number, pair.privateKey.data(), kNumber) == kNumber, SAR_UNKNOWNERR);
    pair.publicKey = tcm_ecc_point_from_privatekey(pair.privateKey);
    return pair;
}

SecretBytes tcm_ecc_point_from_privatekey(const ByteView &privateKey)
{
    Require(privateKey.size >= 1 && privateKey.size <= kNumber);
    const CurvePoint point = NewPoint();
    Require(EC_POINT_mul(SM2Curve(), point.get(), Number(privateKey).get(), nullptr, nullptr,
                         nullptr) > 0,
            SAR_UNKNOWNERR);
    return PackagePoint(*point);
}

bool tcm_ecc_is_key_match(const ByteView &privateKey, const ByteView &publicKey)
{
    try {
        return tcm_ecc_point_from_privatekey(privateKey) == PackagePoint(*ParsePoint(publicKey));
    } catch (const Failure &) {
        return false;
    }
}

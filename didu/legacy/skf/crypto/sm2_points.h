#pragma once

#include "didu/legacy/skf/crypto/openssl.h"

#include <openssl/ec.h>

// Points of the SM2 curve, for what OpenSSL's keys don't do.

using CurvePoint = std::unique_ptr<EC_POINT, OpensslFree<EC_POINT_clear_free>>;

const EC_GROUP *SM2Curve();

// The point in a string after SEC 1, whose numbers may be shorter than 32 bytes.
// SAR_INVALIDPARAMERR for what is no such string, SAR_UNKNOWNERR for a point that lies elsewhere.
CurvePoint ParsePoint(const ByteView &string);
SecretBytes PackagePoint(const EC_POINT &point); // 04, x and y; SAR_UNKNOWNERR for infinity

// The string with numbers of 32 bytes. Whether the point lies on the curve isn't asked.
SecretBytes WholePointString(const ByteView &string);

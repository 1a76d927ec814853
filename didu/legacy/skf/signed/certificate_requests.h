#pragma once

#include "didu/legacy/skf/crypto/openssl.h"

#include <string>

using OpensslName = std::unique_ptr<X509_NAME, OpensslFree<X509_NAME_free>>;

// The name in a text such as "CN=Somebody, O=Somewhere, C=CN". Its parts may come in any order and
// are put into a fixed one; unknown ones are left out. SAR_INVALIDPARAMERR for what is no text, and
// `tooLong` for a part of more than about 500 bytes.
OpensslName ParseName(const std::string &text, ULONG tooLong);

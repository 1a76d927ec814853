#pragma once

#include "didu/legacy/skf/core/result_codes.h"
#include "didu/legacy/skf/crypto/sm2.h"
#include "didu/legacy/skf/skf.h"

// SM2 keys, signatures and ciphers between callers' records and what computes with them. Numbers
// have 32 bytes and stand at the end of fields of 64, after zeros.

SecretBytes PointIn(const ECCPUBLICKEYBLOB &key); // with 04 before it
ByteView NumberIn(const ECCPRIVATEKEYBLOB &key);
void FillPoint(ECCPUBLICKEYBLOB &key, const ByteView &point); // x and y

SecretBytes SignatureIn(const ECCSIGNATUREBLOB &signature);
void FillSignature(ECCSIGNATUREBLOB &record, const ByteView &signature);

// CipherLen bytes follow the record's header.
SecretBytes CipherIn(const ECCCIPHERBLOB &record);
void FillCipher(ECCCIPHERBLOB &record, const ByteView &cipher);

// Of what fails on the host, callers learn no more than that it does.
template <typename Work>
auto OnHost(Work work)
{
    try {
        return work();
    } catch (const Failure &failure) {
        Fail(failure.code == SAR_MEMORYERR ? SAR_MEMORYERR : SAR_FAIL);
    }
}

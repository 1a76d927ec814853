#include "didu/skf/compact_cipher.h"

#include <cstring>

namespace
{

constexpr size_t kNumber = 32;
constexpr size_t kPadding = ECC_MAX_COORDINATE_LEN - kNumber;

static_assert(kCipherBlobHeader == 164, "ECCCIPHERBLOB must be packed");

// The encrypted bytes stand after the record, in memory that its type doesn't count.
uint8_t *CipherOf(const ECCCIPHERBLOB &blob)
{
    return reinterpret_cast<uint8_t *>(const_cast<ECCCIPHERBLOB *>(&blob)) + kCipherBlobHeader;
}

} // namespace

void ToBlob(const uint8_t *compact, size_t length, ECCCIPHERBLOB &blob)
{
    memset(static_cast<void *>(&blob), 0, kCipherBlobHeader);
    memcpy(blob.XCoordinate + kPadding, compact, kNumber);
    memcpy(blob.YCoordinate + kPadding, compact + kNumber, kNumber);
    memcpy(blob.HASH, compact + 2 * kNumber, sizeof blob.HASH);
    blob.CipherLen = static_cast<ULONG>(length - kCompactHeader);
    memcpy(CipherOf(blob), compact + kCompactHeader, length - kCompactHeader);
}

Command &AppendCompact(Command &command, const ECCCIPHERBLOB &blob)
{
    return command.Bytes(blob.XCoordinate + kPadding, kNumber)
        .Bytes(blob.YCoordinate + kPadding, kNumber)
        .Bytes(blob.HASH, sizeof blob.HASH)
        .Bytes(CipherOf(blob), blob.CipherLen);
}

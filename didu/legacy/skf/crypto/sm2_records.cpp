#include "didu/legacy/skf/crypto/sm2_records.h"

#include <algorithm>

namespace
{

constexpr size_t kNumber = 32;

template <size_t Size>
ByteView End(const BYTE (&field)[Size])
{
    return ByteView(field).Last(kNumber);
}

template <size_t Size>
void Fill(BYTE (&field)[Size], const ByteView &number)
{
    std::fill(std::begin(field), std::end(field) - kNumber, BYTE(0));
    std::copy(number.begin(), number.end(), std::end(field) - kNumber);
}

} // namespace

SecretBytes PointIn(const ECCPUBLICKEYBLOB &key)
{
    SecretBytes point = {0x04};
    Append(point, End(key.XCoordinate));
    Append(point, End(key.YCoordinate));
    return point;
}

ByteView NumberIn(const ECCPRIVATEKEYBLOB &key)
{
    return End(key.PrivateKey);
}

void FillPoint(ECCPUBLICKEYBLOB &key, const ByteView &point)
{
    Require(point.size == 2 * kNumber, SAR_FAIL);
    key.BitLen = 8 * kNumber;
    Fill(key.XCoordinate, point.First(kNumber));
    Fill(key.YCoordinate, point.Last(kNumber));
}

SecretBytes SignatureIn(const ECCSIGNATUREBLOB &signature)
{
    SecretBytes numbers = End(signature.r).Copy();
    Append(numbers, End(signature.s));
    return numbers;
}

void FillSignature(ECCSIGNATUREBLOB &record, const ByteView &signature)
{
    Require(signature.size == kSm2Signature, SAR_FAIL);
    Fill(record.r, signature.First(kNumber));
    Fill(record.s, signature.Last(kNumber));
}

SecretBytes CipherIn(const ECCCIPHERBLOB &record)
{
    SecretBytes cipher = {0x04};
    cipher.reserve(kSm2CipherOverhead + record.CipherLen);
    Append(cipher, End(record.XCoordinate));
    Append(cipher, End(record.YCoordinate));
    Append(cipher, {record.Cipher, record.CipherLen});
    Append(cipher, record.HASH);
    return cipher;
}

void FillCipher(ECCCIPHERBLOB &record, const ByteView &cipher)
{
    Require(cipher.size > kSm2CipherOverhead, SAR_FAIL);
    const ByteView text = cipher.From(kPointString).First(cipher.size - kSm2CipherOverhead);
    Fill(record.XCoordinate, cipher.From(1).First(kNumber));
    Fill(record.YCoordinate, cipher.From(1 + kNumber).First(kNumber));
    std::copy_n(cipher.Last(kSm2Digest).data, kSm2Digest, record.HASH);
    record.CipherLen = static_cast<ULONG>(text.size);
    std::copy(text.begin(), text.end(), record.Cipher);
}

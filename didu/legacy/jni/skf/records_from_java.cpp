#include "didu/legacy/jni/skf/records.h"

#include <algorithm>
#include <cstring>

#define RECORDS "com/middleware/skf/compositedata/"

namespace
{

constexpr size_t kDigest = 32;

jmethodID Method(const JavaCall &java, jobject object, const char *name, const char *signature)
{
    JavaCall::Require(object != nullptr);
    const jmethodID method =
        java.env->GetMethodID(java.env->GetObjectClass(object), name, signature);
    java.StopAtException();
    return method;
}

ULONG NumberFrom(const JavaCall &java, jobject object, const char *name)
{
    const jint number = java.env->CallIntMethod(object, Method(java, object, name, "()I"));
    java.StopAtException();
    return static_cast<ULONG>(number);
}

jobject ObjectFrom(const JavaCall &java, jobject object, const char *name, const char *signature)
{
    const jobject found = java.env->CallObjectMethod(object, Method(java, object, name, signature));
    java.StopAtException();
    return found;
}

SecretBytes BytesFrom(const JavaCall &java, jobject object, const char *name = "getAllBytes")
{
    return java.Bytes(static_cast<jbyteArray>(ObjectFrom(java, object, name, "()[B")));
}

// The bytes of numbers with so many bits, which have to fit their field.
size_t LengthFrom(const JavaCall &java, jobject object, size_t field, ULONG &bits)
{
    bits = NumberFrom(java, object, "getBitLen");
    JavaCall::Require(bits <= field * 8);
    return (bits + 7) / 8;
}

// Numbers that follow each other without gaps
class Numbers
{
public:
    Numbers(const SecretBytes &bytes, size_t length) : m_left(bytes)
    {
        JavaCall::Require(bytes.size() == length);
    }
    template <size_t Size>
    void Take(BYTE (&field)[Size], size_t length)
    {
        const ByteView number = m_left.First(length);
        std::copy(number.begin(), number.end(), std::end(field) - length);
        m_left = m_left.From(length);
    }

private:
    ByteView m_left;
};

} // namespace

RSAPUBLICKEYBLOB GetRSAPublicKeyBlob(const JavaCall &java, jobject key)
{
    RSAPUBLICKEYBLOB blob{};
    blob.AlgID = NumberFrom(java, key, "getAlgID");
    const size_t length = LengthFrom(java, key, sizeof blob.Modulus, blob.BitLen);
    const SecretBytes bytes = BytesFrom(java, key);
    Numbers numbers(bytes, length + sizeof blob.PublicExponent);
    numbers.Take(blob.Modulus, length);
    numbers.Take(blob.PublicExponent, sizeof blob.PublicExponent);
    return blob;
}

void GetRSAPrivateKeyBlob(const JavaCall &java, jobject key, RSAPRIVATEKEYBLOB &blob)
{
    blob.AlgID = NumberFrom(java, key, "getAlgID");
    const size_t length = LengthFrom(java, key, sizeof blob.Modulus, blob.BitLen);
    const size_t half = (length + 1) / 2;
    const SecretBytes bytes = BytesFrom(java, key);
    Numbers numbers(bytes, 2 * length + 5 * half + sizeof blob.PublicExponent);
    numbers.Take(blob.Modulus, length);
    numbers.Take(blob.PublicExponent, sizeof blob.PublicExponent);
    numbers.Take(blob.PrivateExponent, length);
    numbers.Take(blob.Prime1, half);
    numbers.Take(blob.Prime2, half);
    numbers.Take(blob.Prime1Exponent, half);
    numbers.Take(blob.Prime2Exponent, half);
    numbers.Take(blob.Coefficient, half);
}

ECCPUBLICKEYBLOB GetECCPublicKeyBlob(const JavaCall &java, jobject key)
{
    ECCPUBLICKEYBLOB blob{};
    const size_t length = LengthFrom(java, key, sizeof blob.XCoordinate, blob.BitLen);
    const SecretBytes bytes = BytesFrom(java, key);
    Numbers numbers(bytes, 2 * length);
    numbers.Take(blob.XCoordinate, length);
    numbers.Take(blob.YCoordinate, length);
    return blob;
}

void GetECCPrivateKeyBlob(const JavaCall &java, jobject key, ECCPRIVATEKEYBLOB &blob)
{
    const size_t length = LengthFrom(java, key, sizeof blob.PrivateKey, blob.BitLen);
    const SecretBytes bytes = BytesFrom(java, key);
    Numbers(bytes, length).Take(blob.PrivateKey, length);
}

ECCSIGNATUREBLOB GetECCSignatureBlob(const JavaCall &java, jobject signature)
{
    ECCSIGNATUREBLOB blob{};
    ULONG bits = 0;
    const size_t length = LengthFrom(java, signature, sizeof blob.r, bits);
    const SecretBytes bytes = BytesFrom(java, signature);
    Numbers numbers(bytes, 2 * length);
    numbers.Take(blob.r, length);
    numbers.Take(blob.s, length);
    return blob;
}

BLOCKCIPHERPARAM GetBlockCipherParamBlob(const JavaCall &java, jobject parameters)
{
    BLOCKCIPHERPARAM blob{};
    if (!parameters)
        return blob;
    blob.PaddingType = NumberFrom(java, parameters, "getPaddingType");
    blob.FeedBitLen = NumberFrom(java, parameters, "getFeedBitLen");
    const jobject vector = ObjectFrom(java, parameters, "getIV", "()[B");
    if (!vector)
        return blob;
    const SecretBytes bytes = java.Bytes(static_cast<jbyteArray>(vector));
    JavaCall::Require(bytes.size() <= sizeof blob.IV);
    std::copy(bytes.begin(), bytes.end(), blob.IV);
    blob.IVLen = static_cast<ULONG>(bytes.size());
    return blob;
}

LongRecord<ECCCIPHERBLOB> GetECCCipherBlob(const JavaCall &java, jobject cipher)
{
    ULONG bits = 0;
    const size_t length = LengthFrom(java, cipher, ECC_MAX_COORDINATE_LEN, bits);
    const SecretBytes bytes = BytesFrom(java, cipher);
    const size_t numbersLength = 2 * length + kDigest;
    JavaCall::Require(bytes.size() > numbersLength);
    const ByteView text = ByteView(bytes).From(numbersLength);
    LongRecord<ECCCIPHERBLOB> blob(text.size);
    Numbers numbers(bytes, bytes.size());
    numbers.Take(blob->XCoordinate, length);
    numbers.Take(blob->YCoordinate, length);
    numbers.Take(blob->HASH, kDigest);
    blob->CipherLen = static_cast<ULONG>(text.size);
    std::copy(text.begin(), text.end(), blob->Cipher);
    return blob;
}

LongRecord<ENVELOPEDKEYBLOB> GetEnvelopedKey(const JavaCall &java, jobject key)
{
    const ULONG version = NumberFrom(java, key, "getVersion");
    const ULONG algorithm = NumberFrom(java, key, "getSymAlgID");
    const ULONG bits = NumberFrom(java, key, "getBitsLen");
    LongRecord<ECCCIPHERBLOB> cipher = GetECCCipherBlob(
        java, ObjectFrom(java, key, "getECCCipherBlob", "()L" RECORDS "ECCCipher;"));
    const jobject publicKey = ObjectFrom(java, key, "getPubKey", "()L" RECORDS "ECCPublicKey;");
    const SecretBytes privateKey = BytesFrom(java, key, "getEncryptedPriKey");

    LongRecord<ENVELOPEDKEYBLOB> blob(cipher->CipherLen);
    JavaCall::Require(bits <= 8 * sizeof blob->cbEncryptedPriKey &&
                      privateKey.size() <= sizeof blob->cbEncryptedPriKey &&
                      privateKey.size() >= (bits + 7) / 8);
    blob->Version = version;
    blob->ulSymmAlgID = algorithm;
    blob->ulBits = bits;
    blob->PubKey = GetECCPublicKeyBlob(java, publicKey);
    Numbers(privateKey, privateKey.size()).Take(blob->cbEncryptedPriKey, (bits + 7) / 8);
    memcpy(&blob->ECCCipherBlob, cipher.Get(), cipher.bytes.size());
    return blob;
}

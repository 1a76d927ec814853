#include "didu/legacy/jni/java_objects.h"
#include "didu/legacy/jni/skf/records.h"
#include "didu/shared/utf_text.h"

#include <cstring>
#include <string>
#include <vector>

#define RECORDS "com/middleware/skf/compositedata/"

namespace
{

constexpr size_t kEccNumber = 32;

template <typename... Values>
jobject New(const JavaCall &java, const char *name, const char *constructor, Values... values)
{
    const jobject record = NewRecord(java.env, name, constructor, values...);
    java.StopAtException();
    return record;
}

// A text of the library, which may fill its field. What is no UTF-8 counts character by character.
jstring Text(const JavaCall &java, const char *text, size_t longest)
{
    const size_t length = strnlen(text, longest);
    std::u16string converted(length + 1, u'\0');
    const int size = utf8_to_utf16(text, length, converted.data(), converted.size());
    if (size < 0)
        converted.assign(reinterpret_cast<const unsigned char *>(text),
                         reinterpret_cast<const unsigned char *>(text) + length);
    else
        converted.resize(static_cast<size_t>(size));
    const jstring made = java.env->NewString(reinterpret_cast<const jchar *>(converted.data()),
                                             static_cast<jsize>(converted.size()));
    java.StopAtException();
    return made;
}

template <size_t Size>
jstring Text(const JavaCall &java, const CHAR (&field)[Size])
{
    return Text(java, field, Size);
}

template <size_t Size>
jbyteArray End(const JavaCall &java, const BYTE (&field)[Size], size_t length)
{
    return java.Array(ByteView(field).Last(length < Size ? length : Size));
}

size_t BytesOf(ULONG bits)
{
    return bits / 8 + (bits % 8 != 0);
}

} // namespace

jobject GetDevInfoObjec(const JavaCall &java, const DEVINFO &info)
{
    const auto byte = [](BYTE value) { return static_cast<jint>(static_cast<jbyte>(value)); };
    const auto number = [](ULONG value) { return static_cast<jint>(value); };
    return New(java, RECORDS "DevInfo",
               "(BBLjava/lang/String;Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;"
               "BBBBIIIIIIII)V",
               byte(info.Version.major), byte(info.Version.minor), Text(java, info.Manufacturer),
               Text(java, info.Issuer), Text(java, info.Label), Text(java, info.SerialNumber),
               byte(info.HWVersion.major), byte(info.HWVersion.minor),
               byte(info.FirmwareVersion.major), byte(info.FirmwareVersion.minor),
               number(info.AlgSymCap), number(info.AlgAsymCap), number(info.AlgHashCap),
               number(info.DevAuthAlgId), number(info.TotalSpace), number(info.FreeSpace),
               number(info.MaxECCBufferSize), number(info.MaxBufferSize));
}

jobject GetPINInfoObjec(const JavaCall &java, ULONG most, ULONG left, bool isDefault)
{
    return New(java, RECORDS "PINInfo", "(IIZ)V", static_cast<jint>(most), static_cast<jint>(left),
               static_cast<jint>(isDefault));
}

jobject GetFileAttributeObjec(const JavaCall &java, const FILEATTRIBUTE &file)
{
    return New(java, RECORDS "FileAttribute", "(Ljava/lang/String;III)V", Text(java, file.FileName),
               static_cast<jint>(file.FileSize), static_cast<jint>(file.ReadRights),
               static_cast<jint>(file.WriteRights));
}

jobject GetRSAPublicKeyObjec(const JavaCall &java, const RSAPUBLICKEYBLOB &key)
{
    return New(java, RECORDS "RSAPublicKey", "(II[B[B)V", static_cast<jint>(key.AlgID),
               static_cast<jint>(key.BitLen), End(java, key.Modulus, BytesOf(key.BitLen)),
               java.Array(key.PublicExponent));
}

jobject GetRSAPrivateKeyObjec(const JavaCall &java, const RSAPRIVATEKEYBLOB &key)
{
    const size_t length = BytesOf(key.BitLen), half = (length + 1) / 2;
    return New(java, RECORDS "RSAPrivateKey", "(II[B[B[B[B[B[B[B[B)V", static_cast<jint>(key.AlgID),
               static_cast<jint>(key.BitLen), End(java, key.Modulus, length),
               java.Array(key.PublicExponent), End(java, key.PrivateExponent, length),
               End(java, key.Prime1, half), End(java, key.Prime2, half),
               End(java, key.Prime1Exponent, half), End(java, key.Prime2Exponent, half),
               End(java, key.Coefficient, half));
}

jobject GetExportSessionKeyObjec(const JavaCall &java, HANDLE key, const SecretBytes &wrapped)
{
    return New(java, RECORDS "RSAExportSessionKey", "(J[B)V", Number(key), java.Array(wrapped));
}

jobject GetECCPublicKeyObjec(const JavaCall &java, const ECCPUBLICKEYBLOB &key)
{
    const size_t length = BytesOf(key.BitLen);
    return New(java, RECORDS "ECCPublicKey", "(I[B[B)V", static_cast<jint>(key.BitLen),
               End(java, key.XCoordinate, length), End(java, key.YCoordinate, length));
}

jobject GetECCPrivateKeyObjec(const JavaCall &java, const ECCPRIVATEKEYBLOB &key)
{
    return New(java, RECORDS "ECCPrivateKey", "(I[B)V", static_cast<jint>(key.BitLen),
               End(java, key.PrivateKey, BytesOf(key.BitLen)));
}

jobject GetECCSignatureObjec(const JavaCall &java, const ECCSIGNATUREBLOB &signature)
{
    return New(java, RECORDS "ECCSignature", "([B[B)V", End(java, signature.r, kEccNumber),
               End(java, signature.s, kEccNumber));
}

jobject GetECCCipherObjec(const JavaCall &java, const ECCCIPHERBLOB &cipher)
{
    return New(java, RECORDS "ECCCipher", "([B[B[B[B)V", End(java, cipher.XCoordinate, kEccNumber),
               End(java, cipher.YCoordinate, kEccNumber), java.Array(cipher.HASH),
               java.Array({cipher.Cipher, cipher.CipherLen}));
}

jobject GetECCExportSessionKeyObjec(const JavaCall &java, HANDLE key, const ECCCIPHERBLOB &wrapped)
{
    return New(java, RECORDS "ECCExportSessionKey", "(JL" RECORDS "ECCCipher;)V", Number(key),
               GetECCCipherObjec(java, wrapped));
}

jobject GetECCSponsorOutObjec(const JavaCall &java, HANDLE agreement, const ECCPUBLICKEYBLOB &key)
{
    return New(java, RECORDS "ECCSponsorOut", "(JL" RECORDS "ECCPublicKey;)V", Number(agreement),
               GetECCPublicKeyObjec(java, key));
}

jobject GetECCResponseOutObjec(const JavaCall &java, HANDLE sessionKey, const ECCPUBLICKEYBLOB &key)
{
    return New(java, RECORDS "ECCResponseOut", "(JL" RECORDS "ECCPublicKey;)V", Number(sessionKey),
               GetECCPublicKeyObjec(java, key));
}

jobjectArray GetStringArrayFromC(const JavaCall &java, const SecretBytes &names)
{
    std::vector<const char *> found;
    const auto *const begin = reinterpret_cast<const char *>(names.data()),
                      *end = begin + names.size();
    for (const char *name = begin; name < end && *name;
         name += strnlen(name, static_cast<size_t>(end - name)) + 1)
        found.push_back(name);
    if (found.empty())
        return nullptr;
    const jclass text = java.env->FindClass("java/lang/String");
    java.StopAtException();
    const jobjectArray array =
        java.env->NewObjectArray(static_cast<jsize>(found.size()), text, nullptr);
    java.StopAtException();
    for (size_t i = 0; i < found.size(); ++i) {
        const jstring name = Text(java, found[i], static_cast<size_t>(end - found[i]));
        java.env->SetObjectArrayElement(array, static_cast<jsize>(i), name);
        java.env->DeleteLocalRef(name); // there may be many
    }
    return array;
}

#pragma once

#include "didu/legacy/skf/card/token.h"

#include <optional>

// Key pairs in files of the current application, and what the card does with them.

// ---- RSA ----

void ZNCryptGenRSAKeyPair(const Token &token, unsigned bits, uint16_t publicFile,
                          uint16_t privateFile);
SecretBytes GenExtRSAKey(const Token &token, unsigned bits); // stays nowhere on the card

struct RsaPublicKey
{
    SecretBytes modulus, exponent;
};
RsaPublicKey ZNCryptReadRSAPubKey(const Token &token, uint16_t file);

// Whole numbers without zeros before them. The private one in its CRT form when all five parts are
// there, else by modulus and exponent.
void ZNCryptWriteRSAPubKey(const Token &token, uint16_t file, const ByteView &modulus,
                           const ByteView &exponent);
struct RsaPrivateKey
{
    ByteView modulus, exponent;
    ByteView prime1, prime2, exponent1, exponent2, coefficient;
};
void ZNCryptWriteRSAPriKey(const Token &token, uint16_t file, const RsaPrivateKey &key);

enum class RsaPadding : uint8_t
{
    None = 0,
    Pkcs1 = 1,
    // Of ciphers only
    Oaep = 0x02,
    OaepSha1 = 0x12,
    OaepSha256 = 0x22,
    OaepSm3 = 0x32,
    // Of signatures only: the card makes the digest
    Pkcs1Sha1 = 0x11,
    Pkcs1Sha256 = 0x21,
    Pkcs1Sm3 = 0x31,
    Pkcs1Sha512 = 0x41,
    Pss = 0x03,
    PssSha1 = 0x13,
    PssSha256 = 0x23,
    PssSm3 = 0x33,
    PssOfDigest = 0x83 // which comes ready
};
struct PssParameters
{
    static constexpr int kAsDigest = -1, kLongest = -2;
    uint8_t digest; // the card's number; only with Pss and PssOfDigest, which name none
    int saltLength;
};
SecretBytes ZNCryptRSASign(const Token &token, uint16_t privateFile, RsaPadding padding,
                           const ByteView &data, const PssParameters *pss = nullptr);
// The label is for OAEP alone.
SecretBytes ZNCryptRSAEncrypt(const Token &token, uint16_t publicFile, RsaPadding padding,
                              const ByteView &data, const ByteView &label = {});
SecretBytes ZNCryptRSADecrypt(const Token &token, uint16_t privateFile, RsaPadding padding,
                              const ByteView &cipher, const ByteView &label = {});

// ---- SM2: points are x and y of 32 bytes each, ciphers 04, point, text and digest ----

constexpr size_t kSm2Number = 32, kSm2Point = 64;

void ZNCryptGenSM2KeyPair(const Token &token, uint16_t publicFile, uint16_t privateFile);
SecretBytes ZNCryptReadSM2PubKey(const Token &token, uint16_t file); // the point
void ZNCryptWriteSM2PubKey(const Token &token, uint16_t file, const ByteView &point);
void ZNCryptWriteSM2PriKey(const Token &token, uint16_t file, const ByteView &point,
                           const ByteView &privateKey);
SecretBytes ZNCryptSM2Sign(const Token &token, uint16_t privateFile, const ByteView &digest);
// Ends well when the signature is right.
void ZNCryptSM2Verify(const Token &token, uint16_t publicFile, const ByteView &signature,
                      const ByteView &digest);
// The card makes the digest, of who signs and what.
struct Sm2Message
{
    ByteView identity, text;
};
SecretBytes ZNCryptSM2Sign(const Token &token, uint16_t privateFile, const Sm2Message &message);
void ZNCryptSM2Verify(const Token &token, uint16_t publicFile, const ByteView &signature,
                      const Sm2Message &message);
SecretBytes ZNCryptSM2GetZValue(const Token &token, const ByteView &identity,
                                const ByteView &point);
SecretBytes HWSM2GetZMValue(const Token &token, const Sm2Message &message, const ByteView &point);

SecretBytes ZNCryptSM2Encrypt(const Token &token, uint16_t publicFile, const ByteView &text);
SecretBytes ZNCryptSM2Decrypt(const Token &token, uint16_t privateFile, const ByteView &cipher);

struct Sm2TemporaryPair
{
    SecretBytes point, privateKey;
};
Sm2TemporaryPair GenerateTemporarySm2Pair(const Token &token);
// A session of the card, to be closed by ZNCryptCloseSession.
uint8_t ZNCryptSM2KeyAgreementInit(const Token &token, const Sm2TemporaryPair &pair);
struct Sm2Agreement
{
    uint8_t session;
    uint16_t publicFile, privateFile;
    ByteView ownIdentity, peerIdentity; // 32 bytes at most
    ByteView peerKey, peerTemporaryKey; // points
    bool isResponder;
    unsigned keyLength = 16;
};
// The agreed key; a single byte is the card's session that keeps it instead.
SecretBytes ZNCryptSM2GenAgreementKey(const Token &token, const Sm2Agreement &agreement);

// ---- Session keys on the card, to be closed by ZNCryptCloseSession ----

// Algorithms of the card as the library has them.
enum TokenAlgorithm : unsigned
{
    kTokenDes = 0x11,
    kToken2Des = 0x12,
    kToken3Des = 0x13,
    kTokenAes128 = 0x21,
    kTokenAes192 = 0x22,
    kTokenAes256 = 0x23,
    kTokenSm1 = 0x50,
    kTokenSsf33 = 0x60,
    kTokenSm4 = 0x70,
    kTokenOther1 = 0x80, // some cards have two more
    kTokenOther2 = 0x90
};

uint8_t IN_ConvertKeyType(const Token &token, TokenAlgorithm algorithm); // the card's number for it
size_t IN_GetKeyLen(TokenAlgorithm algorithm);

// A session key can lie in a file of the current application, too, and is loaded from there later.
using KeyFileNumber = std::optional<uint16_t>;
uint8_t ZNCryptGenSymKey(const Token &token, TokenAlgorithm algorithm, KeyFileNumber file = {});
uint8_t ZNCryptLoadSymKey(const Token &token, uint16_t file);
uint8_t ZNCryptImportPlainSymKey(const Token &token, TokenAlgorithm algorithm, const ByteView &key,
                                 KeyFileNumber file = {});
uint8_t ZNCryptRSAImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey, RsaPadding padding = RsaPadding::Pkcs1,
                               KeyFileNumber file = {});
uint8_t ZNCryptSM2ImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey, KeyFileNumber file = {});
SecretBytes ZNCryptRSAExportSymKey(const Token &token, uint8_t session, const RsaPublicKey &key,
                                   RsaPadding padding = RsaPadding::Pkcs1);
// Enciphered for a public key outside, as SM2 ciphers are here.
SecretBytes ZNCryptSM2ExportSymKey(const Token &token, uint8_t session, const ByteView &point);

// Key pairs that come enciphered by a session key. An RSA pair goes to the card in one command,
// which is that much longer.
constexpr size_t kRsaImportOverhead = 20;
void ZNCryptImportRSAKeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &wrappedPair);
void ZNCryptImportSM2KeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &point,
                             const ByteView &wrappedPrivateKey);

// A key that the card itself has, under which it is told new ones or asked for proofs.
struct ZNCRYPT_KEY_INFO
{
    uint8_t ulKeyID;
    TokenAlgorithm ulAlgType;
    uint8_t ulKeyType;
    uint8_t ulUseRight, ulChangeRight, ulVerifyStatus;
    unsigned ulRetryCount;
    ByteView key; // 32 bytes at most
};
void ZNCryptWritePlainKey(const Token &token, const ZNCRYPT_KEY_INFO &info);

// ---- Ciphers by session keys ----

struct CardCipher
{
    enum Mode : uint8_t
    {
        Ecb = 0x10,
        Cbc = 0x20,
        Ofb = 0x30
    };
    uint8_t session;
    Mode mode;
    bool encrypts;
};
void ZNCryptSymCryptInit(const Token &token, const CardCipher &cipher, const ByteView &vector);
// Whole blocks. `vector` is as long as one, or empty with Ecb, and becomes that of the next piece.
SecretBytes ZNCryptSymCryptUpdate(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                  const ByteView &data);
// The last piece, if there is any; the session stays open for another beginning.
SecretBytes ZNCryptSymCryptFinal(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                 const ByteView &data);
// The same, and the session is closed.
SecretBytes ZNCryptSymCrypt(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                            const ByteView &data);
// Everything at once, also the beginning. To be closed in any case: only long data close it.
SecretBytes ZNCryptSymCryptEx(const Token &token, const CardCipher &cipher, const ByteView &vector,
                              const ByteView &data);
// Enciphering makes each piece four bytes longer, of which deciphering takes them again.
SecretBytes ZNCryptSymCryptUpdate_SM4OFB(const Token &token, const CardCipher &cipher,
                                         SecretBytes &vector, const ByteView &data);

#pragma once

#include "didu/legacy/skf/card/token.h"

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
    Pkcs1 = 1
};
SecretBytes ZNCryptRSASign(const Token &token, uint16_t privateFile, RsaPadding padding,
                           const ByteView &data);
SecretBytes ZNCryptRSADecrypt(const Token &token, uint16_t privateFile, RsaPadding padding,
                              const ByteView &cipher);

// ---- SM2: points are x and y of 32 bytes each, ciphers 04, point, text and digest ----

constexpr size_t kSm2Number = 32, kSm2Point = 64;

void ZNCryptGenSM2KeyPair(const Token &token, uint16_t publicFile, uint16_t privateFile);
SecretBytes ZNCryptReadSM2PubKey(const Token &token, uint16_t file); // the point
void ZNCryptWriteSM2PubKey(const Token &token, uint16_t file, const ByteView &point);
void ZNCryptWriteSM2PriKey(const Token &token, uint16_t file, const ByteView &point,
                           const ByteView &privateKey);
SecretBytes ZNCryptSM2Sign(const Token &token, uint16_t privateFile, const ByteView &digest);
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
};
// The agreed key of 16 bytes; a single byte is the card's session that keeps it instead.
SecretBytes ZNCryptSM2GenAgreementKey(const Token &token, const Sm2Agreement &agreement);

// ---- Session keys on the card, to be closed by ZNCryptCloseSession ----

// Algorithms of the card as the library has them.
enum TokenAlgorithm : unsigned
{
    kTokenDes = 0x11,
    kToken3Des = 0x13,
    kTokenAes256 = 0x23,
    kTokenSm1 = 0x50,
    kTokenSsf33 = 0x60,
    kTokenSm4 = 0x70
};

uint8_t IN_ConvertKeyType(const Token &token, TokenAlgorithm algorithm); // the card's number for it
uint8_t ZNCryptImportPlainSymKey(const Token &token, TokenAlgorithm algorithm, const ByteView &key);
uint8_t ZNCryptRSAImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey);
uint8_t ZNCryptSM2ImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey);
// Enciphered for a public key outside, as SM2 ciphers are here.
SecretBytes ZNCryptSM2ExportSymKey(const Token &token, uint8_t session, const ByteView &point);

// Key pairs that come enciphered by a session key.
void ZNCryptImportRSAKeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &wrappedPair);
void ZNCryptImportSM2KeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &point,
                             const ByteView &wrappedPrivateKey);

struct CardCipher
{
    enum Mode : uint8_t
    {
        Ecb = 0x10,
        Cbc = 0x20
    };
    uint8_t session;
    Mode mode;
    bool encrypts;
};
void ZNCryptSymCryptInit(const Token &token, const CardCipher &cipher, const ByteView &vector);
// Whole blocks. `vector` has 16 bytes, or none with Ecb, and becomes that of the next piece.
SecretBytes ZNCryptSymCryptUpdate(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                  const ByteView &data);
// The last piece; the session stays open for another beginning.
SecretBytes ZNCryptSymCryptFinal(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                 const ByteView &data);

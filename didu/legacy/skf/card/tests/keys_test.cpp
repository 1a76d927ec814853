/*
 * Tries the card's RSA, SM2 and symmetric keys against OpenSSL and the test kit's own ciphers, so
 * that an error made alike in both directions can't hide. CardKeysTest logs in to a fresh
 * application before each test, and the pair makers fill its files when a test needs them. Session
 * keys can't be looked at, so they are compared by what they encipher. CardCiphers repeats the
 * symmetric tests on several chips.
 */
#include "didu/legacy/skf/card/key_commands.h"

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/hex_text.h"
#include "didu/legacy/skf/card/tests/card_test.h"
#include "didu/legacy/skf/crypto/openssl.h"
#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/crypto/sm2.h"

#include <openssl/core.h>
#include <openssl/params.h>
#include <openssl/rsa.h>

namespace
{

// Both kinds of pair use the same two numbers, so a test can make only one of them.
constexpr uint16_t kPublic = 0x9101, kPrivate = 0x9102, kSymmetric = 0x9103;

class CardKeysTest : public CardTest
{
protected:
    using CardTest::CardTest;
    void SetUp() override { MakeApplication(token); }

    void MakeRsaPair()
    {
        // The card generates into files that exist already and have the right type, so they are
        // made first. The 2048 is the size in bits.
        MakeFile(token, kPublic, CardFileType::RsaPublic);
        MakeFile(token, kPrivate, CardFileType::RsaPrivate);
        ZNCryptGenRSAKeyPair(token, 2048, kPublic, kPrivate);
    }
    void MakeSm2Pair()
    {
        MakeFile(token, kPublic, CardFileType::Sm2Public);
        MakeFile(token, kPrivate, CardFileType::Sm2Private);
        ZNCryptGenSM2KeyPair(token, kPublic, kPrivate);
    }

    Token token{FirstKey()};
};

// ---- RSA ----

OpensslKey ToOpenssl(const RsaPublicKey &card)
{
    // Copies, because they are turned round in place. They must also outlive the parameters, which
    // only point to them until EVP_PKEY_fromdata has read them.
    SecretBytes modulus = card.modulus, exponent = card.exponent;
    Reverse(modulus.data(), modulus.size()); // as this machine has numbers
    Reverse(exponent.data(), exponent.size());
    OSSL_PARAM parameters[] = {OSSL_PARAM_construct_BN("n", modulus.data(), modulus.size()),
                               OSSL_PARAM_construct_BN("e", exponent.data(), exponent.size()),
                               OSSL_PARAM_construct_end()};
    const OpensslKeyUse maker(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr));
    EVP_PKEY *key = nullptr;
    EVP_PKEY_fromdata_init(maker.get());
    EVP_PKEY_fromdata(maker.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters);
    return OpensslKey(key);
}

TEST_F(CardKeysTest, RsaDeciphersWhatItEnciphered)
{
    MakeRsaPair();
    const std::string text = "between us";
    for (const RsaPadding padding : {RsaPadding::Pkcs1, RsaPadding::Oaep, RsaPadding::OaepSha1,
                                     RsaPadding::OaepSha256, RsaPadding::OaepSm3})
        for (const std::string label : {"", "about"}) {
            // This padding has no place for a label, so it is tried with the empty one alone.
            if (padding == RsaPadding::Pkcs1 && !label.empty())
                continue;
            const SecretBytes cipher =
                ZNCryptRSAEncrypt(token, kPublic, padding, View(text), View(label));
            EXPECT_EQ(ZNCryptRSADecrypt(token, kPrivate, padding, cipher, View(label)),
                      View(text).Copy())
                << int(padding);
            // OAEP binds the label into the padding, so deciphering with another label has to
            // fail.
            if (padding != RsaPadding::Pkcs1) {
                EXPECT_ANY_THROW(
                    ZNCryptRSADecrypt(token, kPrivate, padding, cipher, View("other")));
            }
        }
    // Each function refuses the paddings of the other: Pss is for signatures, Oaep for
    // enciphering.
    EXPECT_EQ(CardResultOf([&] { ZNCryptRSAEncrypt(token, kPublic, RsaPadding::Pss, View(text)); }),
              kCardInvalidArgument);
    EXPECT_EQ(CardResultOf([&] { ZNCryptRSASign(token, kPrivate, RsaPadding::Oaep, View(text)); }),
              kCardInvalidArgument);
}

TEST_F(CardKeysTest, OpensslAcceptsEveryRsaSignature)
{
    MakeRsaPair();
    const OpensslKey own = ToOpenssl(ZNCryptReadRSAPubKey(token, kPublic));
    // Takes the finished digest, not the message. EVP_PKEY_verify gives 1 only for a good
    // signature and 0 or less otherwise, hence the comparison; the padding can be set only after
    // the init.
    const auto isGood = [&](const SecretBytes &signature, const EVP_MD *digest, const Bytes &hashed,
                            bool isPss) {
        const OpensslKeyUse use(EVP_PKEY_CTX_new(own.get(), nullptr));
        EVP_PKEY_verify_init(use.get());
        EVP_PKEY_CTX_set_rsa_padding(use.get(), isPss ? RSA_PKCS1_PSS_PADDING : RSA_PKCS1_PADDING);
        EVP_PKEY_CTX_set_signature_md(use.get(), digest);
        return EVP_PKEY_verify(use.get(), signature.data(), signature.size(), hashed.data(),
                               hashed.size()) == 1;
    };
    const std::string text = "what is signed";
    const Bytes message(text.begin(), text.end());
    // Each row names its digest twice, once for OpenSSL and once for the test kit. The two must
    // agree, or a good signature would look bad.
    const struct
    {
        RsaPadding padding;
        const EVP_MD *digest;
        const char *name;
        bool isPss;
    } cases[] = {{RsaPadding::Pkcs1Sha1, EVP_sha1(), "SHA1", false},
                 {RsaPadding::Pkcs1Sha256, EVP_sha256(), "SHA256", false},
                 {RsaPadding::Pkcs1Sha512, EVP_sha512(), "SHA512", false},
                 {RsaPadding::PssSha1, EVP_sha1(), "SHA1", true},
                 {RsaPadding::PssSha256, EVP_sha256(), "SHA256", true}};
    for (const auto &c : cases) {
        // The card gets the whole message and does the digest itself; only OpenSSL is given it
        // ready.
        const SecretBytes signature = ZNCryptRSASign(token, kPrivate, c.padding, View(message));
        Bytes hashed = ciphers::Digest(c.name, message);
        EXPECT_TRUE(isGood(signature, c.digest, hashed, c.isPss)) << int(c.padding);
        // One changed bit shows that isGood can also say no.
        hashed[0] ^= 1;
        EXPECT_FALSE(isGood(signature, c.digest, hashed, c.isPss)) << int(c.padding);
    }
    // The digest is passed in ready here, and only the salt varies. For a key of 2048 bits and
    // SHA-256, PSS allows at most 256 - 32 - 2 = 222 bytes of salt. OpenSSL finds the length from
    // the signature, so isGood needn't be told.
    for (const int salt : {PssParameters::kAsDigest, PssParameters::kLongest, 0, 20}) {
        const PssParameters pss = {0x23, salt};
        const Bytes hashed = ciphers::Digest("SHA256", message);
        EXPECT_TRUE(
            isGood(ZNCryptRSASign(token, kPrivate, RsaPadding::PssOfDigest, View(hashed), &pss),
                   EVP_sha256(), hashed, true))
            << salt;
    }
}

// ---- SM2 ----

TEST_F(CardKeysTest, Sm2SignsAndVerifies)
{
    MakeSm2Pair();
    const Bytes point = Plain(ZNCryptReadSM2PubKey(token, kPublic));
    const std::string identity = "somebody", text = "what is signed";
    const Sm2Message message = {View(identity), View(text)};
    // Both steps of the SM2 digest are compared on their own: first Z, made from the identity and
    // the public key, then SM3 over Z and the text.
    const Bytes z = Plain(ZNCryptSM2GetZValue(token, message.identity, View(point)));
    EXPECT_EQ(z, sm2::IdentityDigest({identity.begin(), identity.end()}, point));
    const Bytes digest = Plain(HWSM2GetZMValue(token, message, View(point)));
    EXPECT_EQ(digest, ciphers::Digest("SM3", Join({z, {text.begin(), text.end()}})));

    SecretBytes signature = ZNCryptSM2Sign(token, kPrivate, message);
    EXPECT_TRUE(sm2::Verify(point, digest, Plain(signature)));
    // The signature was made from the message, yet it must pass with the digest too, since both
    // forms lead to the same number being signed.
    EXPECT_NO_THROW(ZNCryptSM2Verify(token, kPublic, signature, message));
    EXPECT_NO_THROW(ZNCryptSM2Verify(token, kPublic, signature, View(digest)));
    // After one changed bit, both forms of verifying have to refuse it.
    signature[40] ^= 1;
    EXPECT_ANY_THROW(ZNCryptSM2Verify(token, kPublic, signature, message));
    EXPECT_ANY_THROW(ZNCryptSM2Verify(token, kPublic, signature, View(digest)));

    const SecretBytes cipher = ZNCryptSM2Encrypt(token, kPublic, View(text));
    EXPECT_EQ(ZNCryptSM2Decrypt(token, kPrivate, cipher), View(text).Copy());
}

// ---- Session keys ----

TEST_F(CardKeysTest, SessionKeysComeBackFromTheirFiles)
{
    MakeRsaPair();
    MakeFile(token, kSymmetric, CardFileType::SymmetricKey, 64);
    const Bytes text = Content(64);
    // Equal ciphertexts stand for equal keys. ECB takes no vector, so nothing but the key can make
    // a difference, and the 64 bytes of text are whole SM4 blocks.
    const auto encrypt = [&](uint8_t session) {
        SecretBytes none;
        const CardCipher cipher = {session, CardCipher::Ecb, true};
        ZNCryptSymCryptInit(token, cipher, {});
        return Plain(ZNCryptSymCrypt(token, cipher, none, View(text)));
    };
    // The key is generated into the file, used, and then opened again from there under another
    // session.
    const Bytes cipher = encrypt(ZNCryptGenSymKey(token, kTokenSm4, kSymmetric));
    EXPECT_EQ(encrypt(ZNCryptLoadSymKey(token, kSymmetric)), cipher);

    // ZNCryptSymCrypt closes the session it is given, so the ones used above are gone and the
    // export needs a new one. That one is never used for enciphering and lasts through the loop.
    const uint8_t session = ZNCryptLoadSymKey(token, kSymmetric);
    const RsaPublicKey key = ZNCryptReadRSAPubKey(token, kPublic);
    for (const RsaPadding padding : {RsaPadding::Pkcs1, RsaPadding::Oaep, RsaPadding::OaepSha256}) {
        // Wrapped with the public key and unwrapped inside the card by the private one. The import
        // opens a session of its own, which encrypt then uses up.
        const SecretBytes wrapped = ZNCryptRSAExportSymKey(token, session, key, padding);
        EXPECT_EQ(encrypt(ZNCryptRSAImportSymKey(token, kTokenSm4, kPrivate, wrapped, padding)),
                  cipher)
            << int(padding);
    }
    EXPECT_EQ(IN_GetKeyLen(kToken3Des), 24u);
}

class CardCiphers : public CardKeysTest, public testing::WithParamInterface<const char *>
{
protected:
    // Static for the base class's sake: it runs before this object is built.
    static OlderKeyOptions Chip()
    {
        OlderKeyOptions options;
        options.chip = GetParam();
        return options;
    }
    CardCiphers() : CardKeysTest(Chip()) {}
};

// On every chip, with data that need one command and with those that need several
TEST_P(CardCiphers, EqualOthers)
{
    const struct
    {
        TokenAlgorithm algorithm;
        size_t keyLength;
        CardCipher::Mode mode;
        const char *name;
    } cases[] = {{kTokenDes, 8, CardCipher::Cbc, "DES-CBC"},
                 {kToken3Des, 24, CardCipher::Cbc, "DES-EDE3-CBC"},
                 {kTokenAes128, 16, CardCipher::Cbc, "AES-128-CBC"},
                 {kTokenAes256, 32, CardCipher::Ecb, "AES-256-ECB"},
                 {kTokenSm4, 16, CardCipher::Cbc, "SM4-CBC"}};
    // All lengths are multiples of 16, so no cipher here needs padding.
    for (const auto &c : cases)
        for (const size_t length : {16, 960, 1984, 2000, 9008}) {
            const Bytes keyBytes = Content(c.keyLength), text = Content(length);
            // Relies on the order of the names: the DES family comes first, up to kToken3Des, and
            // has blocks of 8 bytes.
            const size_t block = c.algorithm <= kToken3Des ? 8 : 16;
            const Bytes vector(c.mode == CardCipher::Ecb ? 0 : block, 0x5A);
            // Triple DES with the same key three times is plain DES, as the second step undoes the
            // first. DES-EDE3-CBC therefore gives what DES-CBC would.
            const Bytes wide =
                c.algorithm == kTokenDes ? Join({keyBytes, keyBytes, keyBytes}) : keyBytes;
            const Bytes expected = ciphers::Encrypt(
                c.algorithm == kTokenDes ? "DES-EDE3-CBC" : c.name, wide, vector, text);
            const uint8_t session = ZNCryptImportPlainSymKey(token, c.algorithm, View(keyBytes));
            EXPECT_EQ(
                Plain(ZNCryptSymCryptEx(token, {session, c.mode, true}, View(vector), View(text))),
                expected)
                << c.name << " " << length;
            // Each pass opens two sessions, 50 in the whole test, so they are closed at once
            // instead of piling up.
            ZNCryptCloseSession(token, CardSession::Key, session);
            const uint8_t other = ZNCryptImportPlainSymKey(token, c.algorithm, View(keyBytes));
            // Deciphers the expected bytes, not the card's own output, so this direction is
            // checked independently of the other.
            EXPECT_EQ(Plain(ZNCryptSymCryptEx(token, {other, c.mode, false}, View(vector),
                                              View(expected))),
                      text)
                << c.name << " " << length;
            ZNCryptCloseSession(token, CardSession::Key, other);
        }
}

TEST_P(CardCiphers, OfbComesBackInPiecesOfItsOwn)
{
    const uint8_t session = ZNCryptImportPlainSymKey(token, kTokenSm4, View(Content(16)));
    const Bytes text = Content(4800);
    CardCipher cipher = {session, CardCipher::Ofb, true};
    // Kept apart, because the calls may change vector, and deciphering has to begin with the same
    // one.
    const SecretBytes first(16, 0x33);
    SecretBytes vector = first;
    ZNCryptSymCryptInit(token, cipher, vector);
    const SecretBytes enciphered = ZNCryptSymCryptUpdate_SM4OFB(token, cipher, vector, View(text));
    EXPECT_NE(Plain(enciphered), text);
    // OFB makes the same key stream both ways. The session is still open after the update, so it
    // is simply set up again with the first vector.
    cipher.encrypts = false;
    vector = first;
    ZNCryptSymCryptInit(token, cipher, vector);
    EXPECT_EQ(Plain(ZNCryptSymCryptUpdate_SM4OFB(token, cipher, vector, enciphered)), text);
    EXPECT_TRUE(ZNCryptSymCrypt(token, cipher, vector, {}).empty()); // closes it
    // Setting up the session once more must fail, which proves that the empty last piece has
    // closed it.
    EXPECT_ANY_THROW(ZNCryptSymCryptInit(token, cipher, first));
}

// Both tests of CardCiphers run on each of the five chips, which makes ten runs.
INSTANTIATE_TEST_SUITE_P(Chips, CardCiphers,
                         testing::Values("SIMCHIP", "HS08K", "BHZ-S03", "Core3310", "CIU98320"));

} // namespace

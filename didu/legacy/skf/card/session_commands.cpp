/*
 * Builds the commands that generate, load, import and export session keys, and that bring wrapped
 * pairs and plain keys into files. Functions that open a session key end in OpenKey, which hands
 * back the number the card gave it; exports and pair imports take such a number in the low byte of
 * their command head. Names of algorithms pass through On, which applies the limit of the chip and
 * then looks up the card's code in Find. An argument that is refused throws CardError before the
 * command it was meant for is sent.
 */
#include "didu/legacy/skf/card/pin_commands.h"
#include "didu/legacy/skf/card/rsa_forms.h"

namespace
{

constexpr unsigned kEveryUse = 0xFF; // what a session key may be used for
// Failures passed as known to AskForSession unless a caller names others, as ZNCryptGenSymKey
// does.
constexpr unsigned kKnown = Token::NotLoggedIn | Token::NoRoom | Token::NoFile;
// As long as the longest key in the table of Find, the 32 bytes of kTokenAes256.
constexpr size_t kLongestKey = 32;

struct CardAlgorithm
{
    TokenAlgorithm name;
    uint8_t code;
    size_t keyLength;
};

CardAlgorithm Find(TokenAlgorithm name)
{
    // The code can't be worked out from the order of the names: kTokenOther1 has 17 and
    // kTokenOther2 has 16. Each row holds the name, the card's code and the key length in bytes.
    static constexpr CardAlgorithm kAlgorithms[] = {
        {kTokenDes, 1, 8},     {kToken2Des, 2, 16},    {kToken3Des, 3, 24},   {kTokenAes128, 4, 16},
        {kTokenAes192, 5, 24}, {kTokenAes256, 6, 32},  {kTokenSm1, 7, 16},    {kTokenSsf33, 8, 16},
        {kTokenSm4, 9, 16},    {kTokenOther1, 17, 16}, {kTokenOther2, 16, 16}};
    for (const CardAlgorithm &algorithm : kAlgorithms)
        if (algorithm.name == name)
            return algorithm;
    // A name without a row ends here, so callers never get an empty code or length.
    throw CardError{kCardInvalidArgument};
}

CardAlgorithm On(const Token &token, TokenAlgorithm name)
{
    // A chip of this type is refused SSF33 before anything is sent. IN_GetKeyLen goes straight to
    // Find, so it still tells 16 bytes for that algorithm.
    if (name == kTokenSsf33 && token.Limits().type == ChipLimits::VectorAlways)
        throw CardError{kCardShortAttributes};
    return Find(name);
}

uint8_t OpenKey(const Token &token, const SecretBytes &command, unsigned known = kKnown)
{
    // The number of the session is the first byte of the answer, and only that byte is kept.
    return token.AskForSession(CardSession::Key, command, known)[0];
}

Apdu &AppendFile(Apdu &to, const Token &token, KeyFileNumber file)
{
    // Without a file nothing is added, not even the application. Commands that need the
    // application in any case write it themselves and add the file number alone, or it would be
    // there twice.
    return file ? to.Byte(0x54).Short(token.Application()).Byte(0x04).Short(*file) : to;
}

Apdu &AppendUse(Apdu &to)
{
    return to.Byte(0x03).Byte(kEveryUse);
}

// A flag tells how a key is wrapped.
RsaForm FormOfWrapping(RsaPadding padding)
{
    // Refused here, so that a key never goes out without padding, whatever FormOfCipher makes of
    // None.
    if (padding == RsaPadding::None)
        throw CardError{kCardInvalidArgument};
    return FormOfCipher(padding);
}

} // namespace

uint8_t IN_ConvertKeyType(const Token &token, TokenAlgorithm algorithm)
{
    return On(token, algorithm).code;
}

size_t IN_GetKeyLen(TokenAlgorithm algorithm)
{
    return Find(algorithm).keyLength;
}

uint8_t ZNCryptGenSymKey(const Token &token, TokenAlgorithm algorithm, KeyFileNumber file)
{
    Apdu command(0x80520000);
    command.Byte(0x01).Byte(On(token, algorithm).code);
    AppendFile(AppendUse(command), token, file);
    // The card makes the key, so only the lack of room is passed as known. When a file was named,
    // ZNCryptLoadSymKey can open the same key again from it.
    return OpenKey(token, command.WithShortLength(), Token::NoRoom);
}

uint8_t ZNCryptLoadSymKey(const Token &token, uint16_t file)
{
    // The file number fills the low 16 bits of the head: file 0x9103 gives 0x80539103.
    return OpenKey(token, Apdu(0x80530000 | file).Short(token.Application()).WithShortLength());
}

uint8_t ZNCryptImportPlainSymKey(const Token &token, TokenAlgorithm algorithm, const ByteView &key,
                                 KeyFileNumber file)
{
    const CardAlgorithm card = On(token, algorithm);
    // The length must fit exactly: kToken3Des takes 24 bytes, and a key of 16 is refused rather
    // than filled up.
    if (key.size != card.keyLength)
        throw CardError{kCardInvalidArgument};
    Apdu command(0x80550000);
    command.Byte(0x02).Byte(card.code).Bytes(key);
    AppendFile(AppendUse(command), token, file);
    return OpenKey(token, command.WithLongLength());
}

uint8_t ZNCryptRSAImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey, RsaPadding padding, KeyFileNumber file)
{
    Apdu command(0x80550100);
    // The application is named even if the new key gets no file, because the wrapping key lies in
    // a file too.
    command.Byte(0x54).Short(token.Application());
    command.Byte(0x01).Byte(On(token, algorithm).code);
    command.Byte(0x11).Short(wrappingFile);
    command.Byte(0x12).Byte(static_cast<unsigned>(padding)).Element(0x10, wrappedKey);
    // Throws for a padding that can't wrap keys. Nothing has been sent by then, as OpenKey comes
    // last.
    AppendDigest(command, FormOfWrapping(padding).digest);
    if (file)
        command.Byte(0x04).Short(*file);
    return OpenKey(token, AppendUse(command).WithLongLength());
}

uint8_t ZNCryptSM2ImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey, KeyFileNumber file)
{
    Apdu command(0x80550200);
    command.Byte(0x01).Byte(On(token, algorithm).code);
    command.Byte(0x54).Short(token.Application());
    command.Byte(0x11).Short(wrappingFile);
    command.Element(0x10, wrappedKey);
    // The application is already in the command, so only the number of the file is added.
    if (file)
        command.Byte(0x04).Short(*file);
    return OpenKey(token, AppendUse(command).WithLongLength());
}

SecretBytes ZNCryptRSAExportSymKey(const Token &token, uint8_t session, const RsaPublicKey &key,
                                   RsaPadding padding)
{
    const size_t length = key.modulus.size();
    // Only moduli of 1024 and 2048 bits pass. The exponent may be shorter than the modulus, but
    // neither empty nor longer.
    if ((length != 128 && length != 256) || key.exponent.empty() || key.exponent.size() > length)
        throw CardError{kCardInvalidArgument};
    // The session to be exported is the low byte of the head: session 3 gives 0x80540103.
    Apdu command(0x80540100 | session);
    command.Byte(0x54).Short(token.Application());
    // The card is told the size in bits, so a modulus of 256 bytes is announced as 2048.
    command.Byte(0x13).Short(static_cast<unsigned>(length * 8));
    command.Element(0x20, key.modulus).Element(0x22, key.exponent);
    command.Byte(0x12).Byte(static_cast<unsigned>(padding));
    return token.Ask(AppendDigest(command, FormOfWrapping(padding).digest).WithLongLength(), 0);
}

SecretBytes ZNCryptSM2ExportSymKey(const Token &token, uint8_t session, const ByteView &point)
{
    if (point.size != kSm2Point)
        throw CardError{kCardInvalidArgument};
    // The length counts the byte 0x04 in front of the point, which the caller's point doesn't
    // have; hence kSm2Point + 1.
    return token.Ask(Apdu(0x80540100 | session)
                         .Byte(0x54)
                         .Short(token.Application())
                         .Byte(0x30)
                         .Short(kSm2Point + 1)
                         .Byte(0x04)
                         .Bytes(point)
                         .WithLongLength(),
                     0);
}

void ZNCryptImportRSAKeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &wrappedPair)
{
    // The low byte of the head names the session key, and the two file numbers say where each half
    // of the pair goes.
    token.Ask(Apdu(0x80598000 | session)
                  .Byte(0x54)
                  .Short(token.Application())
                  .Byte(0x1D)
                  .Short(publicFile)
                  .Byte(0x1E)
                  .Short(privateFile)
                  .Element(0x0A, wrappedPair)
                  .WithLongLength(),
              0);
}

void ZNCryptImportSM2KeyPair(const Token &token, uint8_t session, uint16_t publicFile,
                             uint16_t privateFile, const ByteView &point,
                             const ByteView &wrappedPrivateKey)
{
    // Both sizes are checked before the first write, so a wrong private key doesn't leave a new
    // public key behind.
    if (point.size != kSm2Point || wrappedPrivateKey.size != kSm2Number)
        throw CardError{kCardInvalidArgument};
    // The public half goes into its file by commands of its own. It is already there when the
    // private half is sent.
    ZNCryptWriteSM2PubKey(token, publicFile, point);
    token.Ask(Apdu(0x80598100 | session)
                  .Byte(0x54)
                  .Short(token.Application())
                  .Byte(0x04)
                  .Short(privateFile)
                  .Element(0x30, point)
                  .Element(0x0A, wrappedPrivateKey)
                  .WithLongLength(),
              0);
}

void ZNCryptWritePlainKey(const Token &token, const ZNCRYPT_KEY_INFO &info)
{
    // An empty key is refused as well as one that is too long. The length is later written as a
    // single byte.
    if (info.key.size == 0 || info.key.size > kLongestKey)
        throw CardError{kCardInvalidArgument};
    // Eight bytes precede the key, so a key of 16 bytes makes a record of 24. The retry count
    // stands in both halves of its byte: a count of 3 becomes 0x33.
    SecretBytes record = {info.ulKeyID,
                          On(token, info.ulAlgType).code,
                          info.ulKeyType,
                          info.ulUseRight,
                          info.ulChangeRight,
                          info.ulVerifyStatus,
                          static_cast<uint8_t>(info.ulRetryCount << 4 | info.ulRetryCount),
                          static_cast<uint8_t>(info.key.size)};
    Append(record, info.key);
    Download(token, Downloaded::Key, record);
}

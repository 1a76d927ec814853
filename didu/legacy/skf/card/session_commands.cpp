#include "didu/legacy/skf/card/key_commands.h"

#include <algorithm>

namespace
{

constexpr size_t kBlock = 16;
constexpr unsigned kEveryUse = 0xFF; // what a session key may be used for
constexpr unsigned kKnown = Token::NotLoggedIn | Token::NoRoom | Token::NoFile;
constexpr uint32_t kLast = 0x0100;

struct CardAlgorithm
{
    TokenAlgorithm name;
    uint8_t code;
    size_t keyLength;
};

CardAlgorithm On(const Token &token, TokenAlgorithm name)
{
    static constexpr CardAlgorithm kAlgorithms[] = {{kTokenDes, 1, 8},     {kToken3Des, 3, 24},
                                                    {kTokenAes256, 6, 32}, {kTokenSm1, 7, 16},
                                                    {kTokenSsf33, 8, 16},  {kTokenSm4, 9, 16}};
    if (name == kTokenSsf33 && token.Limits().type == ChipLimits::VectorAlways)
        throw CardError{kCardShortAttributes};
    for (const CardAlgorithm &algorithm : kAlgorithms)
        if (algorithm.name == name)
            return algorithm;
    throw CardError{kCardInvalidArgument};
}

uint8_t SessionIn(const SecretBytes &answer)
{
    if (answer.empty())
        throw CardError{kCardWrongAnswer};
    return answer[0];
}

SecretBytes Crypt(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                  const ByteView &data, bool isFinal)
{
    SecretBytes output;
    output.reserve(data.size);
    const size_t longest = token.Limits().data / kBlock * kBlock;
    for (size_t done = 0; done < data.size;) {
        const ByteView piece = data.From(done).First(std::min(data.size - done, longest));
        done += piece.size;
        Apdu command(0x80570000 | (isFinal && done == data.size ? kLast : 0) | cipher.session);
        if (!vector.empty())
            command.Byte(0x09).Bytes(vector);
        else if (token.Limits().type == ChipLimits::VectorAlways)
            command.Byte(0x09).Bytes(SecretBytes(kBlock));
        else
            command.Byte(0);
        const SecretBytes answer =
            token.Ask(command.Element(0x0A, piece).WithLongLength(), Token::WrongData);
        if (answer.size() != piece.size)
            throw CardError{kCardWrongAnswer};
        if (!vector.empty())
            vector = (cipher.encrypts ? ByteView(answer) : piece).Last(kBlock).Copy();
        Append(output, answer);
    }
    return output;
}

} // namespace

uint8_t IN_ConvertKeyType(const Token &token, TokenAlgorithm algorithm)
{
    return On(token, algorithm).code;
}

uint8_t ZNCryptImportPlainSymKey(const Token &token, TokenAlgorithm algorithm, const ByteView &key)
{
    const CardAlgorithm card = On(token, algorithm);
    if (key.size != card.keyLength)
        throw CardError{kCardInvalidArgument};
    return SessionIn(token.Ask(Apdu(0x80550000)
                                   .Byte(0x02)
                                   .Byte(card.code)
                                   .Bytes(key)
                                   .Byte(0x03)
                                   .Byte(kEveryUse)
                                   .WithLongLength(),
                               kKnown));
}

uint8_t ZNCryptRSAImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey)
{
    return SessionIn(token.Ask(Apdu(0x80550100)
                                   .Byte(0x54)
                                   .Short(token.Application())
                                   .Byte(0x01)
                                   .Byte(On(token, algorithm).code)
                                   .Byte(0x11)
                                   .Short(wrappingFile)
                                   .Byte(0x12)
                                   .Byte(1)
                                   .Element(0x10, wrappedKey)
                                   .Byte(0x03)
                                   .Byte(kEveryUse)
                                   .WithLongLength(),
                               kKnown));
}

uint8_t ZNCryptSM2ImportSymKey(const Token &token, TokenAlgorithm algorithm, uint16_t wrappingFile,
                               const ByteView &wrappedKey)
{
    return SessionIn(token.Ask(Apdu(0x80550200)
                                   .Byte(0x01)
                                   .Byte(On(token, algorithm).code)
                                   .Byte(0x54)
                                   .Short(token.Application())
                                   .Byte(0x11)
                                   .Short(wrappingFile)
                                   .Element(0x10, wrappedKey)
                                   .Byte(0x03)
                                   .Byte(kEveryUse)
                                   .WithLongLength(),
                               kKnown));
}

SecretBytes ZNCryptSM2ExportSymKey(const Token &token, uint8_t session, const ByteView &point)
{
    if (point.size != kSm2Point)
        throw CardError{kCardInvalidArgument};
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
    if (point.size != kSm2Point || wrappedPrivateKey.size != kSm2Number)
        throw CardError{kCardInvalidArgument};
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

void ZNCryptSymCryptInit(const Token &token, const CardCipher &cipher, const ByteView &vector)
{
    if (cipher.mode != CardCipher::Ecb && vector.size != kBlock)
        throw CardError{kCardInvalidArgument};
    Apdu command(0x80560000);
    command.Byte(0x05).Byte(cipher.session);
    command.Byte(0x07).Byte(cipher.mode);
    command.Byte(0x08).Byte(cipher.encrypts ? 1 : 2);
    if (cipher.mode != CardCipher::Ecb)
        command.Byte(0x09).Bytes(vector);
    token.Ask(command.WithLongLength(), 0);
}

SecretBytes ZNCryptSymCryptUpdate(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                  const ByteView &data)
{
    return Crypt(token, cipher, vector, data, false);
}

SecretBytes ZNCryptSymCryptFinal(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                 const ByteView &data)
{
    return Crypt(token, cipher, vector, data, true);
}

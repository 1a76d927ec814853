#include "didu/legacy/skf/card/key_commands.h"

#include <algorithm>

namespace
{

constexpr size_t kBlock = 16;
constexpr uint32_t kLast = 0x0100, kCloses = 0x8000; // bits of the first parameter
constexpr size_t kCounter = 4;                       // what Ofb adds to a piece
constexpr unsigned kLastWithEmptyBlock = 20;         // version of the card system

bool NeedsVector(const Token &token)
{
    return token.Limits().type == ChipLimits::VectorAlways;
}

void AppendVector(Apdu &to, const Token &token, const SecretBytes &vector)
{
    if (vector.empty() && !NeedsVector(token)) {
        to.Byte(0);
        return;
    }
    SecretBytes whole = vector;
    if (NeedsVector(token))
        whole.resize(std::max(whole.size(), kBlock));
    to.Byte(0x09).Bytes(whole);
}

// One command of a cipher that has begun. The answer is as long as the data.
SecretBytes Go(const Token &token, const CardCipher &cipher, uint32_t parameter,
               SecretBytes &vector, const ByteView &data)
{
    Apdu command(0x80570000 | parameter | cipher.session);
    AppendVector(command, token, vector);
    SecretBytes answer = token.Ask(command.Element(0x0A, data).WithLongLength(), Token::WrongData);
    if (answer.size() != data.size)
        throw CardError{kCardWrongAnswer};
    if (!vector.empty() && data.size >= vector.size())
        vector = (cipher.encrypts ? ByteView(answer) : data).Last(vector.size()).Copy();
    return answer;
}

// Old cards want a block even then; what becomes of it is no data.
void EndWithoutData(const Token &token, const CardCipher &cipher, SecretBytes vector, uint32_t last)
{
    const unsigned version = token.Limits().cardVersion;
    const bool wantsBlock = !cipher.encrypts && version != 0 && version <= kLastWithEmptyBlock;
    Go(token, cipher, last, vector, SecretBytes(wantsBlock ? kBlock : 0));
}

size_t LongestPiece(const Token &token)
{
    return token.Limits().data / kBlock * kBlock;
}

// `last` goes with the last piece, which comes even without data.
SecretBytes Crypt(const Token &token, const CardCipher &cipher, SecretBytes &vector, ByteView data,
                  uint32_t last)
{
    SecretBytes output;
    output.reserve(data.size);
    for (; data.size > LongestPiece(token); data = data.From(LongestPiece(token)))
        Append(output, Go(token, cipher, 0, vector, data.First(LongestPiece(token))));
    if (data.size > 0)
        Append(output, Go(token, cipher, last, vector, data));
    else if (last)
        EndWithoutData(token, cipher, vector, last);
    return output;
}

Apdu Beginning(const CardCipher &cipher, const ByteView &vector)
{
    if (cipher.mode != CardCipher::Ecb && vector.size == 0)
        throw CardError{kCardInvalidArgument};
    Apdu command(0x80560000);
    command.Byte(0x05).Byte(cipher.session);
    command.Byte(0x07).Byte(cipher.mode);
    command.Byte(0x08).Byte(cipher.encrypts ? 1 : 2);
    if (cipher.mode != CardCipher::Ecb)
        command.Byte(0x09).Bytes(vector);
    return command;
}

// Data begin where the card wants them, and it doesn't count their tag.
void MakeReadyForData(Apdu &beginning)
{
    while (beginning.DataLength() % 4 != 1)
        beginning.Byte(0);
}

SecretBytes WithData(Apdu beginning, const ByteView &data)
{
    const size_t length = beginning.DataLength() + data.size;
    SecretBytes command = beginning.Byte(0x0A).Bytes(data).WithLongLength();
    command[6] = static_cast<uint8_t>(length >> 8);
    command[7] = static_cast<uint8_t>(length);
    return command;
}

} // namespace

void ZNCryptSymCryptInit(const Token &token, const CardCipher &cipher, const ByteView &vector)
{
    token.Ask(Beginning(cipher, vector).WithLongLength(), 0);
}

SecretBytes ZNCryptSymCryptUpdate(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                  const ByteView &data)
{
    return Crypt(token, cipher, vector, data, 0);
}

SecretBytes ZNCryptSymCryptFinal(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                                 const ByteView &data)
{
    return Crypt(token, cipher, vector, data, kLast);
}

SecretBytes ZNCryptSymCrypt(const Token &token, const CardCipher &cipher, SecretBytes &vector,
                            const ByteView &data)
{
    SecretBytes output = Crypt(token, cipher, vector, data, kLast | kCloses);
    token.Sessions().Remove(CardSession::Key, cipher.session);
    return output;
}

SecretBytes ZNCryptSymCryptEx(const Token &token, const CardCipher &cipher, const ByteView &vector,
                              const ByteView &data)
{
    SecretBytes next = vector.Copy();
    if (data.size == 0 || NeedsVector(token)) { // such cards take no data at the beginning
        ZNCryptSymCryptInit(token, cipher, vector);
        return data.size > 0 ? ZNCryptSymCrypt(token, cipher, next, data) : SecretBytes();
    }
    Apdu beginning = Beginning(cipher, vector);
    MakeReadyForData(beginning);
    const size_t room = (token.Limits().data - beginning.DataLength()) / kBlock * kBlock;
    const ByteView first = data.First(std::min(data.size, room)), rest = data.From(first.size);
    SecretBytes output = token.Ask(WithData(beginning, first), Token::WrongData);
    if (output.size() != first.size)
        throw CardError{kCardWrongAnswer};
    if (rest.size == 0)
        return output;
    next = (cipher.encrypts ? ByteView(output) : first).Last(vector.size).Copy();
    Append(output, ZNCryptSymCrypt(token, cipher, next, rest));
    return output;
}

SecretBytes ZNCryptSymCryptUpdate_SM4OFB(const Token &token, const CardCipher &cipher,
                                         SecretBytes &vector, const ByteView &data)
{
    if (vector.size() != kBlock)
        throw CardError{kCardInvalidArgument};
    if (NeedsVector(token))
        return ZNCryptSymCryptUpdate(token, cipher, vector, data);
    SecretBytes output;
    const size_t longest = LongestPiece(token) + (cipher.encrypts ? 0 : kCounter);
    for (ByteView left = data; left.size > 0;) {
        const ByteView piece = left.First(std::min(left.size, longest));
        left = left.From(piece.size);
        Apdu command(0x80570000 | cipher.session);
        command.Byte(0);
        if (cipher.encrypts)
            command.Element(0x0A, piece);
        else if (piece.size > kCounter)
            command.Element(0x0A, piece.From(kCounter)).Byte(0x30).Bytes(piece.First(kCounter));
        else
            throw CardError{kCardInvalidArgument};
        const SecretBytes answer = token.Ask(command.WithLongLength(), Token::WrongData);
        if (answer.size() != (cipher.encrypts ? piece.size + kCounter : piece.size - kCounter))
            throw CardError{kCardWrongAnswer};
        Append(output, answer);
    }
    return output;
}

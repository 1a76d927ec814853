/*
 * Sends the card its SM2 commands: making pairs, reading and writing key files, signing,
 * verifying, enciphering and agreeing on keys. Commands that use a stored key start from WithKey,
 * and signing and verifying share AskWithDigest or AskWithText, depending on what the caller has.
 * Points are passed around without the mark for uncompressed ones, which is added for key files
 * and checked and removed on reading. For an agreement, ZNCryptSM2KeyAgreementInit opens the
 * session that ZNCryptSM2GenAgreementKey is then given.
 */
#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/card/key_commands.h"

namespace
{

// Bounds the read only. The header and the point need less, and what follows them is ignored.
constexpr size_t kLongestPublicFile = 128;
constexpr uint8_t kEndMark = 0xFF, kUncompressed = 0x04;
constexpr uint8_t kSm3 = 0x20; // the card's digest
constexpr size_t kLongestIdentity = 32;

void RequireSize(const ByteView &number, size_t size)
{
    if (number.size != size)
        throw CardError{kCardInvalidArgument};
}

Apdu &AppendPoint(Apdu &to, const ByteView &point)
{
    RequireSize(point, kSm2Point);
    // The length counts the mark and the point. The same Apdu is returned, so that a private key
    // can be chained behind it.
    return to.Byte(0x30).Short(kSm2Point + 1).Byte(kUncompressed).Bytes(point);
}

void WriteKeyFile(const Token &token, uint16_t file, Apdu &content)
{
    // The file must be selected first, since ZNCryptWriteFile is told an offset but no file.
    ZNCryptSelectFile(token, file);
    // The end mark is added here for both kinds of key file, so callers must not add it. Only the
    // data of the Apdu is used; its head is never sent.
    ZNCryptWriteFile(token, 0, content.Byte(kEndMark).Data());
}

Apdu WithKey(const Token &token, uint32_t head, uint16_t file)
{
    // The chain yields a reference to a temporary. It is moved into the result before the
    // temporary ends with this statement.
    return std::move(Apdu(head).Byte(0x54).Short(token.Application()).Byte(0x04).Short(file));
}

// Behind the key, and the signature that is to be verified: who signs, and a digest or a text.
SecretBytes AskWithDigest(const Token &token, Apdu command, uint8_t tag, const ByteView &digest)
{
    // Without an identity: the digest comes ready.
    command.Element(0x21, {}).Byte(0x43).Byte(0x01).Element(tag, digest);
    return token.Ask(command.WithLongLength());
}

SecretBytes AskWithText(const Token &token, Apdu command, const Sm2Message &message)
{
    // Here the card gets the identity and the text and does the digest itself, so the digest's
    // number has to be named at the end.
    command.Element(0x21, message.identity).Byte(0x43).Byte(0x01);
    command.Element(0x0A, message.text).Byte(0x0C).Byte(kSm3);
    return token.Ask(command.WithLongLength());
}

void AppendShort(Apdu &to, uint8_t tag, const ByteView &value)
{
    // The length has one byte, so a value may have at most 255. The callers pass identities of up
    // to kLongestIdentity and halves of points.
    to.Byte(tag).Byte(static_cast<unsigned>(value.size)).Bytes(value);
}

} // namespace

void ZNCryptGenSM2KeyPair(const Token &token, uint16_t publicFile, uint16_t privateFile)
{
    // Both files are named by bare numbers without tags, and a missing file is among the known
    // failures.
    token.Ask(Apdu(0x80B00000)
                  .Short(publicFile)
                  .Short(privateFile)
                  .Short(token.Application())
                  .WithShortLength(),
              Token::NotLoggedIn | Token::NoFile, kScLong);
}

SecretBytes ZNCryptReadSM2PubKey(const Token &token, uint16_t file)
{
    ZNCryptSelectFile(token, file);
    const SecretBytes content = ZNCryptReadFile(token, 0, kLongestPublicFile);
    // This is how AppendPoint begins a file: the tag, a length of two bytes with the more
    // significant first, and the mark. For a point of 64 bytes that is 30 00 41 04.
    constexpr uint8_t kHeader[] = {0x30, 0, kSm2Point + 1, kUncompressed};
    // The size is tested first, so that neither the comparison nor the cut below reaches behind
    // the content.
    if (content.size() < sizeof kHeader + kSm2Point ||
        !(ByteView(content).First(sizeof kHeader) == ByteView(kHeader)))
        throw CardError{kCardWrongData};
    // Copied, because the view points into content, which ends with this function.
    return ByteView(content).From(sizeof kHeader).First(kSm2Point).Copy();
}

void ZNCryptWriteSM2PubKey(const Token &token, uint16_t file, const ByteView &point)
{
    // Serves only to collect bytes, so the head of 0 has no meaning.
    Apdu content(0);
    WriteKeyFile(token, file, AppendPoint(content, point));
}

void ZNCryptWriteSM2PriKey(const Token &token, uint16_t file, const ByteView &point,
                           const ByteView &privateKey)
{
    // AppendPoint checks the point while the arguments are made, so both sizes are known to be
    // right before the file is selected.
    RequireSize(privateKey, kSm2Number);
    Apdu content(0);
    WriteKeyFile(token, file, AppendPoint(content, point).Element(0x31, privateKey));
}

SecretBytes ZNCryptSM2Sign(const Token &token, uint16_t privateFile, const ByteView &digest)
{
    // A digest to be signed has the tag 0x0D, while one to be verified has 0x0F.
    return AskWithDigest(token, WithKey(token, 0x80B30000, privateFile), 0x0D, digest);
}

SecretBytes ZNCryptSM2Sign(const Token &token, uint16_t privateFile, const Sm2Message &message)
{
    return AskWithText(token, WithKey(token, 0x80B30000, privateFile), message);
}

void ZNCryptSM2Verify(const Token &token, uint16_t publicFile, const ByteView &signature,
                      const ByteView &digest)
{
    // The answer is dropped: a signature that doesn't fit shows itself by an exception from Ask,
    // so returning at all means success.
    AskWithDigest(token, WithKey(token, 0x80B40000, publicFile).Element(0x15, signature), 0x0F,
                  digest);
}

void ZNCryptSM2Verify(const Token &token, uint16_t publicFile, const ByteView &signature,
                      const Sm2Message &message)
{
    AskWithText(token, WithKey(token, 0x80B40000, publicFile).Element(0x15, signature), message);
}

SecretBytes ZNCryptSM2GetZValue(const Token &token, const ByteView &identity, const ByteView &point)
{
    RequireSize(point, kSm2Point);
    return token.Ask(
        Apdu(0x80B60000).Element(0x21, identity).Element(0x0A, point).WithLongLength());
}

SecretBytes HWSM2GetZMValue(const Token &token, const Sm2Message &message, const ByteView &point)
{
    RequireSize(point, kSm2Point);
    // Yields the digest that the digest forms of ZNCryptSM2Sign and ZNCryptSM2Verify take: SM3
    // over the Z value followed by the text.
    return token.Ask(Apdu(0x80B60100)
                         .Element(0x21, message.identity)
                         .Element(0x22, message.text)
                         .Element(0x0A, point)
                         .WithLongLength());
}

SecretBytes ZNCryptSM2Encrypt(const Token &token, uint16_t publicFile, const ByteView &text)
{
    return token.Ask(WithKey(token, 0x80B10000, publicFile).Element(0x0A, text).WithLongLength());
}

SecretBytes ZNCryptSM2Decrypt(const Token &token, uint16_t privateFile, const ByteView &cipher)
{
    return token.Ask(
        WithKey(token, 0x80B20000, privateFile).Element(0x0A, cipher).WithLongLength());
}

Sm2TemporaryPair GenerateTemporarySm2Pair(const Token &token)
{
    // A point element, then one with the private key, both behind tag and length
    constexpr size_t kPoint = 4, kPrivateKey = kPoint + kSm2Point + 3;
    // No file is named, and the pair comes back in the answer, private key included. With a point
    // of 64 bytes and a number of 32, the point starts at 4, the private key at 4 + 64 + 3 = 71,
    // and 103 bytes are needed.
    const SecretBytes answer = token.Ask(Apdu(0x80B00001).Wanting(0), 0);
    // The private key lies last, so this one test covers both cuts.
    if (answer.size() < kPrivateKey + kSm2Number)
        throw CardError{kCardWrongAnswer};
    return {ByteView(answer).From(kPoint).First(kSm2Point).Copy(),
            ByteView(answer).From(kPrivateKey).First(kSm2Number).Copy()};
}

uint8_t ZNCryptSM2KeyAgreementInit(const Token &token, const Sm2TemporaryPair &pair)
{
    RequireSize(pair.point, kSm2Point);
    RequireSize(pair.privateKey, kSm2Number);
    // Put together by hand: the announced length counts the point and the private key, but not the
    // three zero bytes inserted before them.
    SecretBytes command = Apdu(0x80B50000).Wanting(kSm2Point + kSm2Number);
    command.insert(command.end(), 3, 0);
    Append(command, pair.point);
    Append(command, pair.privateKey);
    const SecretBytes answer = token.AskForSession(CardSession::Agreement, command);
    // A good answer has the session's number in its first byte and is exactly five bytes longer
    // than a point.
    if (answer.size() == 5 + kSm2Point)
        return answer[0];
    // The card has opened a session even though its answer is of no use. Without this it would
    // stay open, as the caller never learns its number.
    token.CloseSession(CardSession::Agreement, answer[0]);
    throw CardError{kCardUnknownHandle};
}

SecretBytes ZNCryptSM2GenAgreementKey(const Token &token, const Sm2Agreement &agreement)
{
    RequireSize(agreement.peerKey, kSm2Point);
    RequireSize(agreement.peerTemporaryKey, kSm2Point);
    if (agreement.ownIdentity.size > kLongestIdentity ||
        agreement.peerIdentity.size > kLongestIdentity)
        throw CardError{kCardInvalidArgument};
    Apdu command(0x80B50001);
    command.Byte(0x54).Short(token.Application());
    command.Byte(0x20).Byte(agreement.isResponder);
    command.Byte(0x1F).Short(agreement.keyLength);
    command.Byte(0x1C).Byte(agreement.session);
    command.Byte(0x1D).Short(agreement.publicFile);
    command.Byte(0x1E).Short(agreement.privateFile);
    AppendShort(command, 0x16, agreement.ownIdentity);
    AppendShort(command, 0x17, agreement.peerIdentity);
    // The card takes the two coordinates of a point as separate elements, so each point is cut
    // into halves.
    AppendShort(command, 0x18, agreement.peerKey.First(kSm2Number));
    AppendShort(command, 0x19, agreement.peerKey.Last(kSm2Number));
    AppendShort(command, 0x1A, agreement.peerTemporaryKey.First(kSm2Number));
    AppendShort(command, 0x1B, agreement.peerTemporaryKey.Last(kSm2Number));
    SecretBytes key = token.Ask(command.WithShortLength());
    // The card answers either with the key itself, in the wanted length, or with one byte, the
    // number of a session that holds it.
    if (key.size() != 1 && key.size() != agreement.keyLength)
        throw CardError{kCardWrongAnswer};
    // Ask, unlike AskForSession, isn't told that a session may be opened, so it is entered here by
    // hand.
    if (key.size() == 1)
        token.Sessions().Add(CardSession::Key, key[0]);
    return key;
}

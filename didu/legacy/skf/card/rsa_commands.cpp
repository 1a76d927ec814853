#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/card/key_commands.h"

namespace
{

constexpr size_t kLongestPublicFile = 576;
constexpr uint8_t kEndMark = 0xFF;
constexpr uint32_t kCrtForm = 0x0100;

// A key file: the length in bits, elements, and a mark.
class KeyFile
{
public:
    explicit KeyFile(size_t length) : m_file(0) { m_file.Short(static_cast<unsigned>(length * 8)); }
    KeyFile &Add(uint8_t tag, const ByteView &value)
    {
        m_file.Element(tag, value);
        return *this;
    }
    void WriteTo(const Token &token, uint16_t file)
    {
        const SecretBytes content = m_file.Byte(kEndMark).Data();
        ZNCryptSelectFile(token, file);
        ZNCryptWriteFile(token, 0, content);
    }

private:
    Apdu m_file;
};

SecretBytes AskWithKey(const Token &token, uint32_t head, uint16_t file, size_t gap,
                       const ByteView &data, unsigned known)
{
    Apdu command(head);
    command.Byte(0x54).Short(token.Application()).Byte(0x04).Short(file);
    for (; gap > 0; --gap)
        command.Byte(0);
    return token.Ask(command.Element(0x0A, data).WithLongLength(), known);
}

uint32_t With(uint32_t head, RsaPadding padding)
{
    return head | static_cast<uint32_t>(padding) << 8;
}

} // namespace

void ZNCryptGenRSAKeyPair(const Token &token, unsigned bits, uint16_t publicFile,
                          uint16_t privateFile)
{
    token.Ask(Apdu(0x80CA0000 | kCrtForm)
                  .Short(bits)
                  .Short(publicFile)
                  .Short(privateFile)
                  .Short(token.Application())
                  .WithShortLength(),
              Token::NotLoggedIn | Token::NoFile, kScLong);
}

SecretBytes GenExtRSAKey(const Token &token, unsigned bits)
{
    return token.Ask(Apdu(0x80CA0001 | kCrtForm).Short(bits).WithShortLength(), 0, kScLong);
}

RsaPublicKey ZNCryptReadRSAPubKey(const Token &token, uint16_t file)
{
    ZNCryptSelectFile(token, file);
    const SecretBytes content = ZNCryptReadFile(token, 0, kLongestPublicFile);
    ByteView left = content;
    if (left.size < 2)
        throw CardError{kCardWrongData};
    const size_t length = (left.data[0] * 256u + left.data[1]) / 8;
    left = left.From(2);
    RsaPublicKey key;
    while (left.size >= 3 && left.data[0] != kEndMark) {
        const uint8_t tag = left.data[0];
        const size_t size = left.data[1] * 256u + left.data[2];
        left = left.From(3);
        if ((tag != 0x20 && tag != 0x22) || size > left.size || size > length)
            throw CardError{kCardWrongData};
        (tag == 0x20 ? key.modulus : key.exponent) = left.First(size).Copy();
        left = left.From(size);
    }
    if (length == 0 || key.modulus.size() != length || key.exponent.empty())
        throw CardError{kCardWrongData};
    return key;
}

void ZNCryptWriteRSAPubKey(const Token &token, uint16_t file, const ByteView &modulus,
                           const ByteView &exponent)
{
    KeyFile(modulus.size).Add(0x20, modulus).Add(0x22, exponent).WriteTo(token, file);
}

void ZNCryptWriteRSAPriKey(const Token &token, uint16_t file, const RsaPrivateKey &key)
{
    const bool isCrt = key.prime1.size && key.prime2.size && key.exponent1.size &&
                       key.exponent2.size && key.coefficient.size;
    KeyFile content(key.modulus.size);
    if (isCrt)
        content.Add(0x24, key.prime1)
            .Add(0x25, key.prime2)
            .Add(0x26, key.exponent1)
            .Add(0x27, key.exponent2)
            .Add(0x28, key.coefficient);
    else
        content.Add(0x20, key.modulus).Add(0x23, key.exponent);
    content.WriteTo(token, file);
}

SecretBytes ZNCryptRSASign(const Token &token, uint16_t privateFile, RsaPadding padding,
                           const ByteView &data)
{
    return AskWithKey(token, With(0x80C60000, padding), privateFile, 3, data,
                      Token::NotLoggedIn | Token::NoFile);
}

SecretBytes ZNCryptRSADecrypt(const Token &token, uint16_t privateFile, RsaPadding padding,
                              const ByteView &cipher)
{
    return AskWithKey(token, With(0x80C50000, padding), privateFile, 1, cipher,
                      Token::NotLoggedIn | Token::NoFile | Token::WrongData);
}

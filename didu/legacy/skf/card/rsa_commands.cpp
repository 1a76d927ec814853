#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/card/rsa_forms.h"

namespace
{

constexpr size_t kLongestPublicFile = 576;
constexpr uint8_t kEndMark = 0xFF;
constexpr uint32_t kCrtForm = 0x0100;
constexpr uint8_t kOaep = 2, kPss = 3; // parameters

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

constexpr uint8_t kSha1 = 0x21, kSha256 = 0x23, kSm3 = 0x20, kSha512 = 0x28;

struct NamedForm
{
    RsaPadding padding;
    RsaForm form;
};
constexpr NamedForm kFormsOfBoth[] = {{RsaPadding::None, {0, 0}}, {RsaPadding::Pkcs1, {1, 0}}};
constexpr NamedForm kFormsOfCiphers[] = {{RsaPadding::Oaep, {2, 0}},
                                         {RsaPadding::OaepSha1, {2, 0}},
                                         {RsaPadding::OaepSha256, {2, kSha256}},
                                         {RsaPadding::OaepSm3, {2, kSm3}}};
constexpr NamedForm kFormsOfSignatures[] = {{RsaPadding::Pkcs1Sha1, {1, kSha1}},
                                            {RsaPadding::Pkcs1Sha256, {1, kSha256}},
                                            {RsaPadding::Pkcs1Sm3, {1, kSm3}},
                                            {RsaPadding::Pkcs1Sha512, {1, kSha512}},
                                            {RsaPadding::Pss, {3, 0}},
                                            {RsaPadding::PssSha1, {3, 0}},
                                            {RsaPadding::PssSha256, {3, kSha256}},
                                            {RsaPadding::PssSm3, {3, kSm3}},
                                            {RsaPadding::PssOfDigest, {3, 0}}};

template <size_t Size>
RsaForm FormIn(const NamedForm (&some)[Size], RsaPadding padding)
{
    for (const NamedForm &known : kFormsOfBoth)
        if (known.padding == padding)
            return known.form;
    for (const NamedForm &known : some)
        if (known.padding == padding)
            return known.form;
    throw CardError{kCardInvalidArgument};
}

Apdu CommandWithKey(const Token &token, uint32_t head, const RsaForm &form, uint16_t file)
{
    Apdu command(head | uint32_t(form.parameter) << 8);
    command.Byte(0x54).Short(token.Application()).Byte(0x04).Short(file);
    return command;
}

SecretBytes Cipher(const Token &token, Apdu command, const RsaForm &form, const ByteView &data,
                   const ByteView &label, unsigned known)
{
    AppendDigest(command.Element(0x0A, data), form.digest);
    if (label.size > 0 && form.parameter != kOaep)
        throw CardError{kCardInvalidArgument};
    if (label.size > 0) {
        while (command.DataLength() % 4 != 1)
            command.Byte(0);
        command.Element(0x0E, label);
    }
    return token.Ask(command.WithLongLength(), known);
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
                           const ByteView &data, const PssParameters *pss)
{
    const RsaForm form = FormOfSignature(padding);
    const bool isDigest = padding == RsaPadding::PssOfDigest;
    Apdu command = CommandWithKey(token, 0x80C60000, form, privateFile);
    command.Byte(0).Short(0).Element(isDigest ? 0x0D : 0x0A, data);
    AppendDigest(command, form.digest);
    if (pss && form.parameter == kPss) {
        if (padding == RsaPadding::Pss || isDigest)
            AppendDigest(command, pss->digest);
        command.Byte(0x0B).Short(static_cast<uint16_t>(pss->saltLength));
    }
    return token.Ask(command.WithLongLength());
}

SecretBytes ZNCryptRSAEncrypt(const Token &token, uint16_t publicFile, RsaPadding padding,
                              const ByteView &data, const ByteView &label)
{
    const RsaForm form = FormOfCipher(padding);
    return Cipher(token, CommandWithKey(token, 0x80C40000, form, publicFile), form, data, label,
                  Token::NotLoggedIn | Token::NoFile);
}

SecretBytes ZNCryptRSADecrypt(const Token &token, uint16_t privateFile, RsaPadding padding,
                              const ByteView &cipher, const ByteView &label)
{
    const RsaForm form = FormOfCipher(padding);
    Apdu command = CommandWithKey(token, 0x80C50000, form, privateFile);
    return Cipher(token, command.Byte(0), form, cipher, label,
                  Token::NotLoggedIn | Token::NoFile | Token::WrongData);
}

RsaForm FormOfCipher(RsaPadding padding)
{
    return FormIn(kFormsOfCiphers, padding);
}

RsaForm FormOfSignature(RsaPadding padding)
{
    return FormIn(kFormsOfSignatures, padding);
}

#include "didu/legacy/skf/crypto/cipher_stream.h"

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <algorithm>

namespace
{

constexpr size_t kPiece = 32 * 1024; // stays in the processor's cache

const EVP_CIPHER *Find(const char *name)
{
    return EVP_CIPHER_fetch(nullptr, name, nullptr);
}

// Looked up once: OpenSSL would do it for each key, and crash when the program is ending.
const EVP_CIPHER *Cipher(const CipherChoice &choice)
{
    static const EVP_CIPHER *const sm4[] = {Find("SM4-ECB"), Find("SM4-CBC"), Find("SM4-OFB")},
                                   *const aes[] = {Find("AES-256-ECB"), Find("AES-256-CBC")},
                                   *const des[] = {Find("DES-EDE3-ECB"), Find("DES-EDE3-CBC")};
    const bool isChained = choice.mode != CipherChoice::Ecb;
    switch (choice.algorithm) {
    case kTokenSm4:
        return sm4[choice.mode == CipherChoice::Ofb ? 2 : isChained];
    case kTokenAes256:
        return aes[isChained];
    default:
        return des[isChained];
    }
}

// Agreed keys have 16 bytes for every algorithm: what is missing counts as zeros. Single DES is
// triple DES with the same key three times; OpenSSL 3 has it no other way.
SecretBytes CipherKey(const CipherChoice &choice, const SecretBytes &key)
{
    SecretBytes whole = key;
    whole.resize(choice.KeyLength());
    if (choice.algorithm == kTokenDes)
        for (int i = 0; i < 2; ++i)
            Append(whole, SecretBytes(whole.begin(), whole.begin() + 8));
    return whole;
}

} // namespace

CipherStream::CipherStream(const Token &token, const CipherChoice &choice,
                           std::shared_ptr<KeyOnCard> onCard, const SecretBytes &key,
                           const Start &start)
    : m_choice(choice), m_onCard(std::move(onCard)), m_encrypts(start.encrypts), m_pads(start.pads)
{
    if (choice.mode != CipherChoice::Ecb) {
        Require(start.vector.size == choice.Block());
        m_vector = start.vector.Copy();
    }
    if (m_onCard) {
        Require(choice.mode != CipherChoice::Ofb); // no card does that
        BeginOnCard(token);
        return;
    }
    m_cipher.reset(Made(EVP_CIPHER_CTX_new()));
    Require(EVP_CipherInit_ex(m_cipher.get(), Cipher(choice), nullptr,
                              CipherKey(choice, key).data(), m_vector.data(), m_encrypts) > 0 &&
                EVP_CIPHER_CTX_set_padding(m_cipher.get(), 0) > 0,
            SAR_FAIL);
}

CardCipher CipherStream::OnCard() const
{
    return {m_onCard->session, static_cast<CardCipher::Mode>(m_choice.mode), m_encrypts};
}

void CipherStream::BeginOnCard(const Token &token)
{
    m_run = ++m_onCard->runs;
    ZNCryptSymCryptInit(token, OnCard(), m_vector);
}

void CipherStream::Process(const Token &token, uint8_t *blocks, size_t length, Part part)
{
    if (m_onCard) {
        if (m_run != m_onCard->runs)
            BeginOnCard(token);
        const auto crypt = part == Part::Last ? ZNCryptSymCryptFinal : ZNCryptSymCryptUpdate;
        const SecretBytes result = crypt(token, OnCard(), m_vector, {blocks, length});
        std::copy(result.begin(), result.end(), blocks);
        return;
    }
    int written = 0;
    Require(EVP_CipherUpdate(m_cipher.get(), blocks, &written, blocks, static_cast<int>(length)) >
                    0 &&
                static_cast<size_t>(written) == length,
            SAR_FAIL);
}

size_t CipherStream::Update(const Token &token, ByteView input, uint8_t *output)
{
    const size_t block = m_choice.Block();
    const bool keepsBlock = m_pads && !m_encrypts;
    size_t written = 0;
    m_waiting.reserve(std::min(input.size, kPiece) + block);
    while (input.size > 0) {
        const ByteView piece = input.First(std::min(input.size, kPiece));
        input = input.From(piece.size);
        Append(m_waiting, piece);
        const size_t ready = (m_waiting.size() - (keepsBlock ? 1 : 0)) / block * block;
        if (ready == 0)
            continue;
        Process(token, m_waiting.data(), ready, Part::Middle);
        std::copy_n(m_waiting.begin(), ready, output + written);
        written += ready;
        m_waiting.erase(m_waiting.begin(), m_waiting.begin() + static_cast<long>(ready));
    }
    if (written > 0 && g_librarySet.ciphersNeedTheKey)
        ZNCryptGetCurRight(token);
    return written;
}

SecretBytes CipherStream::Final(const Token &token)
{
    const size_t block = m_choice.Block();
    SecretBytes last;
    last.swap(m_waiting);
    if (m_pads && m_encrypts)
        last.resize(block, static_cast<uint8_t>(block - last.size()));
    const size_t length = last.size();
    if (length == 0 && !m_pads)
        return last;
    Require(length == block || (m_choice.mode == CipherChoice::Ofb && !m_pads), SAR_INDATAERR);

    last.resize(block); // the key stream goes on with a whole block each time
    Process(token, last.data(), block, Part::Last);
    last.resize(length);
    if (m_pads && !m_encrypts) {
        const uint8_t padding = last.back();
        Require(padding >= 1 && padding <= block, SAR_INDATAERR);
        last.resize(block - padding);
    }
    return last;
}

size_t CipherStream::OutputLength(size_t input) const
{
    const size_t block = m_choice.Block(), length = m_waiting.size() + input;
    if (m_pads)
        return (length / block + 1) * block;
    Require(length % block == 0 || m_choice.mode == CipherChoice::Ofb, SAR_INDATALENERR);
    return length;
}

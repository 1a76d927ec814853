#include "didu/legacy/skf/core/key_files.h"

void MakeWay(const Token &token, uint16_t file)
{
    const uint32_t result = CardResultOf([&] { ZNCryptDeleteFile(token, file); });
    if (result == kCardNotLoggedIn)
        throw CardError{result};
}

namespace
{

void Create(const Token &token, const CardFile &file, bool mayBeThere)
{
    const uint32_t result = CardResultOf([&] { ZNCryptCreateFile(token, file); });
    if (result != kCardDone && !(mayBeThere && result == kCardFileExists))
        throw CardError{result};
}

} // namespace

void ReplaceKeyPair(ContainerCall &container, bool isSignature, const KeyFileKind &kind,
                    ContainerType type, const std::function<void()> &fill)
{
    const Token &token = container.token;
    const uint16_t publicFile = container.PublicKeyFile(isSignature);
    const uint16_t privateFile = container.PrivateKeyFile(isSignature);
    const uint8_t user = container.Place().userRight;
    container.RequireUser();

    const SKF_CON_CTX before = container.record;
    SKF_CON_CTX without = before;
    without.Files(isSignature).ulPubFileID = without.Files(isSignature).ulPriFileID = 0;
    try {
        container.Update(without);
        MakeWay(token, publicFile);
    } catch (const CardError &) {
        CardResultOf([&] { container.Update(before); }); // the old pair is still there
        throw;
    }
    try {
        MakeWay(token, privateFile);
        Create(token, {publicFile, kind.publicType, kind.publicSize, 0, user, user},
               kind.mayBeThere);
        Create(token, {privateFile, kind.privateType, kind.privateSize, user, user, user},
               kind.mayBeThere);
        fill();
        SKF_CON_CTX record = without;
        record.Files(isSignature).ulPubFileID = publicFile;
        record.Files(isSignature).ulPriFileID = privateFile;
        record.bConType = type;
        container.Update(record);
    } catch (...) {
        // The last step may have succeeded although its answer was lost.
        CardResultOf([&] { container.Update(without); });
        CardResultOf([&] { ZNCryptDeleteFile(token, publicFile); });
        CardResultOf([&] { ZNCryptDeleteFile(token, privateFile); });
        throw;
    }
}

KeptFile::KeptFile(const Token &token, const CardFile &file) : m_token(token), m_file(file)
{
    const uint32_t result = CardResultOf([&] { m_content = ZNCryptReadCert(token, file.id); });
    if (result != kCardDone && result != kCardNoFile)
        throw CardError{result};
    if (m_content)
        m_file.size = m_content->size();
}

bool KeptFile::PutBack() const
{
    if (!m_content)
        return false;
    CardResultOf([&] { ZNCryptDeleteFile(m_token, m_file.id); });
    return CardResultOf([&] {
               ZNCryptCreateFile(m_token, m_file);
               ZNCryptWriteFile(m_token, 0, *m_content);
           }) == kCardDone;
}

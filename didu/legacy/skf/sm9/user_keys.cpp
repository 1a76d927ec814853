#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/core/key_files.h"
#include "didu/legacy/skf/crypto/algorithms.h"
#include "didu/legacy/skf/sm9/master_keys.h"

// Users' private keys come from a key centre, under a symmetric key that only this card can unwrap.

namespace
{

constexpr size_t kMasterFile = 133, kPrivateFile = 200;

struct UserKeyKind
{
    UserKeyFile file;
    MasterKeyKind master;

    bool IsSignature() const { return file == UserKeyFile::Signature; }
};
constexpr UserKeyKind kSignature = {UserKeyFile::Signature, kSigningMaster};
constexpr UserKeyKind kEncryption = {UserKeyFile::Encryption, kEncryptionMaster};
constexpr UserKeyKind kAgreement = {UserKeyFile::Agreement, kEncryptionMaster};

struct WrappedKey
{
    ULONG algorithm;
    ByteView id, master, temporaryMaster, encryptedKey;
    bool isEncapsulated;
    SecretBytes symmetricKey; // its package, or its cipher
};

SecretBytes Wrapping(const SM9KEYPACKAGEBLOB &package)
{
    return ByteView(&package, sizeof package).Copy();
}

SecretBytes Wrapping(const SM9CIPHERBLOB &cipher)
{
    return CipherBytes(cipher);
}

template <typename Record, typename Master, typename Wrapped>
WrappedKey Read(const Record &record, const Master &master, const Wrapped &wrapped)
{
    Require(record.ulUserIDLen <= kLongestUserId);
    return {record.ulSymmAlgID,       {record.ucUserID, record.ulUserIDLen},
            PointOf(master),          PointOf(record.tmpEncMastPubKey),
            record.cbEncryptedPriKey, std::is_same_v<Wrapped, SM9KEYPACKAGEBLOB>,
            Wrapping(wrapped)};
}

WrappedKey KeyIn(const Struct_SM9SIGNENCAPSULATEDKEYBLOB &record)
{
    return Read(record, record.signMastPubKey, record.keyPackageBlob);
}

WrappedKey KeyIn(const Struct_SM9SIGNENVELOPEDKEYBLOB &record)
{
    return Read(record, record.signMastPubKey, record.cipherBlob);
}

WrappedKey KeyIn(const SM9ENCENCAPSULATEDKEYBLOB &record)
{
    return Read(record, record.encMastPubKey, record.keyPackageBlob);
}

WrappedKey KeyIn(const SM9ENCENVELOPEDKEYBLOB &record)
{
    return Read(record, record.encMastPubKey, record.cipherBlob);
}

uint8_t AlgorithmOnCard(const Token &token, ULONG number)
{
    const TokenAlgorithm algorithm = IN_GetAlgIDAndMode(number).algorithm;
    Require(algorithm != kTokenDes && algorithm != kToken3Des, SAR_KEYINFOTYPEERR);
    return IN_ConvertKeyType(token, algorithm);
}

SecretBytes ImportCommand(const Token &token, const UserKeyKind &kind, const WrappedKey &key,
                          uint16_t privateFile)
{
    const uint32_t form = (kind.IsSignature() ? 1 : 2) + (key.isEncapsulated ? 0 : 2);
    Apdu command = Sm9Command(0x80BD0000 | form << 8, token);
    command.Byte(0x2D).Short(token.Application() + kind.master.file);
    command.Byte(0x2E).Short(privateFile);
    command.Element(0x26, key.id);
    command.Byte(0x01).Byte(AlgorithmOnCard(token, key.algorithm));
    command.Element(kind.master.elementTag, key.master);
    command.Element(0x34, key.temporaryMaster);
    command.Element(0x33, key.symmetricKey);
    command.Element(0x0A, key.encryptedKey);
    return WholeSm9(command);
}

// The files of a container's key and of its user's identity, which may have been an SM2 key's and
// its certificate's. The record never names one that is gone, and a certificate comes back when the
// import fails.
void Replace(ContainerCall &container, const UserKeyKind &kind, const ByteView &id,
             const std::function<void()> &import)
{
    const Token &token = container.token;
    const uint8_t user = container.Place().userRight;
    const auto privateFile =
        static_cast<uint16_t>(container.Base() + static_cast<uint16_t>(kind.file));
    const CardFile key = {privateFile, CardFileType::Sm9Private, kPrivateFile, user, user, user};
    const CardFile identity = {
        static_cast<uint16_t>(privateFile + 1), CardFileType::Data, id.size, 0, user, user};

    SKF_CON_CTX record = container.record;
    SKF_KEY_FILES &files = record.Files(kind.IsSignature());
    const SKF_KEY_FILES before = files;
    std::optional<KeptFile> certificate;
    if (before.ulCertFileID == identity.id) {
        certificate.emplace(token, identity);
        files.ulCertFileID = 0;
    }
    if (before.ulPriFileID == privateFile)
        files.ulPubFileID = files.ulPriFileID = 0;
    if (!(ByteView(&record, sizeof record) == ByteView(&container.record, sizeof record)))
        container.Update(record);
    try {
        MakeWay(token, key.id);
        MakeWay(token, identity.id);
        ZNCryptCreateFile(token, key);
        ZNCryptCreateFile(token, identity);
        if (id.size > 0)
            ZNCryptWriteFile(token, 0, id);
        import();
        files.ulPubFileID = static_cast<uint16_t>(container.info.ulAppID + kind.master.file);
        files.ulPriFileID = privateFile;
        record.bConType = kSm9Keys;
        container.Update(record);
    } catch (...) {
        for (const uint16_t file : {key.id, identity.id})
            CardResultOf([&] { ZNCryptDeleteFile(token, file); });
        if (certificate && certificate->IsThere() && certificate->PutBack()) {
            record = container.record;
            record.Files(kind.IsSignature()).ulCertFileID = identity.id;
            CardResultOf([&] { container.Update(record); });
        }
        throw;
    }
}

template <typename Record>
ULONG Import(const char *function, HCONTAINER hContainer, const Record *record,
             const UserKeyKind &kind)
{
    return Export(function, {{"hContainer", hContainer}}, [&] {
        Require(hContainer && record);
        const WrappedKey key = KeyIn(*record);
        ContainerCall container(hContainer);
        const Token &token = container.token;
        const SecretBytes command = ImportCommand(
            token, kind, key,
            static_cast<uint16_t>(container.Base() + static_cast<uint16_t>(kind.file)));
        ReplaceMasterKey(container, kind.master, kMasterFile,
                         [&] { Replace(container, kind, key.id, [&] { token.Ask(command); }); });
    });
}

} // namespace

ULONG SKF_ImportSM9SignEncapsulatedKey(
    HCONTAINER hContainer, const Struct_SM9SIGNENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob)
{
    return Import(__func__, hContainer, pEncapsulatedKeyBlob, kSignature);
}

ULONG SKF_ImportSM9SignEnvelopedKey(HCONTAINER hContainer,
                                    const Struct_SM9SIGNENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    return Import(__func__, hContainer, pEnvelopedKeyBlob, kSignature);
}

ULONG SKF_ImportSM9EncEncapsulatedKey(HCONTAINER hContainer,
                                      const SM9ENCENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob)
{
    return Import(__func__, hContainer, pEncapsulatedKeyBlob, kEncryption);
}

ULONG SKF_ImportSM9EncEnvelopedKey(HCONTAINER hContainer,
                                   const SM9ENCENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    return Import(__func__, hContainer, pEnvelopedKeyBlob, kEncryption);
}

ULONG SKF_ImportSM9AgreeEncapsulatedKey(HCONTAINER hContainer,
                                        const SM9ENCENCAPSULATEDKEYBLOB *pEncapsulatedKeyBlob)
{
    return Import(__func__, hContainer, pEncapsulatedKeyBlob, kAgreement);
}

ULONG SKF_ImportSM9AgreeEnvelopedKey(HCONTAINER hContainer,
                                     const SM9ENCENVELOPEDKEYBLOB *pEnvelopedKeyBlob)
{
    return Import(__func__, hContainer, pEnvelopedKeyBlob, kAgreement);
}

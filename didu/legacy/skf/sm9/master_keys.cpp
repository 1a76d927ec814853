#include "didu/legacy/skf/sm9/master_keys.h"

#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/core/key_files.h"

#include <algorithm>

namespace
{

constexpr size_t kSigningFile = 133, kEncryptionFile = 200;

template <typename Record>
ULONG Import(const char *function, HAPPLICATION hApplication, const Record *key,
             const MasterKeyKind &kind, size_t fileSize)
{
    return Export(function, {{"hApplication", hApplication}}, [&] {
        Require(hApplication && key);
        const ApplicationCall call(hApplication);
        const SecretBytes content = Apdu(0)
                                        .Byte(kind.fileTag)
                                        .Short(static_cast<unsigned>(kind.length + 1))
                                        .Byte(0x04)
                                        .Bytes(PointOf(*key))
                                        .Byte(0xFF)
                                        .Data();
        ReplaceMasterKey(call, kind, fileSize, [&] { ZNCryptWriteFile(call.token, 0, content); });
    });
}

SecretBytes Read(const ApplicationCall &call, const MasterKeyKind &kind)
{
    ZNCryptSelectFile(call.token, static_cast<uint16_t>(call.info.ulAppID + kind.file));
    return MasterKeyIn(ZNCryptReadFile(call.token, 0, kind.length + 5), kind);
}

} // namespace

void ReplaceMasterKey(const ApplicationCall &call, const MasterKeyKind &kind, size_t fileSize,
                      const std::function<void()> &fill)
{
    const uint8_t user = call.Place().userRight;
    const CardFile file = {static_cast<uint16_t>(call.info.ulAppID + kind.file),
                           CardFileType::Sm9Public,
                           fileSize,
                           0,
                           user,
                           user};
    call.RequireUser();
    const KeptFile old(call.token, file);
    try {
        MakeWay(call.token, file.id);
        ZNCryptCreateFile(call.token, file);
        fill();
    } catch (...) {
        if (old.IsThere())
            old.PutBack();
        else
            CardResultOf([&] { ZNCryptDeleteFile(call.token, file.id); });
        throw;
    }
}

ULONG SKF_ImportSM9SignMastPubKey(HAPPLICATION hApplication,
                                  const SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob)
{
    return Import(__func__, hApplication, pSignMastPubKeyBlob, kSigningMaster, kSigningFile);
}

ULONG SKF_ImportSM9EncMastPubKey(HAPPLICATION hApplication,
                                 const SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob)
{
    return Import(__func__, hApplication, pEncMastPubKeyBlob, kEncryptionMaster, kEncryptionFile);
}

ULONG SKF_ExportSM9SignMastPubKey(HAPPLICATION hApplication,
                                  SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(hApplication && pSignMastPubKeyBlob);
        const SecretBytes key = Read(ApplicationCall(hApplication), kSigningMaster);
        std::copy(key.begin(), key.end(), const_cast<BYTE *>(PointOf(*pSignMastPubKeyBlob).data));
    });
}

ULONG SKF_ExportSM9EncMastPubKey(HAPPLICATION hApplication,
                                 SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(hApplication && pEncMastPubKeyBlob);
        FillPoint(*pEncMastPubKeyBlob, Read(ApplicationCall(hApplication), kEncryptionMaster));
    });
}

// The card keeps the private one for itself, to unwrap users' keys; no file is written.
ULONG SKF_GenSM9EncMastKeyPair(HAPPLICATION hApplication,
                               SM9ENCMASTPUBLICKEYBLOB *pEncMastPubKeyBlob)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(hApplication && pEncMastPubKeyBlob);
        const ApplicationCall call(hApplication);
        FillPoint(*pEncMastPubKeyBlob,
                  MasterKeyIn(call.token.Ask(Apdu(0x80B70000).Wanting(0)), kEncryptionMaster));
    });
}

ULONG SKF_ExportUserID(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pucUserID, ULONG *pulUserIDLen)
{
    return Export(__func__, {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}}, [&] {
        Require(hContainer && pulUserIDLen);
        const ContainerCall container(hContainer);
        GiveBytes(ReadUserId(container.token, container.Base(),
                             bSignFlag == 1 ? UserKeyFile::Signature : UserKeyFile::Encryption),
                  pucUserID, pulUserIDLen);
    });
}

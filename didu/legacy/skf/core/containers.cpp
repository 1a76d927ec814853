/*
 * Creates, opens, lists and deletes the containers of an application, and keeps the certificate
 * and key files in them. Each exported function runs its work inside Export, builds an
 * ApplicationCall or ContainerCall from the handle, and then works on two things that have to
 * agree: the records and the card's files. The helpers above the exported functions order their
 * steps so that a record is not left naming a file that is gone, and try to restore the earlier
 * state when a step fails. Open handles live in the table that Containers() gives, apart from the
 * records.
 */
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/core/key_files.h"

namespace
{

// Every file that may belong to a container, whatever its keys are. The numbers 7 and 8 of the
// first one are master public keys of SM9, which all containers share.
constexpr uint16_t kFilesOfContainer[] = {1, 2, 3, 4, 5, 6, 10, 11};

HCONTAINER NewContainer(HAPPLICATION application, const std::string &name)
{
    return Containers().Add(std::make_shared<SKF_CON_INFO>(SKF_CON_INFO{application, name}));
}

// These two numbers lie in the range of container 0, but no container's deletion touches them.
// Container 0 owns the offsets 1 to 6, 10 and 11, container 1 owns 17 to 22, 26 and 27, and so on
// in steps of 16; 7 and 8 are left out of the list.
bool IsShared(const ApplicationCall &call, uint16_t file)
{
    return file == call.info.ulAppID + 7 || file == call.info.ulAppID + 8;
}

void IN_DeleteContainer(ApplicationCall &call, const std::string &name)
{
    const unsigned index = call.records.FindContainer(name);
    // FindContainer answers kContainers for a name it doesn't know, so any smaller number is a
    // real index.
    Require(index < RecordFile::kContainers, SAR_FILE_NOT_EXIST);
    // The record goes before the files. If this throws, no file has been touched yet and the
    // container is still whole.
    call.records.RemoveContainer(index);
    // The results are ignored, so a file that the card won't delete doesn't keep the others from
    // being tried. The numbers come from the index alone: file 3 of container 2 is ulAppID + 35.
    for (const uint16_t file : kFilesOfContainer)
        CardResultOf([&] {
            MakeSureItIsGone(call.token,
                             static_cast<uint16_t>(call.info.ulAppID + 16 * index + file));
        });
    Con_DelConInfoByName(call.device.szDevName, call.info.szAppName, name);
}

// The record forgets the file first, and remembers it when the card refuses to delete it.
void DeleteFile(ContainerCall &container, bool isSignature, uint16_t SKF_KEY_FILES::*number)
{
    const SKF_CON_CTX before = container.record;
    SKF_CON_CTX without = before;
    // The pointer to member lets one function serve the certificate, the public and the private
    // key. A number of 0 means that there is no such file, and then nothing is to be done.
    const uint16_t file = without.Files(isSignature).*number;
    if (file == 0)
        return;
    without.Files(isSignature).*number = 0;
    try {
        container.Update(without);
        // For a shared master key only this container's record forgets the number; the file stays
        // for the other containers.
        if (!IsShared(container, file))
            MakeSureItIsGone(container.token, file);
    } catch (const CardError &) {
        // A second failure here is ignored, so that the caller gets the error that started it.
        CardResultOf([&] { container.Update(before); });
        throw;
    }
}

// When anything fails, the old certificate is back, if there was one.
void ReplaceCertificate(ContainerCall &container, bool isSignature, const ByteView &certificate)
{
    // Asked for before anything is changed, so a caller without the user's right loses nothing.
    container.RequireUser();
    const Token &token = container.token;
    const uint8_t user = container.Place().userRight;
    SKF_CON_CTX record = container.record;
    // A reference into the local copy, which was taken before DeleteFile and so still has the old
    // number. Changing it has no effect until container.Update(record).
    uint16_t &number = record.Files(isSignature).ulCertFileID;
    CardFile file = {number, CardFileType::Data, certificate.size, 0, user, user};
    // Has to be filled before DeleteFile, because the handler below needs it to put the old
    // certificate back.
    std::optional<KeptFile> old;
    if (number != 0)
        old.emplace(token, file);
    // Outside the try block: when this fails, DeleteFile itself has already tried to restore the
    // record, and there is no new file to clear away.
    DeleteFile(container, isSignature, &SKF_KEY_FILES::ulCertFileID);
    file.id = container.CertificateFile(isSignature);
    try {
        MakeWay(token, file.id);
        ZNCryptCreateFile(token, file);
        ZNCryptWriteFile(token, 0, certificate);
        number = file.id;
        // The record names the new file only after it has been created and written completely.
        container.Update(record);
    } catch (...) {
        // The half-made file goes first, then the old one is put back. The record gets the old
        // number only if PutBack succeeded, and 0 otherwise, so that it doesn't name a certificate
        // that isn't there.
        CardResultOf([&] { ZNCryptDeleteFile(token, file.id); });
        number = old && old->PutBack() ? old->Number() : 0;
        CardResultOf([&] { container.Update(record); });
        throw;
    }
}

} // namespace

ULONG SKF_CreateContainer(HAPPLICATION hApplication, const char *szContainerName,
                          HCONTAINER *phContainer)
{
    return Export(
        __func__,
        {{"hApplication", hApplication}, Traced::Name("szContainerName", szContainerName)}, [&] {
            Require(hApplication && phContainer);
            const std::string name = TakeText(szContainerName, 1, kLongestContainerName);
            ApplicationCall call(hApplication);
            // Here kContainers is the wanted answer: the name is still free.
            Require(call.records.FindContainer(name) == RecordFile::kContainers,
                    SAR_FILE_ALREADY_EXIST);
            call.RequireUser();
            // The handle is made before the record, so it must be taken out of the table again
            // when the record can't be written. The caller's variable is set only after both have
            // succeeded.
            const HCONTAINER container = NewContainer(hApplication, name);
            try {
                call.records.AddContainer(name);
            } catch (...) {
                Containers().Remove(container);
                throw;
            }
            *phContainer = container;
        });
}

ULONG SKF_DeleteContainer(HAPPLICATION hApplication, const char *szContainerName)
{
    return Export(
        __func__,
        {{"hApplication", hApplication}, Traced::Name("szContainerName", szContainerName)}, [&] {
            const std::string name = TakeText(szContainerName, 1, kLongestContainerName);
            ApplicationCall call(hApplication);
            call.RequireUser();
            IN_DeleteContainer(call, name);
        });
}

ULONG SKF_DeleteAllContainer(HAPPLICATION hApplication)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        ApplicationCall call(hApplication);
        // A copy of the names, so that removing records in the loop doesn't disturb it. With no
        // containers the call succeeds without the user's right.
        const std::vector<std::string> names = call.records.ContainerNames();
        if (!names.empty())
            call.RequireUser();
        // When one container can't be removed, the loop ends with that error; those before it stay
        // deleted.
        for (const std::string &name : names)
            IN_DeleteContainer(call, name);
    });
}

ULONG SKF_OpenContainer(HAPPLICATION hApplication, const char *szContainerName,
                        HCONTAINER *phContainer)
{
    return Export(
        __func__,
        {{"hApplication", hApplication}, Traced::Name("szContainerName", szContainerName)}, [&] {
            Require(hApplication && phContainer);
            const std::string name = TakeText(szContainerName, 1, kLongestContainerName);
            const ApplicationCall call(hApplication);
            // Opening only checks that the name exists and makes a new handle. Opening the same
            // container twice gives two entries in the table, and each is to be closed.
            Require(call.records.FindContainer(name) < RecordFile::kContainers, SAR_FILE_NOT_EXIST);
            *phContainer = NewContainer(hApplication, name);
        });
}

ULONG SKF_CloseContainer(HCONTAINER hContainer)
{
    return Export(__func__, {{"hContainer", hContainer}},
                  [&] { Require(Containers().Remove(hContainer) != nullptr); });
}

ULONG SKF_EnumContainer(HAPPLICATION hApplication, LPSTR szContainerName, ULONG *pulSize)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(pulSize != nullptr);
        const ApplicationCall call(hApplication);
        GiveNames(call.records.ContainerNames(), szContainerName, pulSize);
    });
}

ULONG SKF_GetContainerType(HCONTAINER hContainer, ULONG *pulContainerType)
{
    return Export(__func__, {{"hContainer", hContainer}}, [&] {
        Require(pulContainerType != nullptr);
        const ContainerCall container(hContainer, SAR_INVALIDPARAMERR);
        // Both RSA lengths give 1, SM2 gives 2 and SM9 gives 3; any other type in the record gives
        // 0.
        switch (container.record.bConType) {
        case kSm2Keys:
            *pulContainerType = 2;
            break;
        case kRsa1024Keys:
        case kRsa2048Keys:
            *pulContainerType = 1;
            break;
        case kSm9Keys:
            *pulContainerType = 3;
            break;
        default:
            *pulContainerType = 0;
        }
    });
}

ULONG SKF_ImportCertificate(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbCert,
                            ULONG ulCertLen)
{
    return Export(__func__,
                  {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}, {"ulCertLen", ulCertLen}},
                  [&] {
                      // Checked before the container is opened. The length has to be from 1 to
                      // 65535.
                      Require(pbCert && ulCertLen >= 1 && ulCertLen <= 0xFFFF);
                      ContainerCall container(hContainer);
                      ReplaceCertificate(container, bSignFlag == 1, {pbCert, ulCertLen});
                  });
}

ULONG SKF_ExportCertificate(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbCert, ULONG *pulCertLen)
{
    return Export(__func__, {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}}, [&] {
        Require(pulCertLen != nullptr);
        ContainerCall container(hContainer, SAR_CERTNOTFOUNTERR);
        const uint16_t file = container.record.Files(bSignFlag == 1).ulCertFileID;
        Require(file != 0, SAR_CERTNOTFOUNTERR);
        // Without a buffer only the length is found out, which is also how IN_CheckCert looks for
        // a certificate.
        if (pbCert) {
            GiveBytes(ZNCryptReadCert(container.token, file), pbCert, pulCertLen);
            return;
        }
        *pulCertLen = static_cast<ULONG>(CertificateLength(container.token, file));
    });
}

ULONG SKF_DeleteKeyPairOrCert(HCONTAINER hContainer, BOOL bSignFlag, BOOL bKeyPairFlag)
{
    return Export(
        __func__,
        {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}, {"bKeyPairFlag", bKeyPairFlag}},
        [&] {
            const bool isSignature = bSignFlag != 0;
            ContainerCall container(hContainer);
            const SKF_KEY_FILES files = container.record.Files(isSignature);
            if (!bKeyPairFlag) {
                Require(files.ulCertFileID != 0, SAR_CERTNOTFOUNTERR);
                DeleteFile(container, isSignature, &SKF_KEY_FILES::ulCertFileID);
                return;
            }
            // One of the two is enough, as DeleteFile passes over a number of 0. The two deletions
            // are separate steps: if the second fails, the public key is already gone.
            Require(files.ulPubFileID || files.ulPriFileID, SAR_KEYNOTFOUNTERR);
            DeleteFile(container, isSignature, &SKF_KEY_FILES::ulPubFileID);
            DeleteFile(container, isSignature, &SKF_KEY_FILES::ulPriFileID);
        });
}

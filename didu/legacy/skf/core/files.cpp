/*
 * Manages the data files of an application: creating, deleting, listing, describing, reading and
 * writing them. Each file exists twice, as a record in one of the application's slots and as a
 * file on the card, whose number follows from the slot. Calls on an existing file build a
 * FileCall, which finds the record by name; reading and writing then select the card's file before
 * they transfer data. Creating and deleting change both sides in opposite orders, and undo the
 * first step when the second fails.
 */
#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"

#include <algorithm>

namespace
{

constexpr ULONG kLongestFile = 65535;
constexpr unsigned kFirstFile = 0x0501; // after the application's number; one for each slot

bool IsAccount(ULONG account)
{
    return account == SECURE_ADM_ACCOUNT || account == SECURE_USER_ACCOUNT ||
           account == SECURE_ANYONE_ACCOUNT;
}

// Translates an account of the interface into the right that the card expects for this
// application. SKF_CreateFile has let only three accounts through, so the 0 at the end stands for
// SECURE_ANYONE_ACCOUNT.
uint8_t RightOf(ULONG account, const ApplicationPlace &place)
{
    return account == SECURE_ADM_ACCOUNT    ? place.administratorRight
           : account == SECURE_USER_ACCOUNT ? place.userRight
                                            : 0;
}

// A file of an application, with everything that its functions begin by.
struct FileCall : ApplicationCall
{
    FileCall(HAPPLICATION application, const std::string &name)
        : ApplicationCall(application), slot(records.FindFile(name))
    {
        Require(slot < RecordFile::kSlots, SAR_FILE_NOT_EXIST);
        record = records.File(slot);
    }
    // Reading and writing name no file themselves but work on the one selected here, so this has
    // to come before them. A record with number 0 has no file on the card to select.
    void Select() const
    {
        Require(record.ulFileID != 0, SAR_FILE_NOT_EXIST);
        ZNCryptSelectFile(token, record.ulFileID);
    }

    const unsigned slot;
    SKF_FILE_CTX record;
};

// The record goes first, so that it never names a file that isn't there, and comes back when the
// card refuses to delete the file.
void IN_SKFDeleteFile(FileCall &file)
{
    // Outside the try block: if the record can't be removed, the card's file hasn't been touched
    // and nothing needs to be undone.
    file.records.RemoveFile(file.slot);
    // Such a record never had a file on the card, so removing it was all there was to do.
    if (file.record.ulFileID == 0)
        return;
    try {
        MakeSureItIsGone(file.token, file.record.ulFileID);
    } catch (const CardError &) {
        // The copy in the FileCall still has everything that the slot held. The result is ignored,
        // so that the refusal of the card is what the caller hears of.
        CardResultOf([&] { file.records.SetFile(file.slot, file.record); });
        throw;
    }
}

// The card's file comes first, so that no record ever names one that isn't there.
void IN_SKFCreateFile(ApplicationCall &call, const std::string &name, ULONG size, ULONG readRights,
                      ULONG writeRights)
{
    const unsigned slot = call.records.FreeFileSlot();
    SKF_FILE_CTX record{};
    record.bCtxType = 2;
    // The copy adds no zero, so the length is stored beside the name; the rest of the field is
    // zero from the initialization above.
    record.bNameLen = static_cast<uint8_t>(name.copy(record.bName, sizeof record.bName));
    // Slot 0 gives ulAppID + 0x0501 and slot 3 gives ulAppID + 0x0504, so two slots of an
    // application never share a file.
    record.ulFileID = static_cast<uint16_t>(call.info.ulAppID + kFirstFile + slot);
    // Loses nothing, as SKF_CreateFile allows at most 65535 bytes.
    record.ulFileSize = static_cast<uint16_t>(size);
    record.bReadRights = static_cast<uint8_t>(readRights);
    record.bWriteRights = static_cast<uint8_t>(writeRights);

    const uint16_t file = record.ulFileID;
    // The slot is free, so no record of this application names the file and it may go. Mostly
    // there is none, and then the error is ignored.
    CardResultOf([&] { ZNCryptDeleteFile(call.token, file); }); // left by somebody who was cut off
    // The card enforces rights of its own form, while the record keeps the caller's accounts for
    // SKF_GetFileInfo.
    ZNCryptCreateFile(call.token,
                      {file, CardFileType::Data, size, RightOf(readRights, call.Place()),
                       RightOf(writeRights, call.Place()), call.info.bCreateDelRights});
    try {
        call.records.SetFile(slot, record);
    } catch (const CardError &) {
        // The record is removed before the file, so that it doesn't outlive the file if the second
        // step fails, too. The error passed on is that of SetFile.
        CardResultOf([&] { call.records.RemoveFile(slot); }); // maybe only the answer was lost
        CardResultOf([&] { ZNCryptDeleteFile(call.token, file); });
        throw;
    }
}

} // namespace

ULONG SKF_CreateFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulFileSize,
                     ULONG ulReadRights, ULONG ulWriteRights)
{
    return Export(__func__,
                  {{"hApplication", hApplication},
                   Traced::Name("szFileName", szFileName),
                   {"ulFileSize", ulFileSize},
                   {"ulReadRights", ulReadRights},
                   {"ulWriteRights", ulWriteRights}},
                  [&] {
                      const std::string name = TakeText(szFileName, 1, kLongestFileName);
                      // Exactly one of the known accounts is accepted for each right; RightOf
                      // depends on this.
                      Require(ulFileSize >= 1 && ulFileSize <= kLongestFile &&
                              IsAccount(ulReadRights) && IsAccount(ulWriteRights));
                      ApplicationCall call(hApplication);
                      // FindFile answers kSlots when no slot has the name, so here that means the
                      // name is free.
                      Require(call.records.FindFile(name) == RecordFile::kSlots,
                              SAR_FILE_ALREADY_EXIST);
                      IN_SKFCreateFile(call, name, ulFileSize, ulReadRights, ulWriteRights);
                  });
}

ULONG SKF_DeleteFile(HAPPLICATION hApplication, const char *szFileName)
{
    return Export(__func__,
                  {{"hApplication", hApplication}, Traced::Name("szFileName", szFileName)}, [&] {
                      FileCall file(hApplication, TakeText(szFileName, 1, kLongestFileName));
                      IN_SKFDeleteFile(file);
                  });
}

ULONG SKF_EnumFiles(HAPPLICATION hApplication, LPSTR szFileList, ULONG *pulSize)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(pulSize != nullptr);
        const ApplicationCall call(hApplication);
        GiveNames(call.records.FileNames(), szFileList, pulSize);
    });
}

ULONG SKF_GetFileInfo(HAPPLICATION hApplication, const char *szFileName, FILEATTRIBUTE *pFileInfo)
{
    return Export(__func__,
                  {{"hApplication", hApplication}, Traced::Name("szFileName", szFileName)}, [&] {
                      Require(pFileInfo != nullptr);
                      const std::string name = TakeText(szFileName, 1, kLongestFileName);
                      const FileCall file(hApplication, name);
                      *pFileInfo = {};
                      // The name is copied without a zero; the zeros after it come from clearing
                      // the structure just before.
                      name.copy(pFileInfo->FileName, sizeof pFileInfo->FileName);
                      pFileInfo->FileSize = file.record.ulFileSize;
                      pFileInfo->ReadRights = file.record.bReadRights;
                      pFileInfo->WriteRights = file.record.bWriteRights;
                  });
}

ULONG SKF_ReadFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset, ULONG ulSize,
                   BYTE *pbOutData, ULONG *pulOutLen)
{
    return Export(__func__,
                  {{"hApplication", hApplication},
                   Traced::Name("szFileName", szFileName),
                   {"ulOffset", ulOffset},
                   {"ulSize", ulSize}},
                  [&] {
                      Require(pbOutData && pulOutLen && ulSize > 0);
                      const FileCall file(hApplication, TakeText(szFileName, 1, kLongestFileName));
                      file.Select();
                      const ULONG size = file.record.ulFileSize;
                      // Reads past the end are shortened, not refused. Of a file of 100 bytes,
                      // offset 90 and size 20 give 10 bytes, and offset 100 gives none. The
                      // subtraction can't wrap, as it is done only when the offset is below the
                      // size.
                      const ULONG length = ulOffset < size ? std::min(ulSize, size - ulOffset) : 0;
                      // With nothing to read the card isn't asked, and the call succeeds with a
                      // length of 0.
                      const SecretBytes data = length > 0
                                                   ? ZNCryptReadFile(file.token, ulOffset, length)
                                                   : SecretBytes();
                      std::copy(data.begin(), data.end(), pbOutData);
                      *pulOutLen = static_cast<ULONG>(data.size());
                  });
}

ULONG SKF_WriteFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset,
                    const BYTE *pbInData, ULONG ulSize)
{
    return Export(__func__,
                  {{"hApplication", hApplication},
                   Traced::Name("szFileName", szFileName),
                   {"ulOffset", ulOffset},
                   {"ulSize", ulSize}},
                  [&] {
                      Require(pbInData && ulSize >= 1 && ulSize <= kLongestFile);
                      const FileCall file(hApplication, TakeText(szFileName, 1, kLongestFileName));
                      // Unlike reading, writing is refused when it doesn't fit: in a file of 100
                      // bytes, offset 90 takes 10 bytes, but 11 give SAR_NO_ROOM. The offset is
                      // limited first, so the sum is at most 131070 and can't wrap.
                      Require(ulOffset <= kLongestFile &&
                                  ulOffset + ulSize <= file.record.ulFileSize,
                              SAR_NO_ROOM);
                      file.Select();
                      ZNCryptWriteFile(file.token, ulOffset, {pbInData, ulSize});
                  });
}

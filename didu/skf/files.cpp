/*
 * Creates, deletes, lists, describes, reads and writes the files of an application on the key.
 * Calls resolve the application handle first, then check pointers and names, and then send a
 * command. One read yields at most 4096 bytes, so a caller who wants more goes on from the length
 * returned.
 */
#include "didu/shared/skf_commands.h"
#include "didu/skf/name_list.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <algorithm>
#include <cstring>

namespace
{

// Only creation is held to this length; the calls for existing files check against kLongestName.
constexpr size_t kLongestNewName = 32;
constexpr size_t kMostRead = 4096;

static_assert(sizeof(FILEATTRIBUTE) == 44, "FILEATTRIBUTE is the answer as the key sends it");

} // namespace

ULONG SKF_CreateFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulFileSize,
                     ULONG ulReadRights, ULONG ulWriteRights)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szFileName);
        CheckName(szFileName, kLongestNewName);
        Command command(skf_commands::kCreateFile);
        command.Name(szFileName).Number(ulFileSize).Number(ulReadRights).Number(ulWriteRights);
        application.Send(command);
    });
}

ULONG SKF_DeleteFile(HAPPLICATION hApplication, const char *szFileName)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szFileName);
        CheckName(szFileName, kLongestName);
        application.Send(Command(skf_commands::kDeleteFile).Name(szFileName));
    });
}

ULONG SKF_EnumFiles(HAPPLICATION hApplication, LPSTR szFileList, ULONG *pulSize)
{
    return SkfResultOf([&] {
        ListNames(Target::Application(hApplication), skf_commands::kListFiles, szFileList, pulSize);
    });
}

ULONG SKF_GetFileInfo(HAPPLICATION hApplication, const char *szFileName, FILEATTRIBUTE *pFileInfo)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szFileName && pFileInfo);
        CheckName(szFileName, kLongestName);
        // The caller's structure is written only after the command has succeeded.
        FILEATTRIBUTE answer;
        application.SendForAll(Command(skf_commands::kFileInfo).Name(szFileName), &answer,
                               sizeof answer);
        *pFileInfo = answer;
    });
}

ULONG SKF_ReadFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset, ULONG ulSize,
                   BYTE *pbOutData, ULONG *pulOutLen)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szFileName && pulOutLen);
        // The key is not asked: the answer is the size the caller wants to read, whatever the file
        // holds.
        if (!pbOutData) {
            *pulOutLen = ulSize;
            return;
        }
        // Read before it is overwritten. From here on each failure leaves a length of zero.
        const size_t room = *pulOutLen;
        *pulOutLen = 0;
        CheckName(szFileName, kLongestName);
        // The answer starts with a four-byte count, and the data follows.
        uint8_t answer[4 + kMostRead];
        const WipeAtEnd wipe(answer, sizeof answer);
        size_t length = sizeof answer;
        Command command(skf_commands::kReadFile);
        application.Send(command.Name(szFileName).Number(ulOffset).Number(ulSize), answer, length);
        // An answer too short for its count is a read of zero bytes and not an error.
        if (length < 4)
            return;
        // The count is the key's claim, so it is limited by what arrived and by the caller's room.
        // A count of 100 in an answer of 54 bytes leaves 50, and a room of 40 then gives 40.
        const size_t copied = std::min({size_t{NumberIn(answer, length)}, length - 4, room});
        memcpy(pbOutData, answer + 4, copied);
        *pulOutLen = static_cast<ULONG>(copied);
    });
}

ULONG SKF_WriteFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset,
                    const BYTE *pbData, ULONG ulSize)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szFileName && pbData);
        CheckName(szFileName, kLongestName);
        // One byte besides the longest name, two numbers of four bytes, and the data, which goes
        // out in a single command however long it is.
        Command command(skf_commands::kWriteFile, 1 + kLongestName + 8 + size_t{ulSize});
        command.Name(szFileName).Number(ulOffset).Number(ulSize).Bytes(pbData, ulSize);
        application.Send(command);
    });
}

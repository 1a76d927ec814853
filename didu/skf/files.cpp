#include "didu/shared/skf_commands.h"
#include "didu/skf/name_list.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kLongestNewName = 32;
constexpr size_t kMostRead = 4096;

static_assert(sizeof(FILEATTRIBUTE) == 44, "FILEATTRIBUTE is the answer as the key sends it");

} // namespace

ULONG SKF_CreateFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulFileSize,
                     ULONG ulReadRights, ULONG ulWriteRights)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szFileName)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szFileName, kLongestNewName))
        return result;
    Command command(skf_commands::kCreateFile);
    command.Name(szFileName).Number(ulFileSize).Number(ulReadRights).Number(ulWriteRights);
    return application.Send(command);
}

ULONG SKF_DeleteFile(HAPPLICATION hApplication, const char *szFileName)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szFileName)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szFileName, kLongestName))
        return result;
    return application.Send(Command(skf_commands::kDeleteFile).Name(szFileName));
}

ULONG SKF_EnumFiles(HAPPLICATION hApplication, LPSTR szFileList, ULONG *pulSize)
{
    return ListNames(Target::Application(hApplication), skf_commands::kListFiles, szFileList,
                     pulSize);
}

ULONG SKF_GetFileInfo(HAPPLICATION hApplication, const char *szFileName, FILEATTRIBUTE *pFileInfo)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szFileName || !pFileInfo)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szFileName, kLongestName))
        return result;
    FILEATTRIBUTE answer;
    const uint32_t result = application.SendForAll(
        Command(skf_commands::kFileInfo).Name(szFileName), &answer, sizeof answer);
    if (result == SAR_OK)
        *pFileInfo = answer;
    return result;
}

ULONG SKF_ReadFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset, ULONG ulSize,
                   BYTE *pbOutData, ULONG *pulOutLen)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szFileName || !pulOutLen)
        return SAR_INVALIDPARAMERR;
    if (!pbOutData) {
        *pulOutLen = ulSize;
        return SAR_OK;
    }
    const size_t room = *pulOutLen;
    *pulOutLen = 0;
    if (const uint32_t result = CheckName(szFileName, kLongestName))
        return result;
    uint8_t answer[4 + kMostRead];
    const WipeAtEnd wipe(answer, sizeof answer);
    size_t length = sizeof answer;
    Command command(skf_commands::kReadFile);
    const uint32_t result =
        application.Send(command.Name(szFileName).Number(ulOffset).Number(ulSize), answer, length);
    if (result != SAR_OK || length < 4)
        return result;
    const size_t copied = std::min({size_t{NumberIn(answer, length)}, length - 4, room});
    memcpy(pbOutData, answer + 4, copied);
    *pulOutLen = static_cast<ULONG>(copied);
    return SAR_OK;
}

ULONG SKF_WriteFile(HAPPLICATION hApplication, const char *szFileName, ULONG ulOffset,
                    const BYTE *pbData, ULONG ulSize)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szFileName || !pbData)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szFileName, kLongestName))
        return result;
    Command command(skf_commands::kWriteFile, 1 + kLongestName + 8 + size_t{ulSize});
    command.Name(szFileName).Number(ulOffset).Number(ulSize).Bytes(pbData, ulSize);
    return application.Send(command);
}

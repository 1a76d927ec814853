#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/name_list.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <cstring>

namespace
{

constexpr size_t kLongestCertificate = 4096;

// The text by which a container is found that was opened before. Names may hold any sign: only its
// length tells where the application's ends.
std::string TextOf(const Target &application, const char *name)
{
    const std::string &applicationName = application.ApplicationName();
    return static_cast<char>(applicationName.size()) + applicationName + name;
}

uint32_t MakeHandle(const Target &application, const char *name, const std::string &text,
                    uint32_t number, HCONTAINER *made)
{
    const HCONTAINER handle = handle_create(HANDLE_CONTAINER, application.Transport(), number);
    auto object = std::make_shared<ContainerObject>();
    object->application = application.ApplicationName();
    object->container = name;
    object->number = number;
    text.copy(object->text, sizeof object->text - 1);
    if (!handle || !AttachObject(handle, std::move(object))) {
        handle_destroy(handle);
        return SAR_MEMORYERR;
    }
    *made = handle;
    return SAR_OK;
}

} // namespace

ULONG SKF_CreateContainer(HAPPLICATION hApplication, const char *szContainerName,
                          HCONTAINER *phContainer)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szContainerName || !phContainer)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szContainerName, kLongestName))
        return result;
    uint8_t answer[8];
    size_t length = sizeof answer;
    if (const uint32_t result = application.Send(
            Command(skf_commands::kCreateContainer).Name(szContainerName), answer, length))
        return result;
    return MakeHandle(application, szContainerName, "", NumberIn(answer, length), phContainer);
}

ULONG SKF_DeleteContainer(HAPPLICATION hApplication, const char *szContainerName)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szContainerName)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szContainerName, kLongestName))
        return result;
    return application.Send(Command(skf_commands::kDeleteContainer).Name(szContainerName));
}

ULONG SKF_EnumContainer(HAPPLICATION hApplication, LPSTR szContainerName, ULONG *pulSize)
{
    return ListNames(Target::Application(hApplication), skf_commands::kListContainers,
                     szContainerName, pulSize);
}

ULONG SKF_OpenContainer(HAPPLICATION hApplication, const char *szContainerName,
                        HCONTAINER *phContainer)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szContainerName || !phContainer)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szContainerName, kLongestName))
        return result;
    uint8_t answer[8];
    size_t length = sizeof answer;
    if (const uint32_t result = application.Send(
            Command(skf_commands::kOpenContainer).Name(szContainerName), answer, length))
        return result;
    const uint32_t number = NumberIn(answer, length);
    const std::string text = TextOf(application, szContainerName);
    const HCONTAINER known = handle_find(HANDLE_CONTAINER, application.Transport(), text.c_str());
    if (const auto object = ObjectOf<ContainerObject>(known, HANDLE_CONTAINER)) {
        object->number = number;
        *phContainer = known;
        return SAR_OK;
    }
    return MakeHandle(application, szContainerName, text, number, phContainer);
}

ULONG SKF_CloseContainer(HCONTAINER hContainer)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    const uint32_t result = container.Close(skf_commands::kCloseContainer);
    handle_destroy(hContainer);
    CloseIfUnused(container.Transport());
    return result;
}

ULONG SKF_GetContainerType(HCONTAINER hContainer, ULONG *pulContainerType)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pulContainerType)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[4];
    size_t length = sizeof answer;
    if (const uint32_t result = container.Send(
            Command(skf_commands::kContainerType).Number(container.Number()), answer, length))
        return result;
    *pulContainerType = NumberIn(answer, length);
    return SAR_OK;
}

ULONG SKF_ImportCertificate(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbCert,
                            ULONG ulCertLen)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbCert || ulCertLen == 0)
        return SAR_INVALIDPARAMERR;
    if (ulCertLen > kLongestCertificate)
        return SAR_INDATALENERR;
    Command command(skf_commands::kImportCertificate, 5 + ulCertLen);
    return container.Send(
        command.Number(container.Number()).Byte(bSignFlag != 0).Bytes(pbCert, ulCertLen));
}

ULONG SKF_ExportCertificate(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbCert, ULONG *pulCertLen)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pulCertLen)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[kLongestCertificate];
    size_t length = sizeof answer;
    Command command(skf_commands::kExportCertificate);
    if (const uint32_t result =
            container.Send(command.Number(container.Number()).Byte(bSignFlag != 0), answer, length))
        return result;
    const ULONG room = *pulCertLen;
    *pulCertLen = static_cast<ULONG>(length);
    if (!pbCert)
        return SAR_OK;
    if (room < length)
        return SAR_BUFFER_TOO_SMALL;
    memcpy(pbCert, answer, length);
    return SAR_OK;
}

ULONG SKF_ExportPublicKey(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbBlob, ULONG *pulBlobLen)
{
    const Target container = Target::Container(hContainer);
    if (!container.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pulBlobLen)
        return SAR_INVALIDPARAMERR;
    if (!pbBlob) {
        *pulBlobLen = sizeof(ECCPUBLICKEYBLOB);
        return SAR_OK;
    }
    uint8_t answer[sizeof(ECCPUBLICKEYBLOB)];
    size_t length = sizeof answer;
    Command command(skf_commands::kExportPublicKey);
    if (const uint32_t result =
            container.Send(command.Number(container.Number()).Byte(bSignFlag != 0), answer, length))
        return result;
    const ULONG room = *pulBlobLen;
    *pulBlobLen = static_cast<ULONG>(length);
    if (room < length)
        return SAR_BUFFER_TOO_SMALL;
    memcpy(pbBlob, answer, length);
    return SAR_OK;
}

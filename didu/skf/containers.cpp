#include "didu/shared/give_bytes.h"
#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/name_list.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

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

// By which the key knows the container that it has made or opened.
uint32_t AskForNumber(const Target &application, uint16_t command, const char *name)
{
    CheckName(name, kLongestName);
    uint8_t answer[8];
    size_t length = sizeof answer;
    application.Send(Command(command).Name(name), answer, length);
    return NumberIn(answer, length);
}

HCONTAINER MakeHandle(const Target &application, const char *name, const std::string &text,
                      uint32_t number)
{
    auto object = std::make_shared<ContainerObject>();
    object->application = application.ApplicationName();
    object->container = name;
    object->number = number;
    text.copy(object->text, sizeof object->text - 1);
    return NewHandle(HANDLE_CONTAINER, application.Transport(), std::move(object), number);
}

} // namespace

ULONG SKF_CreateContainer(HAPPLICATION hApplication, const char *szContainerName,
                          HCONTAINER *phContainer)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szContainerName && phContainer);
        const uint32_t number =
            AskForNumber(application, skf_commands::kCreateContainer, szContainerName);
        *phContainer = MakeHandle(application, szContainerName, "", number);
    });
}

ULONG SKF_DeleteContainer(HAPPLICATION hApplication, const char *szContainerName)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szContainerName);
        CheckName(szContainerName, kLongestName);
        application.Send(Command(skf_commands::kDeleteContainer).Name(szContainerName));
    });
}

ULONG SKF_EnumContainer(HAPPLICATION hApplication, LPSTR szContainerName, ULONG *pulSize)
{
    return SkfResultOf([&] {
        ListNames(Target::Application(hApplication), skf_commands::kListContainers, szContainerName,
                  pulSize);
    });
}

ULONG SKF_OpenContainer(HAPPLICATION hApplication, const char *szContainerName,
                        HCONTAINER *phContainer)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szContainerName && phContainer);
        const uint32_t number =
            AskForNumber(application, skf_commands::kOpenContainer, szContainerName);
        const std::string text = TextOf(application, szContainerName);
        const HCONTAINER known =
            handle_find(HANDLE_CONTAINER, application.Transport(), text.c_str());
        if (const auto object = ObjectOf<ContainerObject>(known, HANDLE_CONTAINER)) {
            object->number = number;
            *phContainer = known;
        } else {
            *phContainer = MakeHandle(application, szContainerName, text, number);
        }
    });
}

ULONG SKF_CloseContainer(HCONTAINER hContainer)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        const uint32_t result = container.Close(skf_commands::kCloseContainer);
        handle_destroy(hContainer);
        CloseIfUnused(container.Transport());
        Check(result);
    });
}

ULONG SKF_GetContainerType(HCONTAINER hContainer, ULONG *pulContainerType)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pulContainerType);
        uint8_t answer[4];
        size_t length = sizeof answer;
        container.Send(Command(skf_commands::kContainerType).Number(container.Number()), answer,
                       length);
        *pulContainerType = NumberIn(answer, length);
    });
}

ULONG SKF_ImportCertificate(HCONTAINER hContainer, BOOL bSignFlag, const BYTE *pbCert,
                            ULONG ulCertLen)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pbCert && ulCertLen > 0);
        Require(ulCertLen <= kLongestCertificate, SAR_INDATALENERR);
        Command command(skf_commands::kImportCertificate, 5 + ulCertLen);
        container.Send(
            command.Number(container.Number()).Byte(bSignFlag != 0).Bytes(pbCert, ulCertLen));
    });
}

ULONG SKF_ExportCertificate(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbCert, ULONG *pulCertLen)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pulCertLen);
        uint8_t answer[kLongestCertificate];
        size_t length = sizeof answer;
        Command command(skf_commands::kExportCertificate);
        container.Send(command.Number(container.Number()).Byte(bSignFlag != 0), answer, length);
        GiveBytes({answer, length}, pbCert, pulCertLen);
    });
}

ULONG SKF_ExportPublicKey(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbBlob, ULONG *pulBlobLen)
{
    return SkfResultOf([&] {
        const Target container = Target::Container(hContainer);
        Require(pulBlobLen);
        if (!pbBlob) {
            *pulBlobLen = sizeof(ECCPUBLICKEYBLOB);
            return;
        }
        uint8_t answer[sizeof(ECCPUBLICKEYBLOB)];
        size_t length = sizeof answer;
        Command command(skf_commands::kExportPublicKey);
        container.Send(command.Number(container.Number()).Byte(bSignFlag != 0), answer, length);
        GiveBytes({answer, length}, pbBlob, pulBlobLen);
    });
}

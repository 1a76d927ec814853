#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/name_list.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <cstring>

namespace
{

constexpr size_t kLongestPin = 16;
constexpr DWORD kUsualTries = 10;

bool IsPinLength(const char *pin)
{
    const size_t length = strlen(pin);
    return length >= 1 && length <= kLongestPin;
}

// A handle with the number in the key's answer. With findable, a later opening of the application
// gets the same one.
uint32_t MakeHandle(const Target &device, const char *name, const uint8_t *answer, size_t length,
                    bool findable, HAPPLICATION *made)
{
    const HAPPLICATION handle =
        handle_create(HANDLE_APPLICATION, device.Transport(), NumberIn(answer, length));
    auto object = std::make_shared<ApplicationObject>();
    object->application = name;
    snprintf(object->text, sizeof object->text, "%s", findable ? name : "");
    if (!handle || !AttachObject(handle, std::move(object))) {
        handle_destroy(handle);
        return SAR_MEMORYERR;
    }
    *made = handle;
    return SAR_OK;
}

// Commands with PINs tell how many tries are left, above all when they fail.
uint32_t SendPin(const Target &application, const Command &command, ULONG *triesLeft)
{
    uint8_t answer[512];
    size_t length = sizeof answer;
    const uint32_t result = application.Send(command, answer, length);
    if (triesLeft && length >= 4)
        *triesLeft = NumberIn(answer, length);
    return result;
}

} // namespace

ULONG SKF_CreateApplication(DEVHANDLE hDev, const char *szAppName, const char *szAdminPin,
                            DWORD dwAdminPinRetryCount, const char *szUserPin, DWORD,
                            DWORD dwCreateFileRights, HAPPLICATION *phApplication)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szAppName || !szAdminPin || !szUserPin || !phApplication)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szAppName, kLongestName))
        return result;
    if (!IsPinLength(szAdminPin) || !IsPinLength(szUserPin))
        return SAR_PIN_LEN_RANGE;

    // The key has one number of tries for both.
    const bool isCount = dwAdminPinRetryCount >= 1 && dwAdminPinRetryCount <= 255;
    Command command(skf_commands::kCreateApplication);
    command.Name(szAppName)
        .Name(szAdminPin)
        .Name(szUserPin)
        .Byte(isCount ? dwAdminPinRetryCount : kUsualTries)
        .Number(dwCreateFileRights);
    uint8_t answer[8];
    size_t length = sizeof answer;
    if (const uint32_t result = device.Send(command, answer, length))
        return result;
    return MakeHandle(device, szAppName, answer, length, false, phApplication);
}

ULONG SKF_EnumApplication(DEVHANDLE hDev, LPSTR szAppName, ULONG *pulSize)
{
    return ListNames(Target::Device(hDev), skf_commands::kListApplications, szAppName, pulSize);
}

ULONG SKF_DeleteApplication(DEVHANDLE hDev, const char *szAppName)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szAppName)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szAppName, kLongestName))
        return result;
    return device.Send(Command(skf_commands::kDeleteApplication).Name(szAppName));
}

ULONG SKF_OpenApplication(DEVHANDLE hDev, const char *szAppName, HAPPLICATION *phApplication)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szAppName || !phApplication)
        return SAR_INVALIDPARAMERR;
    if (const uint32_t result = CheckName(szAppName, kLongestName))
        return result;
    uint8_t answer[8];
    size_t length = sizeof answer;
    if (const uint32_t result =
            device.Send(Command(skf_commands::kOpenApplication).Name(szAppName), answer, length))
        return result;
    if (HAPPLICATION known = handle_find(HANDLE_APPLICATION, device.Transport(), szAppName)) {
        *phApplication = known;
        return SAR_OK;
    }
    return MakeHandle(device, szAppName, answer, length, true, phApplication);
}

ULONG SKF_CloseApplication(HAPPLICATION hApplication)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    const uint32_t result = application.Close(skf_commands::kCloseApplication);
    handle_destroy(hApplication);
    CloseIfUnused(application.Transport());
    return result;
}

ULONG SKF_VerifyPIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szPIN,
                    ULONG *pulRetryCount)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szPIN)
        return SAR_INVALIDPARAMERR;
    if (ulPINType > USER_TYPE)
        return SAR_USER_TYPE_INVALID;
    if (!IsPinLength(szPIN))
        return SAR_PIN_LEN_RANGE;
    Command command(skf_commands::kVerifyPin);
    return SendPin(application, command.Number(ulPINType).LongText(szPIN), pulRetryCount);
}

ULONG SKF_ChangePIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szOldPin,
                    const char *szNewPin, ULONG *pulRetryCount)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szOldPin || !szNewPin)
        return SAR_INVALIDPARAMERR;
    if (ulPINType > USER_TYPE)
        return SAR_USER_TYPE_INVALID;
    if (!IsPinLength(szOldPin) || !IsPinLength(szNewPin))
        return SAR_PIN_LEN_RANGE;
    Command command(skf_commands::kChangePin);
    command.Number(ulPINType).LongText(szOldPin).LongText(szNewPin);
    return SendPin(application, command, pulRetryCount);
}

ULONG SKF_GetPINInfo(HAPPLICATION hApplication, ULONG ulPINType, ULONG *pulMaxRetryCount,
                     ULONG *pulRemainRetryCount, BOOL *pbDefaultPin)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (ulPINType > USER_TYPE)
        return SAR_USER_TYPE_INVALID;
    uint8_t answer[12];
    if (const uint32_t result = application.SendForAll(
            Command(skf_commands::kPinInfo).Number(ulPINType), answer, sizeof answer))
        return result;
    if (pulMaxRetryCount)
        *pulMaxRetryCount = NumberIn(answer, 4);
    if (pulRemainRetryCount)
        *pulRemainRetryCount = NumberIn(answer + 4, 4);
    if (pbDefaultPin)
        *pbDefaultPin = static_cast<BOOL>(NumberIn(answer + 8, 4));
    return SAR_OK;
}

ULONG SKF_UnblockPIN(HAPPLICATION hApplication, const char *szAdminPIN, const char *szNewUserPIN,
                     ULONG *pulRetryCount)
{
    const Target application = Target::Application(hApplication);
    if (!application.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szAdminPIN || !szNewUserPIN)
        return SAR_INVALIDPARAMERR;
    if (!IsPinLength(szAdminPIN) || !IsPinLength(szNewUserPIN))
        return SAR_PIN_LEN_RANGE;
    Command command(skf_commands::kUnblockPin);
    return SendPin(application, command.LongText(szAdminPIN).LongText(szNewUserPIN), pulRetryCount);
}

ULONG SKF_ClearSecureState(HAPPLICATION hApplication)
{
    const Target application = Target::Application(hApplication);
    return application.IsValid() ? application.Send(Command(skf_commands::kLogOut))
                                 : uint32_t{SAR_INVALIDHANDLEERR};
}

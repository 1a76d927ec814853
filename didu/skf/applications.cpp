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

void CheckPinLength(const char *pin)
{
    const size_t length = strlen(pin);
    Require(length >= 1 && length <= kLongestPin, SAR_PIN_LEN_RANGE);
}

// A handle with the number in the key's answer. With findable, a later opening of the application
// gets the same one.
HAPPLICATION MakeHandle(const Target &device, const char *name, const uint8_t *answer,
                        size_t length, bool findable)
{
    auto object = std::make_shared<ApplicationObject>();
    object->application = name;
    snprintf(object->text, sizeof object->text, "%s", findable ? name : "");
    return NewHandle(HANDLE_APPLICATION, device.Transport(), std::move(object),
                     NumberIn(answer, length));
}

// Commands with PINs tell how many tries are left, above all when they fail.
void SendPin(const Target &application, const Command &command, ULONG *triesLeft)
{
    uint8_t answer[512];
    size_t length = sizeof answer;
    const uint32_t result = application.TrySend(command, answer, length);
    if (triesLeft && length >= 4)
        *triesLeft = NumberIn(answer, length);
    Check(result);
}

} // namespace

ULONG SKF_CreateApplication(DEVHANDLE hDev, const char *szAppName, const char *szAdminPin,
                            DWORD dwAdminPinRetryCount, const char *szUserPin, DWORD,
                            DWORD dwCreateFileRights, HAPPLICATION *phApplication)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(szAppName && szAdminPin && szUserPin && phApplication);
        CheckName(szAppName, kLongestName);
        CheckPinLength(szAdminPin);
        CheckPinLength(szUserPin);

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
        device.Send(command, answer, length);
        *phApplication = MakeHandle(device, szAppName, answer, length, false);
    });
}

ULONG SKF_EnumApplication(DEVHANDLE hDev, LPSTR szAppName, ULONG *pulSize)
{
    return SkfResultOf([&] {
        ListNames(Target::Device(hDev), skf_commands::kListApplications, szAppName, pulSize);
    });
}

ULONG SKF_DeleteApplication(DEVHANDLE hDev, const char *szAppName)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(szAppName);
        CheckName(szAppName, kLongestName);
        device.Send(Command(skf_commands::kDeleteApplication).Name(szAppName));
    });
}

ULONG SKF_OpenApplication(DEVHANDLE hDev, const char *szAppName, HAPPLICATION *phApplication)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(szAppName && phApplication);
        CheckName(szAppName, kLongestName);
        uint8_t answer[8];
        size_t length = sizeof answer;
        device.Send(Command(skf_commands::kOpenApplication).Name(szAppName), answer, length);
        const HAPPLICATION known = handle_find(HANDLE_APPLICATION, device.Transport(), szAppName);
        *phApplication = known ? known : MakeHandle(device, szAppName, answer, length, true);
    });
}

ULONG SKF_CloseApplication(HAPPLICATION hApplication)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        const uint32_t result = application.Close(skf_commands::kCloseApplication);
        handle_destroy(hApplication);
        CloseIfUnused(application.Transport());
        Check(result);
    });
}

ULONG SKF_VerifyPIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szPIN,
                    ULONG *pulRetryCount)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szPIN);
        Require(ulPINType <= USER_TYPE, SAR_USER_TYPE_INVALID);
        CheckPinLength(szPIN);
        Command command(skf_commands::kVerifyPin);
        SendPin(application, command.Number(ulPINType).LongText(szPIN), pulRetryCount);
    });
}

ULONG SKF_ChangePIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szOldPin,
                    const char *szNewPin, ULONG *pulRetryCount)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szOldPin && szNewPin);
        Require(ulPINType <= USER_TYPE, SAR_USER_TYPE_INVALID);
        CheckPinLength(szOldPin);
        CheckPinLength(szNewPin);
        Command command(skf_commands::kChangePin);
        command.Number(ulPINType).LongText(szOldPin).LongText(szNewPin);
        SendPin(application, command, pulRetryCount);
    });
}

ULONG SKF_GetPINInfo(HAPPLICATION hApplication, ULONG ulPINType, ULONG *pulMaxRetryCount,
                     ULONG *pulRemainRetryCount, BOOL *pbDefaultPin)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(ulPINType <= USER_TYPE, SAR_USER_TYPE_INVALID);
        uint8_t answer[12];
        application.SendForAll(Command(skf_commands::kPinInfo).Number(ulPINType), answer,
                               sizeof answer);
        if (pulMaxRetryCount)
            *pulMaxRetryCount = NumberIn(answer, 4);
        if (pulRemainRetryCount)
            *pulRemainRetryCount = NumberIn(answer + 4, 4);
        if (pbDefaultPin)
            *pbDefaultPin = static_cast<BOOL>(NumberIn(answer + 8, 4));
    });
}

ULONG SKF_UnblockPIN(HAPPLICATION hApplication, const char *szAdminPIN, const char *szNewUserPIN,
                     ULONG *pulRetryCount)
{
    return SkfResultOf([&] {
        const Target application = Target::Application(hApplication);
        Require(szAdminPIN && szNewUserPIN);
        CheckPinLength(szAdminPIN);
        CheckPinLength(szNewUserPIN);
        Command command(skf_commands::kUnblockPin);
        SendPin(application, command.LongText(szAdminPIN).LongText(szNewUserPIN), pulRetryCount);
    });
}

ULONG SKF_ClearSecureState(HAPPLICATION hApplication)
{
    return SkfResultOf(
        [&] { Target::Application(hApplication).Send(Command(skf_commands::kLogOut)); });
}

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/card/pin_commands.h"
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr DWORD kMostTries = 15;

// A card may refuse to list what it doesn't have.
std::vector<CardApplication> ListApplications(const Token &token)
{
    try {
        return ZNCryptEnumApp(token);
    } catch (const CardError &error) {
        if (!IsRefusal(error.code))
            throw;
        return {};
    }
}

const ApplicationPlace &FreePlace(const std::vector<CardApplication> &applications)
{
    for (const ApplicationPlace &place : kApplicationPlaces)
        if (std::none_of(applications.begin(), applications.end(),
                         [&](const CardApplication &other) { return other.id == place.id; }))
            return place;
    Fail(SAR_NO_ROOM);
}

uint8_t RightFor(DWORD account, const ApplicationPlace &place)
{
    return account == SECURE_ANYONE_ACCOUNT ? 0
           : account == SECURE_USER_ACCOUNT ? place.userRight
                                            : place.administratorRight;
}

struct NewApplication
{
    std::string name;
    const char *administratorPin, *userPin;
    DWORD administratorTries, userTries;
    DWORD createRights;
};

// Whoever may create files has to log in for the record file.
void MakeRecordFile(const Token &token, const ApplicationPlace &place,
                    const NewApplication &application, uint8_t createRight)
{
    unsigned left = 0;
    if (application.createRights > SECURE_ADM_ACCOUNT)
        ZNCryptVerifyEncryptedPin(token, PinType::User, application.userPin, left);
    else
        ZNCryptVerifyEncryptedPin(token, PinType::Administrator, application.administratorPin,
                                  left);
    ZNCryptCreateFile(token, {place.id, CardFileType::Data, RecordFile::kSize, 0, 0, 0});
    SKF_APP_CTX record{};
    record.bNameLen =
        static_cast<uint8_t>(application.name.copy(record.bName, sizeof record.bName));
    record.bAdminPinID = token.AdministratorPin();
    record.bUserPinID = token.UserPin();
    record.ulMaxConNum = RecordFile::kContainers;
    record.bCreateDelRigth = createRight;
    RecordFile::Write(token, record);
}

// The application is there as a whole, or not at all.
SKF_APP_INFO Create(DeviceCall &call, const NewApplication &application)
{
    Token &token = call.token;
    const std::vector<CardApplication> others = ListApplications(token);
    Require(
        std::none_of(others.begin(), others.end(),
                     [&](const CardApplication &other) { return other.name == application.name; }),
        SAR_APPLICATION_EXISTS);
    const ApplicationPlace &place = FreePlace(others);
    const uint8_t createRight = RightFor(application.createRights, place);
    token.SetAppInfo(place.id, place.pins);
    const auto remove = [&] { CardResultOf([&] { ZNCryptDelApp(token, application.name); }); };
    try {
        ZNCryptCreateApp(token, application.name,
                         {application.administratorPin, application.administratorTries,
                          place.administratorRight},
                         {application.userPin, application.userTries, place.userRight},
                         createRight);
    } catch (const CardError &error) {
        // What the card refused to make isn't ours to delete, but maybe only the answer was lost.
        if (!IsRefusal(error.code))
            remove();
        throw;
    }
    const uint32_t result =
        CardResultOf([&] { MakeRecordFile(token, place, application, createRight); });
    CardResultOf([&] { ZNCryptLogout(token); });
    if (result != kCardDone) {
        remove();
        Fail(result == kCardMissingSecret ? SAR_NOTSUPPORTYETERR : SAR_FAIL);
    }
    return {call.handle, application.name, place.id, place.pins, createRight};
}

void RequireNewPin(const char *pin)
{
    const size_t length = strnlen(pin, kLongestPin + 1);
    Require(length >= g_librarySet.shortestPin && length <= kLongestPin, SAR_PIN_LEN_RANGE);
}

} // namespace

ULONG SKF_CreateApplication(DEVHANDLE hDev, const char *szAppName, const char *szAdminPin,
                            DWORD dwAdminPinRetryCount, const char *szUserPin,
                            DWORD dwUserPinRetryCount, DWORD dwCreateFileRights,
                            HAPPLICATION *phApplication)
{
    return Export(__func__, {{"hDev", hDev}, Traced::Name("szAppName", szAppName)}, [&] {
        const auto isTries = [](DWORD tries) { return tries >= 1 && tries <= kMostTries; };
        Require(isTries(dwAdminPinRetryCount) && isTries(dwUserPinRetryCount));
        Require(hDev && szAppName && szAdminPin && szUserPin && phApplication);
        const std::string name =
            TakeText(szAppName, 1, kLongestApplicationName, SAR_APPLICATION_NAME_INVALID);
        RequireNewPin(szAdminPin);
        RequireNewPin(szUserPin);
        Require(dwCreateFileRights == 0 || dwCreateFileRights == SECURE_ADM_ACCOUNT ||
                dwCreateFileRights == SECURE_USER_ACCOUNT ||
                dwCreateFileRights == SECURE_ANYONE_ACCOUNT);
        DeviceCall call(hDev);
        *phApplication = Applications().Add(std::make_shared<SKF_APP_INFO>(
            Create(call, {name, szAdminPin, szUserPin, dwAdminPinRetryCount, dwUserPinRetryCount,
                          dwCreateFileRights})));
    });
}

ULONG SKF_EnumApplication(DEVHANDLE hDev, LPSTR szAppName, ULONG *pulSize)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        Require(pulSize != nullptr);
        const DeviceCall call(hDev);
        std::vector<std::string> names;
        for (const CardApplication &application : ListApplications(call.token))
            names.push_back(application.name);
        GiveNames(names, szAppName, pulSize);
    });
}

ULONG SKF_OpenApplication(DEVHANDLE hDev, const char *szAppName, HAPPLICATION *phApplication)
{
    return Export(__func__, {{"hDev", hDev}, Traced::Name("szAppName", szAppName)}, [&] {
        Require(hDev && phApplication);
        const std::string name = TakeText(szAppName, 1, kLongestApplicationName);
        const DeviceCall call(hDev);
        for (const CardApplication &application : ListApplications(call.token)) {
            if (application.name != name)
                continue;
            const ApplicationPlace &place = IN_GetPinIDAndRight(application.id);
            call.token.SetAppInfo(place.id, place.pins);
            const uint8_t createRight = RecordFile(call.token).Application().bCreateDelRigth;
            *phApplication = Applications().Add(std::make_shared<SKF_APP_INFO>(
                SKF_APP_INFO{hDev, name, place.id, place.pins, createRight}));
            return;
        }
        Fail(SAR_APPLICATION_NOT_EXISTS);
    });
}

ULONG SKF_CloseApplication(HAPPLICATION hApplication)
{
    return Export(__func__, {{"hApplication", hApplication}},
                  [&] { Require(Applications().Remove(hApplication) != nullptr); });
}

ULONG SKF_DeleteApplication(DEVHANDLE hDev, const char *szAppName)
{
    return Export(__func__, {{"hDev", hDev}, Traced::Name("szAppName", szAppName)}, [&] {
        const std::string name = TakeText(szAppName, 1, kLongestApplicationName);
        const DeviceCall call(hDev);
        const auto remove = [&] { return CardResultOf([&] { ZNCryptDelApp(call.token, name); }); };
        uint32_t result = remove();
        Require(result != kCardNoFile, SAR_APPLICATION_NOT_EXISTS);
        if (result != kCardDone)
            result = remove(); // maybe only the answer was lost
        Require(result == kCardDone || result == kCardNoFile, IN_ConvertErrCode(result));
        App_DelAppInfoByName(call.device.szDevName, name);
    });
}

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/pin_commands.h"
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <cstring>

namespace
{

PinType TypeOf(ULONG type)
{
    Require(type == ADMIN_TYPE || type == USER_TYPE);
    return type == ADMIN_TYPE ? PinType::Administrator : PinType::User;
}

// One that is too long is told by the card functions, with a code of its own.
void RequirePin(const char *pin)
{
    Require(pin && strlen(pin) >= g_librarySet.shortestPin);
}

// The tries are told in any case.
void IN_VerifyPIN(const Token &token, PinType type, const char *pin, ULONG *triesLeft)
{
    unsigned left = *triesLeft;
    try {
        ZNCryptVerifyEncryptedPin(token, type, pin, left);
    } catch (const CardError &) {
        *triesLeft = left;
        throw;
    }
    CardResultOf([&] { left = ZNCryptGetPinTrialsEx(token, type).left; });
    *triesLeft = left;
}

} // namespace

ULONG SKF_GetPINInfo(HAPPLICATION hApplication, ULONG ulPINType, ULONG *pulMaxRetryCount,
                     ULONG *pulRemainRetryCount, BOOL *pbDefaultPin)
{
    return Export(__func__, {{"hApplication", hApplication}, {"ulPINType", ulPINType}}, [&] {
        Require(hApplication && pulMaxRetryCount && pulRemainRetryCount && pbDefaultPin);
        const ApplicationCall call(hApplication);
        const PinTries tries = ZNCryptGetPinTrialsEx(
            call.token, ulPINType == ADMIN_TYPE ? PinType::Administrator : PinType::User);
        *pulMaxRetryCount = tries.most;
        *pulRemainRetryCount = tries.left;
        *pbDefaultPin = tries.isDefault;
    });
}

ULONG SKF_VerifyPIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szPIN,
                    ULONG *pulRetryCount)
{
    return Export(__func__, {{"hApplication", hApplication}, {"ulPINType", ulPINType}}, [&] {
        Require(hApplication && pulRetryCount);
        RequirePin(szPIN);
        const PinType type = TypeOf(ulPINType);
        const ApplicationCall call(hApplication);
        IN_VerifyPIN(call.token, type, szPIN, pulRetryCount);
    });
}

ULONG SKF_ChangePIN(HAPPLICATION hApplication, ULONG ulPINType, const char *szOldPin,
                    const char *szNewPin, ULONG *pulRetryCount)
{
    return Export(__func__, {{"hApplication", hApplication}, {"ulPINType", ulPINType}}, [&] {
        Require(hApplication && pulRetryCount);
        RequirePin(szOldPin);
        const PinType type = TypeOf(ulPINType);
        const ApplicationCall call(hApplication);
        IN_VerifyPIN(call.token, type, szOldPin, pulRetryCount);
        RequirePin(szNewPin);
        unsigned left = *pulRetryCount;
        const uint32_t result = CardResultOf(
            [&] { ZNCryptChangeEncryptedPin(call.token, type, szOldPin, szNewPin, left); });
        *pulRetryCount = left;
        Require(result == kCardDone, IN_ConvertErrCode(result));
    });
}

ULONG SKF_UnblockPIN(HAPPLICATION hApplication, const char *szAdminPIN, const char *szNewUserPIN,
                     ULONG *pulRetryCount)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        Require(hApplication && pulRetryCount);
        RequirePin(szAdminPIN);
        RequirePin(szNewUserPIN);
        Require(strlen(szNewUserPIN) <= kLongestPin, SAR_PIN_LEN_RANGE);
        const ApplicationCall call(hApplication);
        IN_VerifyPIN(call.token, PinType::Administrator, szAdminPIN, pulRetryCount);
        *pulRetryCount = 0;
        const unsigned most = ZNCryptGetPinTrialsEx(call.token, PinType::User).most;
        ZNCryptWritePinEx(call.token, call.Place().userRight, most, szNewUserPIN);
        *pulRetryCount = most;
    });
}

ULONG SKF_ClearSecureState(HAPPLICATION hApplication)
{
    return Export(__func__, {{"hApplication", hApplication}}, [&] {
        const ApplicationCall call(hApplication);
        ZNCryptLogout(call.token);
    });
}

ULONG SKF_LoginSA(HAPPLICATION hApplication, ULONG ulLoginMode, const char *pszPIN,
                  ULONG *pulRetryCount, BOOL)
{
    return Export(__func__, {{"hApplication", hApplication}, {"ulLoginMode", ulLoginMode}}, [&] {
        const ApplicationCall call(hApplication);
        Require(IN_GetPartitionSize(call.token).secureArea > 0, SAR_NOTSUPPORTYETERR);
        Require(ulLoginMode <= 1);
        if (ulLoginMode == 0) {
            Require(call.token.Transmit(Apdu(0x80E20E00).Wanting(0)).status == 0x9000, SAR_FAIL);
            return;
        }
        Require(pszPIN && pulRetryCount);
        unsigned left = *pulRetryCount;
        const uint32_t result = CardResultOf([&] { IN_LoginSAByPIN(call.token, pszPIN, left); });
        *pulRetryCount = left;
        Require(result == kCardDone, IN_ConvertErrCode(result));
    });
}

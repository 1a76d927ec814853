#include "didu/transport/command_needs.h"

#include "didu/shared/hafs_commands.h"
#include "didu/shared/skf_commands.h"

#include <algorithm>
#include <iterator>

namespace
{

struct Row
{
    uint16_t first, last;
    CommandNeeds needs;
};

// In the order of the codes. The first row that a code falls into counts.
constexpr Row kRows[] = {
    {skf_commands::kConnect, skf_commands::kDeviceInfo, CommandNeeds::Nothing},
    {skf_commands::kAuthenticate, skf_commands::kRandom, CommandNeeds::Nothing},
    {skf_commands::kCreateApplication, skf_commands::kOpenApplication, CommandNeeds::Nothing},
    {skf_commands::kCloseApplication, skf_commands::kCloseApplication, CommandNeeds::Application},
    {skf_commands::kCreateContainer, skf_commands::kOpenContainer, CommandNeeds::Login},
    {skf_commands::kCloseContainer, skf_commands::kExportPublicKey, CommandNeeds::Container},
    {skf_commands::kVerifyPin, skf_commands::kLogOut, CommandNeeds::Application},
    {skf_commands::kGenerateKeyPair, skf_commands::kSign, CommandNeeds::Container},
    {skf_commands::kVerify, skf_commands::kVerify, CommandNeeds::Nothing},
    {skf_commands::kExportSessionKey, skf_commands::kExportSessionKey, CommandNeeds::Container},
    {skf_commands::kEncrypt, skf_commands::kSignWithKey, CommandNeeds::Nothing},
    {skf_commands::kImportSessionKey, skf_commands::kImportSessionKey, CommandNeeds::Container},
    {skf_commands::kCloseHandle, skf_commands::kCloseHandle, CommandNeeds::Nothing},
    {skf_commands::kCreateFile, skf_commands::kWriteFile, CommandNeeds::Login},
    {hafs_commands::kVerifyPin, hafs_commands::kLogOut, CommandNeeds::Nothing},
    {hafs_commands::kFormat, hafs_commands::kFindClose, CommandNeeds::HiddenArea},
    {hafs_commands::kFirmwareVersion, hafs_commands::kSerialNumber, CommandNeeds::Nothing},
};

} // namespace

CommandNeeds NeedsOf(uint16_t code)
{
    const auto row = std::find_if(std::begin(kRows), std::end(kRows), [code](const Row &candidate) {
        return candidate.first <= code && code <= candidate.last;
    });
    return row == std::end(kRows) ? CommandNeeds::Everything : row->needs;
}

#include "didu/hafs/command_channel.h"
#include "didu/hafs/connections.h"
#include "didu/hafs/hafs.h"
#include "didu/shared/secret_memory.h"
#include "didu/shared/skf_commands.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t kTimeMs = 5000;

// Sent once, whatever happens: nobody here knows what the command does.
unsigned long Exchange(msc_handle *transport, const unsigned char *command, size_t commandLength,
                       uint8_t *answer, size_t *answerLength)
{
    const uint32_t refusal =
        arb_enter(transport, skf_commands::kTransmit, command, commandLength, kTimeMs);
    if (refusal != 0)
        return arb_to_hafs_err(refusal);
    const int sent =
        msc_transact_apdu(transport, command, commandLength, answer, answerLength, kTimeMs);
    const unsigned long result =
        sent == MSC_OK && *answerLength >= 2 ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
    arb_exit(transport, skf_commands::kTransmit, command, commandLength,
             static_cast<uint32_t>(result));
    return result;
}

unsigned long Transmit(int number, const unsigned char *command, unsigned long commandLength,
                       unsigned char *output, unsigned long *outputLength,
                       unsigned long *statusWord)
{
    const DevicePointer device = get_device(number);
    if (!device || !command || !outputLength || !statusWord)
        return HAFS_INVALID_PARAMETER;
    SecretBuffer answer;
    if (!answer.Ensure(kLongestAnswer))
        return HAFS_OUT_OF_MEMORY;
    size_t answerLength = kLongestAnswer;
    const unsigned long result =
        Exchange(device->transport, command, commandLength, answer.Data(), &answerLength);
    if (result != HAFS_SUCCESS)
        return result;

    const uint8_t *end = answer.Data() + answerLength;
    *statusWord = static_cast<unsigned long>(end[-2]) << 8 | end[-1];
    const unsigned long capacity = *outputLength;
    *outputLength = static_cast<unsigned long>(answerLength - 2);
    if (!output)
        return HAFS_SUCCESS;
    // The command can't be sent again for the rest, so what fits is delivered in any case.
    memcpy(output, answer.Data(), std::min(capacity, *outputLength));
    return capacity < *outputLength ? HAFS_BUFFER_TOO_SMALL : HAFS_SUCCESS;
}

} // namespace

unsigned long HAFS_Transmit(int device, const unsigned char *command, unsigned long commandLength,
                            unsigned char *answer, unsigned long *answerLength,
                            unsigned long *statusWord)
{
    hafs_flow_enter("Transmit", device);
    const unsigned long result =
        Transmit(device, command, commandLength, answer, answerLength, statusWord);
    if (result == HAFS_SUCCESS)
        debug_log_msg("HAFS", "Transmit: rv=0x%08lX sw=0x%04lX outLen=%lu", result, *statusWord,
                      *answerLength);
    return result == HAFS_SUCCESS ? result : hafs_flow_ret("Transmit", result);
}

unsigned long HAFS_TransmitEx(int device, const unsigned char *command, unsigned long commandLength,
                              unsigned char *answer, unsigned long *answerLength)
{
    unsigned long statusWord = 0;
    return HAFS_Transmit(device, command, commandLength, answer, answerLength, &statusWord);
}

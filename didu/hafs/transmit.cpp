#include "didu/hafs/connections.h"
#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/shared/secret_memory.h"
#include "didu/shared/skf_commands.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t kTimeMs = 5000;

// Sent once, whatever happens: nobody here knows what the command does.
void Exchange(msc_handle *transport, const unsigned char *command, size_t commandLength,
              uint8_t *answer, size_t *answerLength)
{
    const uint32_t refusal =
        arb_enter(transport, skf_commands::kTransmit, command, commandLength, kTimeMs);
    if (refusal != 0)
        Fail(arb_to_hafs_err(refusal));
    const int sent =
        msc_transact_apdu(transport, command, commandLength, answer, answerLength, kTimeMs);
    const uint32_t result = sent == MSC_OK && *answerLength >= 2 ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
    arb_exit(transport, skf_commands::kTransmit, command, commandLength, result);
    Check(result);
}

} // namespace

unsigned long HAFS_Transmit(int number, const unsigned char *command, unsigned long commandLength,
                            unsigned char *output, unsigned long *outputLength,
                            unsigned long *statusWord)
{
    return Export("Transmit", number, [&] {
        const DevicePointer device = get_device(number);
        Require(command && outputLength && statusWord, HAFS_INVALID_PARAMETER);
        SecretBuffer answer;
        Require(answer.Ensure(kLongestAnswer), HAFS_OUT_OF_MEMORY);
        size_t answerLength = kLongestAnswer;
        Exchange(device->transport, command, commandLength, answer.Data(), &answerLength);

        const uint8_t *end = answer.Data() + answerLength;
        *statusWord = static_cast<unsigned long>(end[-2]) << 8 | end[-1];
        const unsigned long capacity = *outputLength;
        *outputLength = static_cast<unsigned long>(answerLength - 2);
        debug_log_msg("HAFS", "Transmit: rv=0x%08lX sw=0x%04lX outLen=%lu", 0ul, *statusWord,
                      *outputLength);
        if (!output)
            return;
        // The command can't be sent again for the rest, so what fits is delivered in any case.
        memcpy(output, answer.Data(), std::min(capacity, *outputLength));
        Require(capacity >= *outputLength, HAFS_BUFFER_TOO_SMALL);
    });
}

unsigned long HAFS_TransmitEx(int device, const unsigned char *command, unsigned long commandLength,
                              unsigned char *answer, unsigned long *answerLength)
{
    unsigned long statusWord = 0;
    return HAFS_Transmit(device, command, commandLength, answer, answerLength, &statusWord);
}

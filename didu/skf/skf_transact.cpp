#include "didu/skf/skf_transact.h"

#include "didu/shared/sar_codes.h"
#include "didu/shared/secret_memory.h"
#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"

#include <algorithm>
#include <iterator>

namespace
{

constexpr size_t kCommandCapacity = 65545;
constexpr size_t kResponseCapacity = 65537;
constexpr size_t kLeastExpected = 64;
constexpr int kAttempts = 2;
constexpr uint32_t kBetweenAttemptsMs = 100;

thread_local SecretBuffer t_skf_apdu_cmd;
thread_local SecretBuffer t_skf_apdu_rsp;

int skf_ensure_buffers()
{
    return t_skf_apdu_cmd.Ensure(kCommandCapacity) && t_skf_apdu_rsp.Ensure(kResponseCapacity) ? 0
                                                                                               : -1;
}

// Whether the command may run twice when nobody knows if it ran: a wrong PIN costs one try each
// time, a second creation fails, and a challenge can be answered once.
bool MayRepeat(uint16_t code)
{
    using namespace skf_commands;
    constexpr uint16_t kOnce[] = {kTransmit,   kAuthenticate, kCreateApplication, kCreateContainer,
                                  kCreateFile, kVerifyPin,    kChangePin,         kUnblockPin};
    return std::find(std::begin(kOnce), std::end(kOnce), code) == std::end(kOnce);
}

uint32_t Report(uint16_t code, uint32_t result, const char *why)
{
    if (debug_log_level() > 0)
        debug_log_msg("SKF", "transact cmd=0x%04X rv=0x%08lX (%s)", code,
                      static_cast<unsigned long>(result), why);
    return result;
}

// What goes over the wire for one command, in this thread's buffers.
struct Exchange
{
    msc_handle *transport;
    uint16_t code;
    size_t commandLength;
    size_t expected; // data
    size_t received; // with the status word
    uint32_t timeoutMs;

    int Run()
    {
        int result = MSC_FAILED;
        for (int attempt = 1; attempt <= kAttempts; ++attempt) {
            received = std::max(expected + 2, kLeastExpected);
            result = msc_transact_apdu(transport, t_skf_apdu_cmd.Data(), commandLength,
                                       t_skf_apdu_rsp.Data(), &received, timeoutMs);
            if (result == MSC_OK || result == MSC_GONE)
                return result;
            if (result == MSC_NO_ANSWER && !MayRepeat(code))
                return result;
            if (debug_log_level() > 1)
                debug_log_msg("SKF", "skf_transact: cmd=0x%04X attempt %d/%d failed, retrying...",
                              code, attempt, kAttempts);
            pal_sleep_ms(kBetweenAttemptsMs * attempt);
        }
        return result;
    }
};

// The answers' fate once the key has been entered. `why` is left null when the key answered.
uint32_t RunEntered(Exchange &exchange, uint8_t *response, size_t &length, const char *&why)
{
    const int result = exchange.Run();
    if (result == MSC_GONE) {
        if (debug_log_level() > 1)
            debug_log_msg("SKF", "skf_transact: cmd=0x%04X device gone, cascade-destroy",
                          exchange.code);
        why = "device gone";
        return SAR_DEVICE_REMOVED;
    }
    why = "transport failed";
    if (result != MSC_OK)
        return SAR_FAIL;
    why = "bad response";
    uint32_t code = SAR_FAIL;
    length = exchange.expected;
    if (apdu_parse_response(t_skf_apdu_rsp.Data(), exchange.received, response, &length, &code) !=
        0)
        return SAR_FAIL;
    why = nullptr;
    return code;
}

} // namespace

uint32_t skf_transact(msc_handle *transport, uint16_t code, const uint8_t *payload,
                      size_t payloadLength, uint8_t *response, size_t *responseLength,
                      uint32_t timeoutMs)
{
    if (debug_log_level() > 0)
        debug_log_msg("SKF", "transact cmd=0x%04X req_len=%zu", code, payloadLength);
    if (skf_ensure_buffers() != 0)
        return Report(code, SAR_FAIL, "no memory");

    const size_t expected = responseLength ? *responseLength : 0;
    if (responseLength)
        *responseLength = 0; // until the key has answered
    for (const bool isLastPass : {false, true}) {
        Exchange exchange{transport, code, kCommandCapacity, expected, 0, timeoutMs};
        if (apdu_build_command(code, payload, payloadLength, expected, t_skf_apdu_cmd.Data(),
                               &exchange.commandLength) != 0)
            return Report(code, SAR_INVALIDPARAMERR, "build failed");
        const WipeAtEnd wipeCommand(t_skf_apdu_cmd.Data(), exchange.commandLength);
        if (const uint32_t refused = arb_enter(transport, code, payload, payloadLength,
                                               static_cast<int32_t>(timeoutMs))) {
            if (refused == SAR_DEVICE_REMOVED)
                DropConnection(transport);
            return Report(code, refused, "arbiter");
        }

        const char *why = nullptr;
        size_t length = 0;
        const uint32_t result = RunEntered(exchange, response, length, why);
        WipeMemory(t_skf_apdu_rsp.Data(), std::min(exchange.received, kResponseCapacity));
        arb_exit(transport, code, payload, payloadLength, result);
        if (result == SAR_DEVICE_REMOVED && why)
            DropConnection(transport);
        if (why)
            return Report(code, result, why);

        if (!isLastPass && arb_note_wiped_result(transport, code, result))
            continue; // the next arb_enter sets up again what the key has lost
        if (responseLength)
            *responseLength = length;
        if (debug_log_level() > 0)
            debug_log_msg("SKF", "transact cmd=0x%04X rv=0x%08lX data_len=%zu", code,
                          static_cast<unsigned long>(result), length);
        return result;
    }
    return SAR_FAIL; // not reached: the last pass returns
}

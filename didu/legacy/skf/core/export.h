#pragma once

#include "didu/legacy/skf/card/card_codes.h"
#include "didu/legacy/skf/core/result_codes.h"
#include "didu/legacy/skf/skf.h"
#include "didu/legacy/skf/trace/trace.h"
#include "didu/shared/give_bytes.h"

#include <string>
#include <type_traits>

// A number or a name for the trace. Texts have to be called names here, so that no PIN gets there
// by habit; of data only the length is told.
struct Traced
{
    Traced(const char *what, const void *handle)
        : name(what), number(reinterpret_cast<uintptr_t>(handle))
    {
    }
    template <typename Number, typename = std::enable_if_t<std::is_integral_v<Number>>>
    Traced(const char *what, Number value) : name(what), number(static_cast<unsigned long>(value))
    {
    }
    Traced(const char *what, const char *text) = delete;
    static Traced Name(const char *what, const char *text)
    {
        Traced traced(what, 0);
        traced.text = text ? text : "";
        return traced;
    }

    const char *name;
    unsigned long number;
    const char *text = nullptr;
};

void TraceStart(const char *function, std::initializer_list<Traced> arguments);
void TraceFailure(const Failure &failure);

// Runs what an exported function does: that ends by itself, or throws a Failure or a CardError.
template <typename Work>
ULONG Export(const char *function, std::initializer_list<Traced> arguments, Work work)
{
    TraceStart(function, arguments);
    const ULONG result = SkfResultOf([&] {
        try {
            work();
        } catch (const Failure &failure) {
            TraceFailure(failure);
            throw;
        } catch (const CardError &error) {
            Fail(IN_ConvertErrCode(error.code));
        }
    });
    SKF_Log_End(function, result);
    return result;
}

// Names, with a zero after each and one more at the end.
void GiveNames(const std::vector<std::string> &names, LPSTR buffer, ULONG *length);

// The text when it has that many characters, else the end with that code.
std::string TakeText(const char *text, size_t shortest, size_t longest,
                     ULONG code = SAR_INVALIDPARAMERR);

#pragma once

#include "capture/base/log.h"

#include <exception>
#include <type_traits>

// Runs a step on a worker's thread, where an exception would end the program with all captures that
// still wait. False when the step threw or gave false.
template <class Step>
bool Guarded(const char *name, Step step, int line = __builtin_LINE())
{
    try {
        if constexpr (std::is_void_v<decltype(step())>) {
            step();
            return true;
        } else {
            return step();
        }
    } catch (const std::exception &error) {
        LogError(error.what(), name, line);
    } catch (...) {
        LogError("unknown exception", name, line);
    }
    return false;
}

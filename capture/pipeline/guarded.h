#pragma once

#include "capture/base/app_log.h"

#include <exception>
#include <type_traits>

// Runs a step on a worker's thread, where an exception would end the program with all captures that
// still wait. False when the step threw or gave false.
template <class Step>
bool Guarded(const char *name, Step step)
{
    try {
        if constexpr (std::is_void_v<decltype(step())>) {
            step();
            return true;
        } else {
            return step();
        }
    } catch (const std::exception &error) {
        v4Log(QString("Error: %1").arg(error.what()), name, 0);
    } catch (...) {
        v4Log("Error: unknown exception", name, 0);
    }
    return false;
}

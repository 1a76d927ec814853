#pragma once

#include "didu/shared/hafs_codes.h"

#include <exception>
#include <new>

// What ends a function of the library from within, with its result code.
struct Failure
{
    uint32_t code;
};

inline void Check(uint32_t code)
{
    if (code != HAFS_SUCCESS)
        throw Failure{code};
}

inline void Require(bool condition, uint32_t code)
{
    if (!condition)
        throw Failure{code};
}

void LogResult(const char *function, uint32_t code);

// Runs what an exported function does, and gives its result to the caller and the log.
template <typename Work>
uint32_t Export(const char *function, Work work)
{
    uint32_t code = HAFS_SUCCESS;
    try {
        work();
    } catch (const Failure &failure) {
        code = failure.code;
    } catch (const std::bad_alloc &) {
        code = HAFS_OUT_OF_MEMORY;
    } catch (const std::exception &) { // names that the host's file system can't take
        code = HAFS_UNKNOWN_ERROR;
    }
    LogResult(function, code);
    return code;
}

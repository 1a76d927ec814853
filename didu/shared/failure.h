#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <type_traits>

// How the exported functions of all libraries end early: whatever they call throws a Failure with
// their result code, and ResultOf hands it to the caller.

struct Failure
{
    uint32_t code;
    const char *source; // where it was thrown, for traces
    int line;
};

[[noreturn]] inline void Fail(uint32_t code, const char *source = __builtin_FILE(),
                              int line = __builtin_LINE())
{
    throw Failure{code, source, line};
}

inline void Require(bool condition, uint32_t code, const char *source = __builtin_FILE(),
                    int line = __builtin_LINE())
{
    if (!condition)
        Fail(code, source, line);
}

// Hands on what a function with a result code of its own has said.
inline void Check(uint32_t result, const char *source = __builtin_FILE(),
                  int line = __builtin_LINE())
{
    Require(result == 0, result, source, line);
}

// 0, or why the work ended early. The other codes are those for too little memory and for
// exceptions of the standard library, such as names that the host's file system can't take.
template <typename Work>
uint32_t ResultOf(uint32_t outOfMemory, uint32_t unknown, Work work)
{
    static_assert(std::is_void_v<decltype(work())>, "nobody looks at what it returns");
    try {
        work();
        return 0;
    } catch (const Failure &failure) {
        return failure.code;
    } catch (const std::bad_alloc &) {
        return outOfMemory;
    } catch (const std::exception &) {
        return unknown;
    }
}

#pragma once

#include "didu/shared/secret_memory.h"
#include "didu/shared/thread_object.h"

// Memory of each thread for one purpose, a type that is named for it: the same at each call, and
// wiped when the thread ends. Null when there is none left.
template <typename Purpose>
uint8_t *BufferOfThisThread(size_t size)
{
    struct Buffer : SecretBuffer
    {
    };
    auto &buffer = OfThisThread<Buffer>();
    return buffer.Ensure(size) ? buffer.Data() : nullptr;
}

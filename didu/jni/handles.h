#pragma once

#include <cstdint>
#include <jni.h>

// The libraries' handles travel through Java as numbers; 0 is none.

inline void *Handle(jlong number)
{
    return reinterpret_cast<void *>(static_cast<uintptr_t>(number));
}

inline jlong Number(void *handle)
{
    return static_cast<jlong>(reinterpret_cast<uintptr_t>(handle));
}

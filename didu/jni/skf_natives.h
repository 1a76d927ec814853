#pragma once

#include "com_didu_NativeSkf.h"

#include "didu/jni/handles.h"
#include "didu/jni/java_values.h"
#include "didu/skf/skf.h"

// What the natives of NativeSkf have in common.

#define NATIVE(type, name) JNIEXPORT type JNICALL Java_com_didu_NativeSkf_##name

constexpr auto kNoRoom = static_cast<jint>(SAR_INVALIDPARAMERR);

inline jint Result(ULONG code)
{
    return static_cast<jint>(code);
}

// The handle that a call makes, or 0.
template <typename Call>
jlong MakeHandle(Call call)
{
    HANDLE handle = nullptr;
    return call(&handle) == SAR_OK ? Number(handle) : 0;
}

template <typename Call>
jbyteArray Collect(JNIEnv *env, size_t capacity, Call call)
{
    return Collect<ULONG>(env, capacity, call);
}

// A record of fixed size that a call fills; `toJava` may turn its numbers round.
template <typename Record, typename Call>
jbyteArray GetRecord(JNIEnv *env, Call call, void (*toJava)(Record &) = nullptr)
{
    Record record = {};
    if (call(&record) != SAR_OK)
        return nullptr;
    if (toJava)
        toJava(record);
    return NewBytes(env, &record, sizeof record);
}

#pragma once

#include <jni.h>

// Objects of the classes that the natives share with Java programs.

// Null when the class or its constructor is missing, or memory; the exception stays for the caller.
template <typename... Values>
jobject NewRecord(JNIEnv *env, const char *name, const char *constructor, Values... values)
{
    const jclass type = env->FindClass(name);
    const jmethodID method = type ? env->GetMethodID(type, "<init>", constructor) : nullptr;
    const jobject record = method ? env->NewObject(type, method, values...) : nullptr;
    return env->ExceptionCheck() ? nullptr : record;
}

// What a record's method answers; 0 without a record, which no handle is.
inline jlong NumberFrom(JNIEnv *env, jobject record, const char *name)
{
    const jmethodID method =
        record ? env->GetMethodID(env->GetObjectClass(record), name, "()J") : nullptr;
    const jlong number = method ? env->CallLongMethod(record, method) : 0;
    return env->ExceptionCheck() ? 0 : number;
}

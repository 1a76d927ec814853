#pragma once

#include "didu/jni/handles.h"
#include "didu/jni/java_values.h"
#include "didu/legacy/jni/skf/provider.h"
#include "didu/shared/secret_bytes.h"

#include <com_middleware_skf_NativeAPI.h> // declares the natives
#include <com_middleware_skf_helper_Device.h>
#include <com_middleware_skf_helper_DeviceApp.h>
#include <com_middleware_skf_helper_DeviceCon.h>
#include <type_traits>

// What ends a native from within: a code that Java gets as an SKFException, or an exception of Java
// itself that is on its way already.
struct SkfError
{
    ULONG code;
    int line;
    ULONG tries; // left for a PIN
};
struct JavaExceptionPending
{
};

void throwSKFException(JNIEnv *env, ULONG code, const char *native, int line, ULONG tries);

// One call from Java, with its arguments and results.
class JavaCall
{
public:
    explicit JavaCall(JNIEnv *javaEnv) : env(javaEnv) {}

    const SkfProvider &Skf(int line = __builtin_LINE()) const;

    static void Check(ULONG result, int line = __builtin_LINE())
    {
        if (result != SAR_OK)
            throw SkfError{result, line, 0};
    }
    static void CheckPin(ULONG result, ULONG tries, int line = __builtin_LINE())
    {
        if (result != SAR_OK)
            throw SkfError{result, line, tries};
    }
    static void Require(bool condition, ULONG code = SAR_INVALIDPARAMERR,
                        int line = __builtin_LINE())
    {
        if (!condition)
            throw SkfError{code, line, 0};
    }

    // Arguments that have to be there
    struct RequiredText : JavaUtf8
    {
        RequiredText(JNIEnv *env, jstring text, int line) : JavaUtf8(env, text)
        {
            Require(*this, SAR_INVALIDPARAMERR, line);
        }
    };
    RequiredText Text(jstring text, int line = __builtin_LINE()) const { return {env, text, line}; }
    SecretBytes Bytes(jbyteArray array, int line = __builtin_LINE()) const;

    // Results; a missing class or memory ends the native with Java's exception.
    jbyteArray Array(const ByteView &bytes) const;
    jbyteArray ArrayOrNull(const ByteView &bytes) const // null when there is nothing
    {
        return bytes.size > 0 ? Array(bytes) : nullptr;
    }

    // What a function of the library writes, for which there is that much room. Some are asked
    // again when that is too little.
    template <typename Function>
    static SecretBytes Fetch(size_t room, Function function, int line = __builtin_LINE())
    {
        SecretBytes bytes(room);
        auto length = static_cast<ULONG>(room);
        Check(function(bytes.data(), &length), line);
        bytes.resize(length < room ? length : room);
        return bytes;
    }
    template <typename Function>
    static SecretBytes FetchTwice(size_t room, Function function, int line = __builtin_LINE())
    {
        SecretBytes bytes(room);
        auto length = static_cast<ULONG>(room);
        ULONG result = function(bytes.data(), &length);
        if (result == SAR_BUFFER_TOO_SMALL && length > 0) {
            bytes.assign(length, 0);
            result = function(bytes.data(), &length);
        }
        Check(result, line);
        bytes.resize(length < bytes.size() ? length : bytes.size());
        return bytes;
    }
    // A handle that a function makes
    template <typename Function>
    static jlong Make(Function function, int line = __builtin_LINE())
    {
        HANDLE made = nullptr;
        Check(function(&made), line);
        return Number(made);
    }

    void StopAtException() const
    {
        if (env->ExceptionCheck())
            throw JavaExceptionPending();
    }

    JNIEnv *const env;
};

// Runs a native. Without a result, Java has an exception.
template <typename Work>
auto Native(JNIEnv *env, const char *name, Work work) -> decltype(work(JavaCall(env)))
{
    try {
        return work(JavaCall(env));
    } catch (const SkfError &error) {
        throwSKFException(env, error.code, name, error.line, error.tries);
    } catch (const std::bad_alloc &) {
        throwSKFException(env, SAR_MEMORYERR, name, __LINE__, 0);
    } catch (const JavaExceptionPending &) {
    }
    if constexpr (!std::is_void_v<decltype(work(JavaCall(env)))>)
        return {};
}

#define SKF_NATIVE(result, name)                                                                   \
    extern "C" JNIEXPORT result JNICALL Java_com_middleware_skf_NativeAPI_SKF_1##name

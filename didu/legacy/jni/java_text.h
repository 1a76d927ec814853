#pragma once

#include "didu/jni/java_values.h"
#include "didu/legacy/hafs/unit_strings.h"

// Java's strings as the library for older keys wants them: names and PINs in UTF-16, host paths in
// UTF-8. On Windows both are texts in the system's code page.

#ifdef _WIN32

// Null when Java gave none, and for characters that the code page hasn't got.
class JavaText
{
public:
    JavaText(JNIEnv *env, jstring text);
    operator const char *() const
    {
        return m_isValid ? reinterpret_cast<const char *>(m_buffer.Data()) : nullptr;
    }

private:
    SecretBuffer m_buffer;
    bool m_isValid = false;
};
using JavaPath = JavaText;

jstring NewText(JNIEnv *env, const char *text);

#else

using JavaText = JavaUtf16;
using JavaPath = JavaUtf8;

inline jstring NewText(JNIEnv *env, const char16_t *text)
{
    return env->NewString(reinterpret_cast<const jchar *>(text),
                          static_cast<jsize>(VELKStrLen(text)));
}

#endif

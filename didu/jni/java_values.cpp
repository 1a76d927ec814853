#include "didu/jni/java_values.h"

#include "didu/shared/utf_text.h"

JavaUtf16::JavaUtf16(JNIEnv *env, jstring text)
{
    if (!text)
        return;
    const jsize length = env->GetStringLength(text);
    m_length = static_cast<size_t>(length);
    if (!m_buffer.Ensure((m_length + 1) * sizeof(char16_t)))
        return;
    env->GetStringRegion(text, 0, length, reinterpret_cast<jchar *>(m_buffer.Data()));
    char16_t *end = Units() + m_length;
    *end = 0;
    m_isValid = std::find(Units(), end, u'\0') == end;
}

JavaUtf8::JavaUtf8(JNIEnv *env, jstring text)
{
    const JavaUtf16 utf16(env, text);
    const size_t capacity = 3 * utf16.Length() + 1;
    m_isValid = utf16 && m_buffer.Ensure(capacity) && utf16_to_utf8(utf16, Bytes(), capacity) >= 0;
}

JavaBytes::JavaBytes(JNIEnv *env, jbyteArray array)
{
    if (!array)
        return;
    const jsize length = env->GetArrayLength(array);
    m_length = static_cast<uint32_t>(length);
    if (m_buffer.Ensure(std::max<size_t>(m_length, 1)))
        env->GetByteArrayRegion(array, 0, length, reinterpret_cast<jbyte *>(m_buffer.Data()));
}

void SetFirst(JNIEnv *env, jintArray array, unsigned long value)
{
    const auto element = static_cast<jint>(value);
    if (array)
        env->SetIntArrayRegion(array, 0, 1, &element);
}

void SetFirst(JNIEnv *env, jlongArray array, uint64_t value)
{
    const auto element = static_cast<jlong>(value);
    if (array)
        env->SetLongArrayRegion(array, 0, 1, &element);
}

uint32_t GetFirst(JNIEnv *env, jintArray array)
{
    jint element = 0;
    if (array)
        env->GetIntArrayRegion(array, 0, 1, &element);
    return static_cast<uint32_t>(std::max<jint>(element, 0));
}

void CopyOut(JNIEnv *env, jbyteArray array, const void *data, size_t length)
{
    if (!array)
        return;
    const auto fitting = std::min(static_cast<jsize>(length), env->GetArrayLength(array));
    env->SetByteArrayRegion(array, 0, fitting, static_cast<const jbyte *>(data));
}

jbyteArray NewBytes(JNIEnv *env, const void *data, size_t length)
{
    jbyteArray array = env->NewByteArray(static_cast<jsize>(length));
    if (!array)
        env->ExceptionClear();
    CopyOut(env, array, data, length);
    return array;
}

#include "didu/legacy/jni/java_text.h"

#include <cstring>
#include <windows.h>

JavaText::JavaText(JNIEnv *env, jstring text)
{
    const JavaUtf16 units(env, text);
    if (!units)
        return;
    const auto *wide = reinterpret_cast<const wchar_t *>(static_cast<const char16_t *>(units));
    const int length = WideCharToMultiByte(CP_ACP, 0, wide, -1, nullptr, 0, nullptr, nullptr);
    if (length <= 0 || !m_buffer.Ensure(static_cast<size_t>(length)))
        return;
    // UTF-8 has all characters, and refuses to be asked for missing ones.
    const bool isUtf8 = GetACP() == CP_UTF8;
    BOOL hasStrangeCharacter = FALSE;
    const bool isConverted =
        WideCharToMultiByte(CP_ACP, isUtf8 ? WC_ERR_INVALID_CHARS : WC_NO_BEST_FIT_CHARS, wide, -1,
                            reinterpret_cast<char *>(m_buffer.Data()), length, nullptr,
                            isUtf8 ? nullptr : &hasStrangeCharacter) > 0;
    m_isValid = isConverted && !hasStrangeCharacter;
}

jstring NewText(JNIEnv *env, const char *text)
{
    wchar_t units[256] = L"";
    const int length = MultiByteToWideChar(CP_ACP, 0, text, -1, units, 256);
    return env->NewString(reinterpret_cast<const jchar *>(units), length > 0 ? length - 1 : 0);
}

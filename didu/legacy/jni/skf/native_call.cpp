#include "didu/legacy/jni/skf/native_call.h"

#include "didu/legacy/jni/java_objects.h"

void throwSKFException(JNIEnv *env, ULONG code, const char *native, int line, ULONG tries)
{
    if (env->ExceptionCheck())
        return;
    const jstring name = env->NewStringUTF(native);
    const jobject exception =
        name ? NewRecord(env, "com/middleware/skf/SKFException", "(ILjava/lang/String;II)V",
                         static_cast<jint>(code), name, static_cast<jint>(line),
                         static_cast<jint>(tries))
             : nullptr;
    if (exception)
        env->Throw(static_cast<jthrowable>(exception));
}

const SkfProvider &JavaCall::Skf(int line) const
{
    const SkfProvider *provider = FindProvider();
    Require(provider != nullptr, SAR_NOTINITIALIZEERR, line);
    return *provider;
}

SecretBytes JavaCall::Bytes(jbyteArray array, int line) const
{
    Require(array != nullptr, SAR_INVALIDPARAMERR, line);
    SecretBytes bytes(static_cast<size_t>(env->GetArrayLength(array)));
    env->GetByteArrayRegion(array, 0, static_cast<jsize>(bytes.size()),
                            reinterpret_cast<jbyte *>(bytes.data()));
    return bytes;
}

jbyteArray JavaCall::Array(const ByteView &bytes) const
{
    const jbyteArray array = env->NewByteArray(static_cast<jsize>(bytes.size));
    StopAtException();
    env->SetByteArrayRegion(array, 0, static_cast<jsize>(bytes.size),
                            reinterpret_cast<const jbyte *>(bytes.data));
    return array;
}

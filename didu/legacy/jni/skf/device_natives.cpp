#include "didu/legacy/jni/skf/event_listener.h"
#include "didu/legacy/jni/skf/lists.h"
#include "didu/legacy/jni/skf/records.h"

// Keys as a whole, and events about them.

namespace
{

constexpr size_t kLongestName = 256, kLongestAnswer = 8192;

} // namespace

// Gives the library's code, and never an exception.
SKF_NATIVE(jint, WaitForDevEvent)
(JNIEnv *env, jclass, jbyteArray name, jintArray nameLength, jintArray event)
{
    const SkfProvider *skf = FindProvider();
    if (!skf || !name || !nameLength || !HaveRoom(env, nameLength, event))
        return -1;
    char found[kLongestName] = "";
    ULONG length = sizeof found, happened = 0;
    const ULONG result = skf->SKF_WaitForDevEvent(found, &length, &happened);
    if (result != SAR_OK)
        return static_cast<jint>(result);
    CopyOut(env, name, found, length + 1);
    SetFirst(env, nameLength, length);
    SetFirst(env, event, happened);
    const bool fits = static_cast<ULONG>(env->GetArrayLength(name)) >= length;
    return static_cast<jint>(fits ? SAR_OK : SAR_BUFFER_TOO_SMALL);
}

SKF_NATIVE(void, CancelWaitForDevEvent)(JNIEnv *env, jclass)
{
    Native(env, __func__, [](const JavaCall &java) {
        java.Skf().SKF_CancelWaitForDevEvent();
        CancelListener();
    });
}

SKF_NATIVE(jobjectArray, EnumDev)(JNIEnv *env, jclass)
{
    return Native(env, __func__, ListDevices);
}

SKF_NATIVE(jlong, ConnectDev)(JNIEnv *env, jclass, jstring name)
{
    return Native(env, __func__,
                  [&](const JavaCall &java) { return Connect(java, java.Text(name)); });
}

SKF_NATIVE(void, DisConnectDev)(JNIEnv *env, jclass, jlong hDev)
{
    Native(env, __func__,
           [&](const JavaCall &java) { java.Check(java.Skf().SKF_DisConnectDev(Handle(hDev))); });
}

SKF_NATIVE(jint, GetDevState)(JNIEnv *env, jclass, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        ULONG state = 0;
        java.Check(java.Skf().SKF_GetDevState(java.Text(name), &state));
        return static_cast<jint>(state);
    });
}

SKF_NATIVE(void, SetLabel)(JNIEnv *env, jclass, jlong hDev, jstring label)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_SetLabel(Handle(hDev), java.Text(label)));
    });
}

SKF_NATIVE(void, LockDev)(JNIEnv *env, jclass, jlong hDev, jint timeOut)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_LockDev(Handle(hDev), static_cast<ULONG>(timeOut)));
    });
}

SKF_NATIVE(void, UnlockDev)(JNIEnv *env, jclass, jlong hDev)
{
    Native(env, __func__,
           [&](const JavaCall &java) { java.Check(java.Skf().SKF_UnlockDev(Handle(hDev))); });
}

SKF_NATIVE(jobject, GetDevInfo)(JNIEnv *env, jclass, jlong hDev)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        DEVINFO info{};
        java.Check(java.Skf().SKF_GetDevInfo(Handle(hDev), &info));
        return GetDevInfoObjec(java, info);
    });
}

SKF_NATIVE(jbyteArray, Transmit)(JNIEnv *env, jclass, jlong hDev, jbyteArray command)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes sent = java.Bytes(command);
        return java.Array(java.FetchTwice(kLongestAnswer, [&](BYTE *answer, ULONG *length) {
            return java.Skf().SKF_Transmit(Handle(hDev), sent.data(),
                                           static_cast<ULONG>(sent.size()), answer, length);
        }));
    });
}

SKF_NATIVE(void, ChangeDevAuthKey)(JNIEnv *env, jclass, jlong hDev, jbyteArray key)
{
    Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes bytes = java.Bytes(key);
        java.Check(java.Skf().SKF_ChangeDevAuthKey(Handle(hDev), bytes.data(),
                                                   static_cast<ULONG>(bytes.size())));
    });
}

SKF_NATIVE(void, DevAuth)(JNIEnv *env, jclass, jlong hDev, jbyteArray authData)
{
    Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes bytes = java.Bytes(authData);
        java.Check(
            java.Skf().SKF_DevAuth(Handle(hDev), bytes.data(), static_cast<ULONG>(bytes.size())));
    });
}

SKF_NATIVE(jbyteArray, GenRandom)(JNIEnv *env, jclass, jlong hDev, jint length)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        java.Require(length >= 0);
        SecretBytes random(static_cast<size_t>(length));
        const ULONG result =
            java.Skf().SKF_GenRandom(Handle(hDev), random.data(), static_cast<ULONG>(length));
        WriteBridgeLog("SKF_GenRandom", 0);
        java.Check(result);
        return java.Array(random);
    });
}

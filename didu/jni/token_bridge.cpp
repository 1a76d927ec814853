#include "didu/jni/log_natives.h"
#include "didu/jni/skf_natives.h"

// NativeSkf: keys, applications, containers, certificates and files.

namespace
{

constexpr char kBridge[] = "skf_jni_desktop";
constexpr size_t kLongestAnswer = 4160;
constexpr size_t kLongestCertificate = 4096;

using ListNames = ULONG (*)(HANDLE, LPSTR, ULONG *);

jint List(JNIEnv *env, jlong handle, jbyteArray list, jintArray size, ListNames listNames)
{
    if (!HaveRoom(env, size))
        return kNoRoom;
    return FillNames<ULONG>(env, list, size, SAR_MEMORYERR, [&](char *buffer, ULONG *length) {
        return listNames(Handle(handle), buffer, length);
    });
}

template <typename Call>
jint GetNumber(JNIEnv *env, jintArray out, Call call)
{
    if (!HaveRoom(env, out))
        return kNoRoom;
    ULONG value = 0;
    const ULONG result = call(&value);
    if (result == SAR_OK)
        SetFirst(env, out, value);
    return Result(result);
}

} // namespace

// ---- The library ----

NATIVE(jstring, getJniVersion)(JNIEnv *env, jclass)
{
    return env->NewStringUTF(BuildStamp(kBridge).c_str());
}

NATIVE(void, setLogFile)(JNIEnv *env, jclass, jstring path)
{
    OpenLog(env, path, kBridge);
}

NATIVE(void, closeLogFile)(JNIEnv *, jclass)
{
    CloseLog();
}

// ---- Keys ----

NATIVE(jint, skfEnumDev)(JNIEnv *env, jclass, jboolean present, jbyteArray list, jintArray size)
{
    if (!HaveRoom(env, size))
        return kNoRoom;
    return FillNames<ULONG>(env, list, size, SAR_MEMORYERR, [&](char *buffer, ULONG *length) {
        return SKF_EnumDev(present, buffer, length);
    });
}

NATIVE(jlong, skfConnectDev)(JNIEnv *env, jclass, jstring name)
{
    return MakeHandle(
        [&](HANDLE *device) { return SKF_ConnectDev(jstring_to_cstr(env, name), device); });
}

NATIVE(jint, skfDisConnectDev)(JNIEnv *, jclass, jlong device)
{
    return Result(SKF_DisConnectDev(Handle(device)));
}

NATIVE(jint, disconnectDevice)(JNIEnv *, jclass, jlong device)
{
    return Result(SKF_DisConnectDev(Handle(device)));
}

NATIVE(jlong, connectDeviceWithFd)(JNIEnv *, jclass, jint, jstring)
{
    return 0;
}

NATIVE(jint, skfGetDevState)(JNIEnv *env, jclass, jstring name, jintArray state)
{
    return GetNumber(env, state, [&](ULONG *value) {
        return SKF_GetDevState(jstring_to_cstr(env, name), value);
    });
}

NATIVE(jint, skfWaitForDevEvent)
(JNIEnv *env, jclass, jbyteArray name, jintArray nameLength, jintArray event)
{
    if (!HaveRoom(env, nameLength, event))
        return kNoRoom;
    ULONG happened = 0;
    const jint result =
        FillNames<ULONG>(env, name, nameLength, SAR_MEMORYERR, [&](char *buffer, ULONG *length) {
            return SKF_WaitForDevEvent(buffer, length, &happened);
        });
    if (result == 0)
        SetFirst(env, event, happened);
    return result;
}

NATIVE(jint, skfCancelWaitForDevEvent)(JNIEnv *, jclass)
{
    return Result(SKF_CancelWaitForDevEvent());
}

NATIVE(jint, skfSetLabel)(JNIEnv *env, jclass, jlong device, jstring label)
{
    return Result(SKF_SetLabel(Handle(device), jstring_to_cstr(env, label)));
}

NATIVE(jbyteArray, skfGetDevInfo)(JNIEnv *env, jclass, jlong device)
{
    return GetRecord<DEVINFO>(env,
                              [&](DEVINFO *info) { return SKF_GetDevInfo(Handle(device), info); });
}

NATIVE(jint, skfLockDev)(JNIEnv *, jclass, jlong device, jint timeout)
{
    return Result(SKF_LockDev(Handle(device), static_cast<ULONG>(timeout)));
}

NATIVE(jint, skfUnlockDev)(JNIEnv *, jclass, jlong device)
{
    return Result(SKF_UnlockDev(Handle(device)));
}

NATIVE(jbyteArray, skfTransmit)(JNIEnv *env, jclass, jlong device, jbyteArray command)
{
    const JavaBytes sent(env, command);
    return Collect(env, kLongestAnswer, [&](BYTE *buffer, ULONG *length) {
        return SKF_Transmit(Handle(device), sent.Data(), sent.Length(), buffer, length);
    });
}

NATIVE(jint, skfDevAuth)(JNIEnv *env, jclass, jlong device, jbyteArray data)
{
    const JavaBytes bytes(env, data);
    return Result(SKF_DevAuth(Handle(device), bytes.Data(), bytes.Length()));
}

NATIVE(jint, skfChangeDevAuthKey)(JNIEnv *env, jclass, jlong device, jbyteArray key)
{
    const JavaBytes bytes(env, key);
    return Result(SKF_ChangeDevAuthKey(Handle(device), bytes.Data(), bytes.Length()));
}

NATIVE(jbyteArray, skfGenRandom)(JNIEnv *env, jclass, jlong device, jint length)
{
    if (length < 0)
        return nullptr;
    return Collect(env, length, [&](BYTE *buffer, const ULONG *wanted) {
        return SKF_GenRandom(Handle(device), buffer, *wanted);
    });
}

// ---- Applications and PINs ----

NATIVE(jlong, skfCreateApplication)
(JNIEnv *env, jclass, jlong device, jstring name, jstring adminPin, jint adminRetry,
 jstring userPin, jint userRetry, jint createFileRights)
{
    return MakeHandle([&](HANDLE *application) {
        return SKF_CreateApplication(Handle(device), jstring_to_cstr(env, name),
                                     jstring_to_cstr(env, adminPin), static_cast<DWORD>(adminRetry),
                                     jstring_to_cstr(env, userPin), static_cast<DWORD>(userRetry),
                                     static_cast<DWORD>(createFileRights), application);
    });
}

NATIVE(jint, skfEnumApplication)(JNIEnv *env, jclass, jlong device, jbyteArray list, jintArray size)
{
    return List(env, device, list, size, SKF_EnumApplication);
}

NATIVE(jint, skfDeleteApplication)(JNIEnv *env, jclass, jlong device, jstring name)
{
    return Result(SKF_DeleteApplication(Handle(device), jstring_to_cstr(env, name)));
}

NATIVE(jlong, skfOpenApplication)(JNIEnv *env, jclass, jlong device, jstring name)
{
    return MakeHandle([&](HANDLE *application) {
        return SKF_OpenApplication(Handle(device), jstring_to_cstr(env, name), application);
    });
}

NATIVE(jint, skfCloseApplication)(JNIEnv *, jclass, jlong application)
{
    return Result(SKF_CloseApplication(Handle(application)));
}

NATIVE(jint, skfVerifyPIN)
(JNIEnv *env, jclass, jlong application, jint type, jstring pin, jintArray retry)
{
    return TryPin<ULONG>(env, retry, kNoRoom, [&](ULONG *tries) {
        return SKF_VerifyPIN(Handle(application), static_cast<ULONG>(type),
                             jstring_to_cstr(env, pin), tries);
    });
}

NATIVE(jint, skfChangePIN)
(JNIEnv *env, jclass, jlong application, jint type, jstring oldPin, jstring newPin, jintArray retry)
{
    return TryPin<ULONG>(env, retry, kNoRoom, [&](ULONG *tries) {
        return SKF_ChangePIN(Handle(application), static_cast<ULONG>(type),
                             jstring_to_cstr(env, oldPin), jstring_to_cstr(env, newPin), tries);
    });
}

NATIVE(jint, skfGetPINInfo)
(JNIEnv *env, jclass, jlong application, jint type, jintArray max, jintArray remaining,
 jintArray isDefault)
{
    if (!HaveRoom(env, max, remaining, isDefault))
        return kNoRoom;
    ULONG most = 0;
    ULONG left = 0;
    BOOL standard = 0;
    const ULONG result =
        SKF_GetPINInfo(Handle(application), static_cast<ULONG>(type), &most, &left, &standard);
    if (result == SAR_OK) {
        SetFirst(env, max, most);
        SetFirst(env, remaining, left);
        SetFirst(env, isDefault, static_cast<unsigned long>(standard));
    }
    return Result(result);
}

NATIVE(jint, skfUnblockPIN)
(JNIEnv *env, jclass, jlong application, jstring adminPin, jstring newUserPin, jintArray retry)
{
    return TryPin<ULONG>(env, retry, kNoRoom, [&](ULONG *tries) {
        return SKF_UnblockPIN(Handle(application), jstring_to_cstr(env, adminPin),
                              jstring_to_cstr(env, newUserPin), tries);
    });
}

NATIVE(jint, skfClearSecureState)(JNIEnv *, jclass, jlong application)
{
    return Result(SKF_ClearSecureState(Handle(application)));
}

// ---- Containers and certificates ----

NATIVE(jlong, skfCreateContainer)(JNIEnv *env, jclass, jlong application, jstring name)
{
    return MakeHandle([&](HANDLE *container) {
        return SKF_CreateContainer(Handle(application), jstring_to_cstr(env, name), container);
    });
}

NATIVE(jint, skfEnumContainer)
(JNIEnv *env, jclass, jlong application, jbyteArray list, jintArray size)
{
    return List(env, application, list, size, SKF_EnumContainer);
}

NATIVE(jint, skfDeleteContainer)(JNIEnv *env, jclass, jlong application, jstring name)
{
    return Result(SKF_DeleteContainer(Handle(application), jstring_to_cstr(env, name)));
}

NATIVE(jlong, skfOpenContainer)(JNIEnv *env, jclass, jlong application, jstring name)
{
    return MakeHandle([&](HANDLE *container) {
        return SKF_OpenContainer(Handle(application), jstring_to_cstr(env, name), container);
    });
}

NATIVE(jint, skfCloseContainer)(JNIEnv *, jclass, jlong container)
{
    return Result(SKF_CloseContainer(Handle(container)));
}

NATIVE(jint, skfGetContainerType)(JNIEnv *env, jclass, jlong container, jintArray type)
{
    return GetNumber(env, type,
                     [&](ULONG *value) { return SKF_GetContainerType(Handle(container), value); });
}

NATIVE(jint, skfImportCertificate)
(JNIEnv *env, jclass, jlong container, jboolean sign, jbyteArray certificate)
{
    const JavaBytes bytes(env, certificate);
    return Result(SKF_ImportCertificate(Handle(container), sign, bytes.Data(), bytes.Length()));
}

NATIVE(jbyteArray, skfExportCertificate)(JNIEnv *env, jclass, jlong container, jboolean sign)
{
    return Collect(env, kLongestCertificate, [&](BYTE *buffer, ULONG *length) {
        return SKF_ExportCertificate(Handle(container), sign, buffer, length);
    });
}

// ---- Files ----

NATIVE(jint, skfCreateFile)
(JNIEnv *env, jclass, jlong application, jstring name, jint size, jint readRights, jint writeRights)
{
    return Result(SKF_CreateFile(Handle(application), jstring_to_cstr(env, name),
                                 static_cast<ULONG>(size), static_cast<ULONG>(readRights),
                                 static_cast<ULONG>(writeRights)));
}

NATIVE(jint, skfEnumFiles)(JNIEnv *env, jclass, jlong application, jbyteArray list, jintArray size)
{
    return List(env, application, list, size, SKF_EnumFiles);
}

NATIVE(jint, skfDeleteFile)(JNIEnv *env, jclass, jlong application, jstring name)
{
    return Result(SKF_DeleteFile(Handle(application), jstring_to_cstr(env, name)));
}

NATIVE(jbyteArray, skfGetFileInfo)(JNIEnv *env, jclass, jlong application, jstring name)
{
    return GetRecord<FILEATTRIBUTE>(env, [&](FILEATTRIBUTE *info) {
        return SKF_GetFileInfo(Handle(application), jstring_to_cstr(env, name), info);
    });
}

NATIVE(jbyteArray, skfReadFile)
(JNIEnv *env, jclass, jlong application, jstring name, jint offset, jint size)
{
    if (size < 0)
        return nullptr;
    return Collect(env, size, [&](BYTE *buffer, ULONG *length) {
        return SKF_ReadFile(Handle(application), jstring_to_cstr(env, name),
                            static_cast<ULONG>(offset), static_cast<ULONG>(size), buffer, length);
    });
}

NATIVE(jint, skfWriteFile)
(JNIEnv *env, jclass, jlong application, jstring name, jint offset, jbyteArray data)
{
    const JavaBytes bytes(env, data);
    return Result(SKF_WriteFile(Handle(application), jstring_to_cstr(env, name),
                                static_cast<ULONG>(offset), bytes.Data(), bytes.Length()));
}

#include "didu/legacy/jni/skf/lists.h"
#include "didu/legacy/jni/skf/records.h"

// Applications with their PINs, files, containers and certificates.

namespace
{

constexpr size_t kLongestCertificate = 8192;

} // namespace

// ---- PINs ----

SKF_NATIVE(void, ChangePIN)
(JNIEnv *env, jclass, jlong hApp, jint pinType, jstring oldPin, jstring newPin)
{
    Native(env, __func__, [&](const JavaCall &java) {
        ULONG tries = 0;
        const ULONG result = java.Skf().SKF_ChangePIN(Handle(hApp), static_cast<ULONG>(pinType),
                                                      java.Text(oldPin), java.Text(newPin), &tries);
        java.CheckPin(result, tries);
    });
}

SKF_NATIVE(jobject, GetPINInfo)(JNIEnv *env, jclass, jlong hApp, jint pinType)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        ULONG most = 0, left = 0;
        BOOL isDefault = 0;
        java.Check(java.Skf().SKF_GetPINInfo(Handle(hApp), static_cast<ULONG>(pinType), &most,
                                             &left, &isDefault));
        return GetPINInfoObjec(java, most, left, isDefault != 0);
    });
}

SKF_NATIVE(void, VerifyPIN)(JNIEnv *env, jclass, jlong hApp, jint pinType, jstring pin)
{
    Native(env, __func__, [&](const JavaCall &java) {
        ULONG tries = 0;
        const ULONG result = java.Skf().SKF_VerifyPIN(Handle(hApp), static_cast<ULONG>(pinType),
                                                      java.Text(pin), &tries);
        java.CheckPin(result, tries);
    });
}

SKF_NATIVE(void, UnblockPIN)(JNIEnv *env, jclass, jlong hApp, jstring adminPin, jstring newUserPin)
{
    Native(env, __func__, [&](const JavaCall &java) {
        ULONG tries = 0;
        const ULONG result = java.Skf().SKF_UnblockPIN(Handle(hApp), java.Text(adminPin),
                                                       java.Text(newUserPin), &tries);
        java.CheckPin(result, tries);
    });
}

SKF_NATIVE(void, ClearSecureState)(JNIEnv *env, jclass, jlong hApp)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_ClearSecureState(Handle(hApp)));
    });
}

// ---- Applications ----

SKF_NATIVE(jlong, CreateApplication)
(JNIEnv *env, jclass, jlong hDev, jstring name, jstring adminPin, jint adminPinRetryCount,
 jstring userPin, jint userPinRetryCount, jint createFileRights)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Make([&](HANDLE *application) {
            return java.Skf().SKF_CreateApplication(
                Handle(hDev), java.Text(name), java.Text(adminPin),
                static_cast<DWORD>(adminPinRetryCount), java.Text(userPin),
                static_cast<DWORD>(userPinRetryCount), static_cast<DWORD>(createFileRights),
                application);
        });
    });
}

SKF_NATIVE(jobjectArray, EnumApplication)(JNIEnv *env, jclass, jlong hDev)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return List(java, java.Skf().SKF_EnumApplication, hDev);
    });
}

SKF_NATIVE(void, DeleteApplication)(JNIEnv *env, jclass, jlong hDev, jstring name)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_DeleteApplication(Handle(hDev), java.Text(name)));
    });
}

SKF_NATIVE(jlong, OpenApplication)(JNIEnv *env, jclass, jlong hDev, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return Open(java, java.Skf().SKF_OpenApplication, hDev, java.Text(name));
    });
}

SKF_NATIVE(void, CloseApplication)(JNIEnv *env, jclass, jlong hApp)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_CloseApplication(Handle(hApp)));
    });
}

// ---- Files ----

SKF_NATIVE(void, CreateFile)
(JNIEnv *env, jclass, jlong hApp, jstring name, jint size, jint readRights, jint writeRights)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_CreateFile(
            Handle(hApp), java.Text(name), static_cast<ULONG>(size), static_cast<ULONG>(readRights),
            static_cast<ULONG>(writeRights)));
    });
}

SKF_NATIVE(void, DeleteFile)(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_DeleteFile(Handle(hApp), java.Text(name)));
    });
}

SKF_NATIVE(jobjectArray, EnumFiles)(JNIEnv *env, jclass, jlong hApp)
{
    return Native(env, __func__,
                  [&](const JavaCall &java) { return List(java, java.Skf().SKF_EnumFiles, hApp); });
}

SKF_NATIVE(jobject, GetFileInfo)(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        FILEATTRIBUTE file{};
        java.Check(java.Skf().SKF_GetFileInfo(Handle(hApp), java.Text(name), &file));
        return GetFileAttributeObjec(java, file);
    });
}

SKF_NATIVE(jbyteArray, ReadFile)
(JNIEnv *env, jclass, jlong hApp, jstring name, jint offset, jint size)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        java.Require(offset >= 0 && size >= 0);
        return java.Array(java.Fetch(static_cast<size_t>(size), [&](BYTE *content, ULONG *length) {
            return java.Skf().SKF_ReadFile(Handle(hApp), java.Text(name),
                                           static_cast<ULONG>(offset), static_cast<ULONG>(size),
                                           content, length);
        }));
    });
}

SKF_NATIVE(void, WriteFile)
(JNIEnv *env, jclass, jlong hApp, jstring name, jint offset, jbyteArray data)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Require(offset >= 0);
        const SecretBytes bytes = java.Bytes(data);
        java.Check(java.Skf().SKF_WriteFile(Handle(hApp), java.Text(name),
                                            static_cast<ULONG>(offset), bytes.data(),
                                            static_cast<ULONG>(bytes.size())));
    });
}

// ---- Containers and certificates ----

SKF_NATIVE(jlong, CreateContainer)(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return Open(java, java.Skf().SKF_CreateContainer, hApp, java.Text(name));
    });
}

SKF_NATIVE(void, DeleteContainer)(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    Native(env, __func__, [&](const JavaCall &java) {
        java.Check(java.Skf().SKF_DeleteContainer(Handle(hApp), java.Text(name)));
    });
}

SKF_NATIVE(jlong, OpenContainer)(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return Open(java, java.Skf().SKF_OpenContainer, hApp, java.Text(name));
    });
}

SKF_NATIVE(void, CloseContainer)(JNIEnv *env, jclass, jlong hCon)
{
    Native(env, __func__,
           [&](const JavaCall &java) { java.Check(java.Skf().SKF_CloseContainer(Handle(hCon))); });
}

SKF_NATIVE(jobjectArray, EnumContainer)(JNIEnv *env, jclass, jlong hApp)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return List(java, java.Skf().SKF_EnumContainer, hApp);
    });
}

SKF_NATIVE(jint, GetContainerType)(JNIEnv *env, jclass, jlong hCon)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        ULONG type = 0;
        java.Check(java.Skf().SKF_GetContainerType(Handle(hCon), &type));
        return static_cast<jint>(type);
    });
}

SKF_NATIVE(void, ImportCertificate)
(JNIEnv *env, jclass, jlong hCon, jboolean signFlag, jbyteArray cert)
{
    Native(env, __func__, [&](const JavaCall &java) {
        const SecretBytes bytes = java.Bytes(cert);
        java.Check(java.Skf().SKF_ImportCertificate(Handle(hCon), signFlag, bytes.data(),
                                                    static_cast<ULONG>(bytes.size())));
    });
}

SKF_NATIVE(jbyteArray, ExportCertificate)(JNIEnv *env, jclass, jlong hCon, jboolean signFlag)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return java.Array(java.FetchTwice(kLongestCertificate, [&](BYTE *certificate,
                                                                   ULONG *length) {
            return java.Skf().SKF_ExportCertificate(Handle(hCon), signFlag, certificate, length);
        }));
    });
}

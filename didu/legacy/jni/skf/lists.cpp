#include "didu/legacy/jni/skf/lists.h"

#include "didu/legacy/jni/skf/records.h"

#include <string>

namespace
{

constexpr size_t kDeviceNames = 100, kNames = 400;

SecretBytes DeviceNames(const JavaCall &java)
{
    return java.FetchTwice(kDeviceNames, [&](BYTE *names, ULONG *length) {
        return java.Skf().SKF_EnumDev(1, reinterpret_cast<LPSTR>(names), length);
    });
}

SecretBytes NamesOf(const JavaCall &java, ListNames list, jlong of)
{
    return java.FetchTwice(kNames, [&](BYTE *names, ULONG *length) {
        return list(Handle(of), reinterpret_cast<LPSTR>(names), length);
    });
}

// The list may have been too short for a closing zero.
std::string FirstOf(SecretBytes names)
{
    names.push_back(0);
    return reinterpret_cast<const char *>(names.data());
}

} // namespace

jobjectArray ListDevices(const JavaCall &java)
{
    return GetStringArrayFromC(java, DeviceNames(java));
}

jlong Connect(const JavaCall &java, const char *name)
{
    return java.Make([&](HANDLE *device) {
        const ULONG result = java.Skf().SKF_ConnectDev(name, device);
        WriteBridgeLog("SKF_ConnectDev", 0);
        return result;
    });
}

jobjectArray List(const JavaCall &java, ListNames list, jlong of)
{
    return GetStringArrayFromC(java, NamesOf(java, list, of));
}

jlong Open(const JavaCall &java, OpenNamed open, jlong of, const char *name)
{
    return java.Make([&](HANDLE *opened) { return open(Handle(of), name, opened); });
}

// ---- The helper classes, where a missing name means the first one ----

extern "C" JNIEXPORT jobjectArray JNICALL
Java_com_middleware_skf_helper_Device_getDeviceList(JNIEnv *env, jclass)
{
    return Native(env, __func__, ListDevices);
}

extern "C" JNIEXPORT jlong JNICALL
Java_com_middleware_skf_helper_Device_getDeviceHandle(JNIEnv *env, jclass, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        return name ? Connect(java, java.Text(name))
                    : Connect(java, FirstOf(DeviceNames(java)).c_str());
    });
}

extern "C" JNIEXPORT jlong JNICALL
Java_com_middleware_skf_helper_DeviceApp_getAppHandle(JNIEnv *env, jclass, jlong hDev, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SkfProvider &skf = java.Skf();
        return name ? Open(java, skf.SKF_OpenApplication, hDev, java.Text(name))
                    : Open(java, skf.SKF_OpenApplication, hDev,
                           FirstOf(NamesOf(java, skf.SKF_EnumApplication, hDev)).c_str());
    });
}

extern "C" JNIEXPORT jlong JNICALL
Java_com_middleware_skf_helper_DeviceCon_getConHandle(JNIEnv *env, jclass, jlong hApp, jstring name)
{
    return Native(env, __func__, [&](const JavaCall &java) {
        const SkfProvider &skf = java.Skf();
        return name ? Open(java, skf.SKF_OpenContainer, hApp, java.Text(name))
                    : Open(java, skf.SKF_OpenContainer, hApp,
                           FirstOf(NamesOf(java, skf.SKF_EnumContainer, hApp)).c_str());
    });
}

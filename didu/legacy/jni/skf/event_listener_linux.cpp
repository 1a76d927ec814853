#include "didu/legacy/jni/skf/native_call.h"

#include <atomic>
#include <chrono>
#include <future>
#include <mutex>
#include <system_error>

// Tells a Java object when keys come and go, on a thread of its own.

namespace
{

std::atomic<JavaVM *> g_jvm{nullptr}; // set when the library is loaded

struct Listener
{
    jobject object = nullptr; // a global reference
    jmethodID onDeviceEvent = nullptr;
};

// What is registered, and the thread that serves it. The mutex is never held during a wait or a
// call into Java.
std::mutex &g_mutex = *new std::mutex;
Listener g_event_listener;
std::future<void> &g_monitor_thread = *new std::future<void>;
std::atomic<bool> g_monitor_running{false};

void Tell(JNIEnv *env, const char *name, ULONG event)
{
    jobject object = nullptr;
    jmethodID method = nullptr;
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        if (!g_event_listener.object)
            return;
        object = env->NewLocalRef(g_event_listener.object); // it may be replaced meanwhile
        method = g_event_listener.onDeviceEvent;
    }
    const jstring text = env->NewStringUTF(name);
    if (text)
        env->CallVoidMethod(object, method, text, static_cast<jint>(event));
    if (env->ExceptionCheck()) {
        env->ExceptionDescribe();
        env->ExceptionClear();
    }
    env->DeleteLocalRef(text);
    env->DeleteLocalRef(object);
}

thread_local bool t_isMonitor = false; // listeners may unregister while they are told something

void monitorDeviceEventsProc()
{
    t_isMonitor = true;
    JNIEnv *env = nullptr;
    // As a daemon: a program may end without unregistering.
    if (g_jvm.load()->AttachCurrentThreadAsDaemon(reinterpret_cast<void **>(&env), nullptr) !=
        JNI_OK)
        return;
    while (g_monitor_running) {
        char name[256] = "";
        ULONG length = sizeof name, event = 0;
        const ULONG result = FindProvider()->SKF_WaitForDevEvent(name, &length, &event);
        if (g_monitor_running && result == SAR_OK)
            Tell(env, name, event);
    }
    g_jvm.load()->DetachCurrentThread();
}

void Replace(JNIEnv *env, const Listener &next)
{
    jobject old = nullptr;
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        old = g_event_listener.object;
        g_event_listener = next;
    }
    if (old)
        env->DeleteGlobalRef(old);
}

// A thread that waits for its end is woken again and again: it may not have begun to wait when the
// first cancel came.
void Stop()
{
    constexpr std::chrono::milliseconds kPatience(100);
    g_monitor_running = false;
    if (!g_monitor_thread.valid())
        return;
    do
        FindProvider()->SKF_CancelWaitForDevEvent();
    while (g_monitor_thread.wait_for(kPatience) != std::future_status::ready);
    g_monitor_thread.get();
}

void Start()
{
    if (g_monitor_running)
        return;
    Stop(); // one that its own listener ended
    g_monitor_running = true;
    try {
        g_monitor_thread = std::async(std::launch::async, monitorDeviceEventsProc);
    } catch (const std::system_error &) {
        g_monitor_running = false;
    }
}

std::mutex &g_registration = *new std::mutex; // one at a time

} // namespace

extern "C" JNIEXPORT jint JNICALL JNI_OnLoad(JavaVM *jvm, void *)
{
    g_jvm = jvm;
    return JNI_VERSION_1_6;
}

extern "C" JNIEXPORT void JNICALL
Java_com_middleware_skf_NativeAPI_registerDeviceEventListener(JNIEnv *env, jclass, jobject listener)
{
    if (!listener)
        return;
    const jmethodID method =
        env->GetMethodID(env->GetObjectClass(listener), "onDeviceEvent", "(Ljava/lang/String;I)V");
    if (!method)
        return; // with Java's exception
    const Listener next = {env->NewGlobalRef(listener), method};
    if (t_isMonitor) {
        Replace(env, next);
        g_monitor_running = true;
        return;
    }
    const std::lock_guard<std::mutex> lock(g_registration);
    Replace(env, next);
    Start();
}

extern "C" JNIEXPORT void JNICALL
Java_com_middleware_skf_NativeAPI_unregisterDeviceEventListener(JNIEnv *env, jclass)
{
    if (t_isMonitor) {
        g_monitor_running = false; // ends when the listener returns
        Replace(env, {});
        return;
    }
    const std::lock_guard<std::mutex> lock(g_registration);
    if (!g_monitor_thread.valid())
        FindProvider()->SKF_CancelWaitForDevEvent();
    Stop();
    Replace(env, {});
}

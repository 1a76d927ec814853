#include "didu/legacy/jni/skf/event_listener.h"

#include "didu/legacy/jni/skf/native_call.h"
#include "didu/legacy/skf/events/device_watch.h"

#include <atomic>
#include <future>
#include <memory>
#include <system_error>

// Tells a Java object when keys come and go, on a thread of its own. That has one watch all the
// time: what happens while the object is busy is told afterwards.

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
std::unique_ptr<DeviceWatch> &g_watch = *new std::unique_ptr<DeviceWatch>; // used until the end
bool g_isCancelled = false;

std::future<void> &g_monitor_thread = *new std::future<void>;
std::atomic<bool> g_monitor_running{false};
std::atomic<bool> g_isStopping{false}; // whatever the listener registers meanwhile

void Tell(JNIEnv *env, const DeviceEvent &event)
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
    const jstring name = env->NewStringUTF(event.id.c_str());
    if (name)
        env->CallVoidMethod(object, method, name, static_cast<jint>(event.code));
    if (env->ExceptionCheck()) {
        env->ExceptionDescribe();
        env->ExceptionClear();
    }
    env->DeleteLocalRef(name);
    env->DeleteLocalRef(object);
}

// As a daemon: a program may end without unregistering.
class AttachedThread
{
public:
    AttachedThread()
    {
        if (g_jvm.load()->AttachCurrentThreadAsDaemon(reinterpret_cast<void **>(&env), nullptr) !=
            JNI_OK)
            env = nullptr;
    }
    ~AttachedThread()
    {
        if (env)
            g_jvm.load()->DetachCurrentThread();
    }
    AttachedThread(const AttachedThread &) = delete;
    AttachedThread &operator=(const AttachedThread &) = delete;

    JNIEnv *env = nullptr;
};

bool IsRunning()
{
    return g_monitor_running && !g_isStopping;
}

void SetWatch(std::unique_ptr<DeviceWatch> next)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    g_watch.swap(next);
    g_isCancelled = false;
}

bool IsCancelled()
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    return g_isCancelled;
}

thread_local bool t_isMonitor = false; // listeners may unregister while they are told something

void monitorDeviceEventsProc()
{
    t_isMonitor = true;
    const AttachedThread thread;
    while (thread.env && IsRunning()) {
        std::vector<DeviceEvent> events = g_watch->Look();
        if (IsCancelled()) {
            SetWatch(std::make_unique<DeviceWatch>()); // the old one has come to its end
            events.emplace_back();
        }
        for (const DeviceEvent &event : events)
            if (IsRunning())
                Tell(thread.env, event);
        if (IsRunning())
            g_watch->Wait();
    }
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

void Stop()
{
    if (!g_monitor_thread.valid())
        return;
    g_isStopping = true;
    {
        const std::lock_guard<std::mutex> lock(g_mutex);
        g_watch->Interrupt();
    }
    g_monitor_thread.wait();
    g_monitor_thread = {};
    SetWatch(nullptr);
    g_monitor_running = g_isStopping = false;
}

// From now on nothing is missed.
void Start()
{
    if (g_monitor_running)
        return;
    Stop(); // one that its own listener ended
    SetWatch(std::make_unique<DeviceWatch>());
    g_monitor_running = true;
    try {
        g_monitor_thread = std::async(std::launch::async, monitorDeviceEventsProc);
    } catch (const std::system_error &) {
        g_monitor_running = false;
    }
}

std::mutex &g_registration = *new std::mutex; // one at a time

} // namespace

void CancelListener()
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    if (!g_watch)
        return;
    g_isCancelled = true;
    g_watch->Interrupt();
}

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
    FindProvider()->SKF_CancelWaitForDevEvent(); // others who wait end, too
    Stop();
    Replace(env, {});
}

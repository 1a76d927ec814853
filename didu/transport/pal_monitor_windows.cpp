#include "didu/shared/windows_handle.h"
#include "didu/transport/enumerate.h"

#include <algorithm>
#include <cfgmgr32.h>
#include <chrono>
#include <cstring>
#include <deque>
#include <initguid.h>
#include <memory>
#include <string>
#include <vector>
#include <winioctl.h>

namespace
{

using Clock = std::chrono::steady_clock;

constexpr DWORD kBetweenLooksMs = 1000; // where the system doesn't tell of new devices

struct KeyEvent
{
    int event;
    std::string name;
};

bool IsAmong(const std::vector<msc_device_entry> &keys, const msc_device_entry &key)
{
    return std::any_of(keys.begin(), keys.end(), [&](const msc_device_entry &other) {
        return strcmp(other.path, key.path) == 0 && strcmp(other.name, key.name) == 0;
    });
}

// The function came with Windows 8.
using Register = CONFIGRET(WINAPI *)(PCM_NOTIFY_FILTER, PVOID, PCM_NOTIFY_CALLBACK,
                                     PHCMNOTIFICATION);
using Unregister = CONFIGRET(WINAPI *)(HCMNOTIFICATION);

template <typename Function>
Function Find(const char *name)
{
    const HMODULE library = GetModuleHandleA("cfgmgr32.dll");
    void *function = library ? reinterpret_cast<void *>(GetProcAddress(library, name)) : nullptr;
    return reinterpret_cast<Function>(function);
}

DWORD CALLBACK TellOfChange(HCMNOTIFICATION, PVOID changed, CM_NOTIFY_ACTION, PCM_NOTIFY_EVENT_DATA,
                            DWORD)
{
    SetEvent(changed);
    return ERROR_SUCCESS;
}

} // namespace

// One thread waits at a time; any thread may cancel.
struct pal_dev_monitor
{
    ~pal_dev_monitor()
    {
        if (notification)
            Find<Unregister>("CM_Unregister_Notification")(notification);
    }

    bool Start();
    void Compare(); // makes events of what has changed

    WindowsHandle changed{CreateEventW(nullptr, FALSE, FALSE, nullptr)};
    WindowsHandle cancelled{CreateEventW(nullptr, FALSE, FALSE, nullptr)};
    HCMNOTIFICATION notification = nullptr;
    std::vector<msc_device_entry> present;
    std::deque<KeyEvent> events;
};

bool pal_dev_monitor::Start()
{
    if (!changed.IsOpen() || !cancelled.IsOpen())
        return false;
    // Listens first and looks afterwards: nothing falls in between.
    if (const auto listen = Find<Register>("CM_Register_Notification")) {
        CM_NOTIFY_FILTER filter = {};
        filter.cbSize = sizeof filter;
        filter.FilterType = CM_NOTIFY_FILTER_TYPE_DEVICEINTERFACE;
        filter.u.DeviceInterface.ClassGuid = GUID_DEVINTERFACE_DISK;
        if (listen(&filter, changed.Get(), TellOfChange, &notification) != CR_SUCCESS)
            notification = nullptr;
    }
    return ListKeys(present);
}

void pal_dev_monitor::Compare()
{
    std::vector<msc_device_entry> now;
    if (!ListKeys(now))
        return;
    for (const msc_device_entry &key : present)
        if (!IsAmong(now, key))
            events.push_back({PAL_EVENT_REMOVAL, key.name});
    for (const msc_device_entry &key : now)
        if (!IsAmong(present, key))
            events.push_back({PAL_EVENT_ARRIVAL, key.name});
    present = std::move(now);
}

pal_dev_monitor *pal_dev_monitor_start(void)
{
    auto monitor = std::make_unique<pal_dev_monitor>();
    return monitor->Start() ? monitor.release() : nullptr;
}

int pal_dev_monitor_wait(pal_dev_monitor *monitor, int32_t timeoutMs, char *name,
                         size_t *nameLength, int *event)
{
    if (!monitor || !event)
        return -1;
    const size_t capacity = name && nameLength ? *nameLength : 0;
    *event = PAL_EVENT_NONE;
    if (nameLength)
        *nameLength = 0;

    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(std::max(timeoutMs, 0));
    while (monitor->events.empty()) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
        DWORD rest =
            timeoutMs < 0 ? INFINITE : static_cast<DWORD>(std::max<int64_t>(left.count(), 0));
        const bool isLast = monitor->notification || rest <= kBetweenLooksMs;
        if (!monitor->notification)
            rest = std::min(rest, kBetweenLooksMs);
        const HANDLE sources[] = {monitor->cancelled.Get(), monitor->changed.Get()};
        const DWORD ready = WaitForMultipleObjects(2, sources, FALSE, rest);
        if (ready == WAIT_OBJECT_0)
            return 0;
        if (ready == WAIT_FAILED)
            return -1;
        if (ready != WAIT_TIMEOUT || !monitor->notification)
            monitor->Compare();
        if (ready == WAIT_TIMEOUT && isLast && monitor->events.empty())
            return 1;
    }

    const KeyEvent next = monitor->events.front();
    monitor->events.pop_front();
    *event = next.event;
    if (capacity > 0) {
        *nameLength = next.name.copy(name, capacity - 1) + 1;
        name[*nameLength - 1] = 0;
    }
    return 0;
}

void pal_dev_monitor_cancel(pal_dev_monitor *monitor)
{
    if (monitor)
        SetEvent(monitor->cancelled.Get());
}

void pal_dev_monitor_stop(pal_dev_monitor *monitor)
{
    delete monitor;
}

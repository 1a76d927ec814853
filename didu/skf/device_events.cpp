#include "didu/skf/skf.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <cstring>

namespace
{

pal_mutex g_dev_monitor_lock;
pal_dev_monitor *g_dev_monitor = nullptr; // guarded by the lock, kept between waits
int g_waiting = 0;                        // threads, guarded by the lock

class MonitorLock
{
public:
    MonitorLock() { pal_mutex_lock(&g_dev_monitor_lock); }
    ~MonitorLock() { pal_mutex_unlock(&g_dev_monitor_lock); }
    MonitorLock(const MonitorLock &) = delete;
    MonitorLock &operator=(const MonitorLock &) = delete;
};

} // namespace

ULONG SKF_WaitForDevEvent(LPSTR szDevName, ULONG *pulDevNameLen, ULONG *pulEvent)
{
    if (!pulDevNameLen || !pulEvent)
        return SAR_INVALIDPARAMERR;
    pal_dev_monitor *monitor;
    {
        const MonitorLock lock;
        if (!g_dev_monitor)
            g_dev_monitor = pal_dev_monitor_start();
        monitor = g_dev_monitor;
        if (!monitor)
            return SAR_FAIL;
        ++g_waiting;
    }

    char name[64] = "";
    size_t length = sizeof name;
    int event = PAL_EVENT_NONE;
    const int result = pal_dev_monitor_wait(monitor, -1, name, &length, &event);
    const bool happened = result == 0 && event != PAL_EVENT_NONE;
    {
        const MonitorLock lock;
        --g_waiting;
        if (!happened && g_dev_monitor == monitor) {
            pal_dev_monitor_stop(monitor);
            g_dev_monitor = nullptr;
        }
    }
    if (happened && szDevName && *pulDevNameLen >= length)
        memcpy(szDevName, name, length);
    *pulDevNameLen = happened ? static_cast<ULONG>(length) : 0;
    *pulEvent = !happened                    ? 0
                : event == PAL_EVENT_REMOVAL ? SKF_DEVICE_REMOVED
                                             : SKF_DEVICE_ARRIVED;
    return SAR_OK;
}

ULONG SKF_CancelWaitForDevEvent(void)
{
    const MonitorLock lock;
    // A cancel without a wait must not end the next one.
    if (g_dev_monitor && g_waiting > 0)
        pal_dev_monitor_cancel(g_dev_monitor);
    return SAR_OK;
}

#include "didu/skf/skf.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <cstring>

namespace
{

pal_mutex g_turn; // whoever holds it waits at the monitor, the others for it
pal_mutex g_dev_monitor_lock;
// Guarded by the second lock:
pal_dev_monitor *g_dev_monitor = nullptr; // kept between waits
int g_waiting = 0;                        // threads
unsigned g_cancels = 0;                   // of their waits

class Lock
{
public:
    explicit Lock(pal_mutex &mutex) : m_mutex(mutex) { pal_mutex_lock(&m_mutex); }
    ~Lock() { pal_mutex_unlock(&m_mutex); }
    Lock(const Lock &) = delete;
    Lock &operator=(const Lock &) = delete;

private:
    pal_mutex &m_mutex;
};

// False when there is no monitor. After a cancel there is no event.
bool WaitForEvent(char *name, size_t &length, int &event)
{
    unsigned cancels;
    {
        const Lock lock(g_dev_monitor_lock);
        cancels = g_cancels;
        ++g_waiting;
    }
    const Lock turn(g_turn);
    bool isCancelled;
    {
        const Lock lock(g_dev_monitor_lock);
        isCancelled = g_cancels != cancels;
        if (!isCancelled && !g_dev_monitor)
            g_dev_monitor = pal_dev_monitor_start();
    }
    const bool hasMonitor = g_dev_monitor; // nobody else changes it during this turn
    if (!isCancelled)
        pal_dev_monitor_wait(g_dev_monitor, -1, name, &length, &event);

    const Lock lock(g_dev_monitor_lock);
    --g_waiting;
    // A cancel that came too late for this wait must not end the next one.
    if (event == PAL_EVENT_NONE || g_cancels != cancels) {
        pal_dev_monitor_stop(g_dev_monitor);
        g_dev_monitor = nullptr;
    }
    return isCancelled || hasMonitor;
}

} // namespace

ULONG SKF_WaitForDevEvent(LPSTR szDevName, ULONG *pulDevNameLen, ULONG *pulEvent)
{
    if (!pulDevNameLen || !pulEvent)
        return SAR_INVALIDPARAMERR;
    char name[64] = "";
    size_t length = sizeof name;
    int event = PAL_EVENT_NONE;
    if (!WaitForEvent(name, length, event))
        return SAR_FAIL;
    const bool happened = event != PAL_EVENT_NONE;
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
    const Lock lock(g_dev_monitor_lock);
    // A cancel without a wait must not end the next one.
    if (g_waiting > 0) {
        ++g_cancels;
        pal_dev_monitor_cancel(g_dev_monitor);
    }
    return SAR_OK;
}

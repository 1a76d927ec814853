#include "didu/legacy/skf/core/handles.h"

#include "didu/legacy/skf/core/semaphores.h"

namespace
{

bool IsOn(DEVHANDLE handle, const std::string &device)
{
    const std::shared_ptr<SKF_DEV_HANDLE> found = Devices().Find(handle);
    return found && found->szDevName == device;
}

} // namespace

SKF_DEV_HANDLE::SKF_DEV_HANDLE(const std::string &name, long id)
    : szDevName(name),
      token(name),
      devSem(SKFInitSem(static_cast<key_t>(kLongLockKey + id))),
      apiSem(SKFInitSem(static_cast<key_t>(kDeviceCallKey + id)))
{
}

void SKF_DEV_HANDLE::Lock()
{
    if (SKFWaitSem(devSem))
        m_isLocked = true;
}

void SKF_DEV_HANDLE::Unlock()
{
    if (m_isLocked.exchange(false))
        SKFReleaseSem(devSem);
}

// They outlive everything: threads may still call while a program ends.
HandleTable<SKF_DEV_HANDLE> &Devices()
{
    static auto &devices = *new HandleTable<SKF_DEV_HANDLE>;
    return devices;
}

HandleTable<SKF_APP_INFO> &Applications()
{
    static auto &applications = *new HandleTable<SKF_APP_INFO>;
    return applications;
}

HandleTable<SKF_CON_INFO> &Containers()
{
    static auto &containers = *new HandleTable<SKF_CON_INFO>;
    return containers;
}

void App_DelAppInfoByName(const std::string &device, const std::string &application)
{
    Applications().RemoveIf([&](const SKF_APP_INFO &info) {
        return info.szAppName == application && IsOn(info.hSKFDev, device);
    });
}

void Con_DelConInfoByName(const std::string &device, const std::string &application,
                          const std::string &container)
{
    Containers().RemoveIf([&](const SKF_CON_INFO &info) {
        const std::shared_ptr<SKF_APP_INFO> owner = Applications().Find(info.hApplication);
        return info.szConName == container && owner && owner->szAppName == application &&
               IsOn(owner->hSKFDev, device);
    });
}

#pragma once

#include "didu/legacy/skf/card/token.h"
#include "didu/shared/handle_table.h"
#include "didu/shared/skf_records.h"

#include <atomic>

// What stands behind the handles that callers have. An application knows its device and a container
// its application by handle only: when those are closed, it is of no use any more.

struct SKF_DEV_HANDLE
{
    SKF_DEV_HANDLE(const std::string &name, long id);
    ~SKF_DEV_HANDLE() { Unlock(); }

    void Lock(); // SKF_LockDev
    void Unlock();

    const std::string szDevName; // in the transport
    Token token;
    const int devSem, apiSem;

private:
    std::atomic<bool> m_isLocked{false}; // by this handle's holder
};

struct SKF_APP_INFO
{
    DEVHANDLE hSKFDev;
    std::string szAppName;
    uint16_t ulAppID, ulPinID;
    uint8_t bCreateDelRights;
};

struct SKF_CON_INFO
{
    HAPPLICATION hApplication;
    std::string szConName;
};

HandleTable<SKF_DEV_HANDLE> &Devices();
HandleTable<SKF_APP_INFO> &Applications();
HandleTable<SKF_CON_INFO> &Containers();

// Closes the handles of an application, or of a container, that was deleted from a key, whatever
// connection to that key they belong to.
void App_DelAppInfoByName(const std::string &device, const std::string &application);
void Con_DelConInfoByName(const std::string &device, const std::string &application,
                          const std::string &container);

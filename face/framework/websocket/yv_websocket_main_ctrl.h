#pragma once

#include <atomic>
#include <string>

// Starts the service, waits for the signal that ends it, and shuts it down.
class CYvWebSocketMainCtrl
{
public:
    static CYvWebSocketMainCtrl *getInstance();
    static void destory();

    int initialize(bool bRunAsService); // 0, or -1 when the service can't run
    void run();                         // until m_bExitProcess is set

    bool m_bRunAsService = false;
    std::atomic<bool> m_bExitProcess{false};

private:
    friend void sigIntHandle(int iSignal);

    static CYvWebSocketMainCtrl *m_pInstance;
};

void initSignal(); // only SIGINT ends the service
void sigIntHandle(int iSignal);

// What each service defines once about itself.
struct ServiceName
{
    const char *product;
    const char *version;
};
extern const ServiceName g_serviceName;

std::string BuildBanner();

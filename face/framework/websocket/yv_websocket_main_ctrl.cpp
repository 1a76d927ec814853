#include "face/framework/websocket/yv_websocket_main_ctrl.h"

#include "face/framework/common/yv_util.h"
#include "face/framework/log/yv_log.h"
#include "face/framework/websocket/yv_websocket_server.h"
#include "face/framework/websocket/yv_websocket_server_cfg.h"

#include <csignal>
#include <cstdio>
#include <sys/resource.h>

namespace
{

constexpr int kPollMs = 20;

// For whoever started the service; also through a pipe at once.
void Tell(const std::string &text)
{
    puts(text.c_str());
    fflush(stdout);
}

} // namespace

CYvWebSocketMainCtrl *CYvWebSocketMainCtrl::m_pInstance = nullptr;

CYvWebSocketMainCtrl *CYvWebSocketMainCtrl::getInstance()
{
    if (!m_pInstance)
        m_pInstance = new CYvWebSocketMainCtrl;
    return m_pInstance;
}

void CYvWebSocketMainCtrl::destory()
{
    CYvWebSocketMainCtrl *instance = m_pInstance;
    m_pInstance = nullptr; // first: the signal may still come
    delete instance;
}

void sigIntHandle(int iSignal)
{
    if (iSignal == SIGINT && CYvWebSocketMainCtrl::m_pInstance)
        CYvWebSocketMainCtrl::m_pInstance->m_bExitProcess = true;
}

void initSignal()
{
    const auto install = [](int signal, void (*handler)(int)) {
        struct sigaction action
        {
        };
        action.sa_handler = handler;
        sigaction(signal, &action, nullptr); // refused for SIGKILL and SIGSTOP
    };
    install(SIGHUP, SIG_IGN);
    for (int signal = 3; signal <= 30; ++signal)
        if (signal != SIGABRT && signal != SIGPROF)
            install(signal, SIG_IGN);
    install(SIGABRT, SIG_DFL);
    install(SIGINT, sigIntHandle);
}

int CYvWebSocketMainCtrl::initialize(bool bRunAsService)
{
    m_bRunAsService = bRunAsService;
    const rlimit unlimited{RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_CORE, &unlimited); // may be refused
    initSignal();

    CYvWebSocketServerCfg &settings = *CYvWebSocketServerCfg::getInstance();
    if (settings.init() != 0) {
        Tell("Failed to read websocket.ini");
        return -1;
    }
    CYvLogImpl::YvInitLog(settings.m_strLogPath, settings.m_iMaxFileSize,
                          settings.m_iMaxFileRolling, settings.m_iDebugLevel, "websocket");
    YV_LOG("%s", BuildBanner().c_str());
    if (!CYvWebSocketServer::getInstance()->init()) {
        Tell("Failed to initialize websocket server!");
        return -1;
    }
    YV_LOG("CYvFaceCaptureMainCtrl Initialize successfully!");
    return 0;
}

void CYvWebSocketMainCtrl::run()
{
    CYvWebSocketServer &server = *CYvWebSocketServer::getInstance();
    server.start();
    const std::string started =
        "Websocket server started, Port[" +
        std::to_string(CYvWebSocketServerCfg::getInstance()->m_iWebServerPort) + "]";
    Tell(started);
    YV_LOG("%s", started.c_str());

    while (!m_bExitProcess)
        CYvUtil::SleepMs(kPollMs);

    server.stop();
    server.waitThreadDone();
    CYvWebSocketServer::destory(); // its handler may have threads of its own
    Tell("Websocket server stopped!");
    YV_LOG("Websocket server stopped!");
    CYvLogImpl::YvUnInit();
}

#pragma once

#include "face/framework/websocket/tests/raw_client.h"
#include "face/framework/websocket/yv_websocket_handle.h"
#include "face/framework/websocket/yv_websocket_main_ctrl.h"
#include "face/framework/websocket/yv_websocket_server_cfg.h"

#include <memory>

// A handler that serves a free port of this machine for as long as this lives.
template <typename Handler>
class Running
{
public:
    Running()
    {
        CYvWebSocketMainCtrl::getInstance(); // before there are threads, as in a service
        auto &settings = *CYvWebSocketServerCfg::getInstance();
        settings.m_strServerAddr = "127.0.0.1";
        settings.m_iWebServerPort = port;
        if (!handler->init())
            throw std::runtime_error("the handler can't listen");
        handler->start();
    }
    ~Running()
    {
        auto &exit = CYvWebSocketMainCtrl::getInstance()->m_bExitProcess;
        exit = true;
        handler->stop();
        handler->waitThreadDone();
        exit = false;
    }
    Handler *operator->() { return handler.get(); }

    const int port = FreePort();
    const std::unique_ptr<Handler> handler = std::make_unique<Handler>();
};

#pragma once

#include <memory>

class CYvWebSocketHandle;

// Owns the service's handler, and passes on to it.
class CYvWebSocketServer
{
public:
    static CYvWebSocketServer *getInstance(); // makes the handler too
    static void destory();

    bool init();
    bool init(int iPort); // the port is that of the settings all the same
    void start();
    void stop();
    void waitThreadDone();

    ~CYvWebSocketServer();

private:
    CYvWebSocketServer() = default;

    std::unique_ptr<CYvWebSocketHandle> m_pWebServerImpl;
    static CYvWebSocketServer *m_pInstance;
};

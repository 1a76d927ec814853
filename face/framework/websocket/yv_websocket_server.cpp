#include "face/framework/websocket/yv_websocket_server.h"

#include "face/framework/websocket/yv_websocket_handle.h"

CYvWebSocketServer *CYvWebSocketServer::m_pInstance = nullptr;

CYvWebSocketServer::~CYvWebSocketServer() = default;

CYvWebSocketServer *CYvWebSocketServer::getInstance()
{
    if (!m_pInstance) {
        m_pInstance = new CYvWebSocketServer;
        CYvWebSocketHandle *handle = nullptr;
        GetWebSocketProcHandle(handle);
        m_pInstance->m_pWebServerImpl.reset(handle);
    }
    return m_pInstance;
}

void CYvWebSocketServer::destory()
{
    delete m_pInstance;
    m_pInstance = nullptr;
}

bool CYvWebSocketServer::init()
{
    return m_pWebServerImpl && m_pWebServerImpl->init();
}

bool CYvWebSocketServer::init(int)
{
    return init();
}

void CYvWebSocketServer::start()
{
    if (m_pWebServerImpl)
        m_pWebServerImpl->start();
}

void CYvWebSocketServer::stop()
{
    if (m_pWebServerImpl)
        m_pWebServerImpl->stop();
}

void CYvWebSocketServer::waitThreadDone()
{
    if (m_pWebServerImpl)
        m_pWebServerImpl->waitThreadDone();
}

#pragma once

#include "face/framework/websocket/yv_websocket_types.h"

#include <boost/shared_ptr.hpp>
#include <boost/thread/thread.hpp>
#include <condition_variable>
#include <list>
#include <mutex>
#include <queue>
#include <string>
#include <vector>

using WebSocketThreadPtr = boost::shared_ptr<boost::thread>;

// The base of a service's request handler. Its I/O thread talks to the clients and queues what they
// do; its message thread hands that, in the order of arrival, to procMessage, which the service
// overrides. sendMsg answers, from any thread.
//
// Clients that send faster than they are served have to wait, and those that don't read their
// replies are dropped: neither fills the memory.
class CYvWebSocketHandle
{
public:
    CYvWebSocketHandle() = default;
    virtual ~CYvWebSocketHandle() = default; // after waitThreadDone
    CYvWebSocketHandle(const CYvWebSocketHandle &) = delete;
    CYvWebSocketHandle &operator=(const CYvWebSocketHandle &) = delete;

    virtual bool init(); // listens as the settings say
    virtual void start();
    virtual void run(); // the I/O thread
    virtual bool stop();
    virtual bool isRunning();
    void waitThreadDone();

protected:
    virtual void onOpen(connection_hdl hdl);
    virtual void onClose(connection_hdl hdl);
    virtual void onMessage(connection_hdl hdl, message_ptr msg);
    virtual void procMessage(const action &a);
    void procMessage(); // the message thread

    void sendMsg(connection_hdl hdl, const std::string &strMsg); // an empty one isn't sent
    // Bytes sent to the client that it hasn't read. Whoever sends unasked looks here first.
    size_t unreadBytes(connection_hdl hdl);

    std::list<std::shared_ptr<CYvWebSocketConnInfo>> m_connections; // the service's, oldest first
    std::mutex m_connection_lock;

private:
    void SetUpEndpoint();
    void TurnAwayWithoutDescriptors(connection_hdl hdl);
    void Queue(const action &event);
    bool NextAction(action &event);
    void ResumeReading();
    bool AnswerPing(connection_hdl hdl, const std::string &payload);
    std::error_code Send(connection_hdl hdl, websocketpp::frame::opcode::value opcode,
                         const std::string &payload);

    std::queue<action> m_actions;
    size_t m_waiting = 0; // bytes in the queue
    std::mutex m_action_lock;
    std::condition_variable m_action_cond;
    CWebSocketServer m_WebSocketServer;
    // Those that nobody reads from. A connection lives only as long as something is under way on
    // it, or somebody holds it.
    std::vector<CWebSocketServer::connection_ptr> m_paused;
    WebSocketThreadPtr m_ioThread;
    WebSocketThreadPtr m_procThread;
};

// Each service defines it once: makes its handler, which the caller then owns.
void GetWebSocketProcHandle(CYvWebSocketHandle *&pHandle);

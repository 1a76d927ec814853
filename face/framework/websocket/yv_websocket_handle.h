#pragma once

#include "face/framework/websocket/yv_websocket_types.h"

#include <boost/shared_ptr.hpp>
#include <boost/thread/thread.hpp>
#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <queue>
#include <string>
#include <vector>

using WebSocketThreadPtr = boost::shared_ptr<boost::thread>;

// The base of a service's request handler. Its I/O thread talks to the clients and queues what they
// do; its message thread hands that to procMessage, which the service overrides. Clients take
// turns, and each one's actions keep their order. sendMsg answers, from any thread.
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
    // With more than one, procMessage runs for as many clients at once, but only once for each.
    virtual int messageThreads() const { return 1; }
    virtual void onOpen(connection_hdl hdl);
    virtual void onClose(connection_hdl hdl);
    virtual void onMessage(connection_hdl hdl, message_ptr msg);
    virtual void procMessage(const action &a);
    void procMessage(); // a message thread

    void sendMsg(connection_hdl hdl, const std::string &strMsg); // an empty one isn't sent
    // Bytes sent to the client that it hasn't read. Whoever sends unasked looks here first.
    size_t unreadBytes(connection_hdl hdl);

    std::list<std::shared_ptr<CYvWebSocketConnInfo>> m_connections; // the service's, oldest first
    std::mutex m_connection_lock;

private:
    void SetUpEndpoint();
    void TurnAwayWithoutDescriptors(connection_hdl hdl);
    void Queue(const action &event);
    void EndTurn(const connection_hdl &hdl);
    bool NextAction(action &event);
    void ResumeReading();
    bool AnswerPing(connection_hdl hdl, const std::string &payload);
    std::error_code Send(connection_hdl hdl, websocketpp::frame::opcode::value opcode,
                         const std::string &payload);

    // By client. The one that is being done keeps its place until it is.
    std::map<connection_hdl, std::queue<action>, std::owner_less<connection_hdl>> m_actions;
    std::queue<connection_hdl> m_turns; // clients with actions, except those being served
    size_t m_waiting = 0;               // bytes of all actions
    std::mutex m_action_lock;
    std::condition_variable m_action_cond;
    CWebSocketServer m_WebSocketServer;
    // Those that nobody reads from. A connection lives only as long as something is under way on
    // it, or somebody holds it.
    std::vector<CWebSocketServer::connection_ptr> m_paused;
    std::vector<WebSocketThreadPtr> m_threads; // for I/O, then for messages
};

// Each service defines it once: makes its handler, which the caller then owns.
void GetWebSocketProcHandle(CYvWebSocketHandle *&pHandle);

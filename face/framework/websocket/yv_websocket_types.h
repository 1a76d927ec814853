#pragma once

#include <atomic>
#include <memory>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

// What one client keeps waiting, in bytes. Each connection has one.
struct ClientLoad
{
    size_t requests = 0; // guarded, like the next, by the lock of the queue
    bool isPaused = false;
    // Replies that the client hasn't read. Each takes itself off when the library lets it go.
    const std::shared_ptr<std::atomic<size_t>> replies = std::make_shared<std::atomic<size_t>>(0);
};

struct WebSocketConfig : websocketpp::config::asio
{
    using connection_base = ClientLoad;
};

using CWebSocketServer = websocketpp::server<WebSocketConfig>;
using websocketpp::connection_hdl;
using message_ptr = CWebSocketServer::message_ptr;

enum action_type : int
{
    ACTION_NONE = 0,
    ACTION_SUBSCRIBE = 1,   // a connection was opened
    ACTION_UNSUBSCRIBE = 2, // and closed
    ACTION_MESSAGE = 3,
};

// Something that a client did.
struct action
{
    action() = default;
    action(action_type t, connection_hdl h, message_ptr m = {}) : type(t), hdl(h), msg(m) {}

    action_type type = ACTION_NONE;
    connection_hdl hdl;
    message_ptr msg; // of messages only
};

// An open connection, as a service records it.
class CYvWebSocketConnInfo
{
public:
    CYvWebSocketConnInfo() = default;
    explicit CYvWebSocketConnInfo(connection_hdl hdl) : m_hdl(hdl) {}
    virtual ~CYvWebSocketConnInfo() = default;

    connection_hdl m_hdl;
};

// Whether two handles mean one connection. That holds when it is long gone, too.
inline bool IsSameConnection(const connection_hdl &a, const connection_hdl &b)
{
    return !a.owner_before(b) && !b.owner_before(a);
}

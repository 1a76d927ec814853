#pragma once

#include "face/framework/websocket/client_connection.h"

#include <memory>
#include <websocketpp/server.hpp>

struct WebSocketConfig : websocketpp::config::asio
{
    struct transport_type : websocketpp::transport::asio::endpoint<transport_config>
    {
        using transport_con_type = ClientConnection;
    };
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

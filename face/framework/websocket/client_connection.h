#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <utility>
#include <vector>
#include <websocketpp/config/asio_no_tls.hpp>

// The library's connection to a client, which also tells what passes over it and lets the service
// decide when more is read. Everything but `unread` belongs to the I/O thread.
class ClientConnection
    : public websocketpp::transport::asio::connection<websocketpp::config::asio::transport_config>
{
    using Base =
        websocketpp::transport::asio::connection<websocketpp::config::asio::transport_config>;

public:
    using Base::Base;

    // What a service that keeps an account wants to know; it sets them once the connection is open.
    std::function<bool()> mayRead; // asked before each part is read
    std::function<void(size_t)> onRead;
    std::function<void()> onWritten;

    // Once it may be read after all.
    void Resume()
    {
        if (const auto read = std::exchange(m_postponed, nullptr))
            read();
    }

    // Bytes of replies that the client hasn't taken. Each takes itself off when the library lets it
    // go.
    const std::shared_ptr<std::atomic<size_t>> unread = std::make_shared<std::atomic<size_t>>(0);
    size_t parts = 0; // of replies that it has taken so far
    bool isWatchedForReading = false, isWatchedForLeaving = false;
    size_t unfinished = 0; // bytes of a message whose end hasn't come
    std::chrono::steady_clock::time_point lastRead;

protected:
    // The library calls these by name. They hide its own.
    using Base::async_write;

    void async_read_at_least(size_t least, char *buffer, size_t size,
                             websocketpp::transport::read_handler handler)
    {
        m_postponed = [=] {
            Base::async_read_at_least(least, buffer, size,
                                      [this, handler](const std::error_code &error, size_t read) {
                                          if (onRead)
                                              onRead(read);
                                          handler(error, read);
                                      });
        };
        if (!mayRead || mayRead())
            Resume();
    }

    // In parts, which show whether the client takes any.
    void async_write(const std::vector<websocketpp::transport::buffer> &replies,
                     websocketpp::transport::write_handler handler)
    {
        WriteFrom(replies, 0, 0, handler);
    }

private:
    void WriteFrom(const std::vector<websocketpp::transport::buffer> &replies, size_t next,
                   size_t offset, const websocketpp::transport::write_handler &handler)
    {
        constexpr size_t kPart = 65536;
        std::vector<websocketpp::transport::buffer> part;
        for (size_t room = kPart; next < replies.size() && room > 0;) {
            const size_t size = std::min(replies[next].len - offset, room);
            part.emplace_back(replies[next].buf + offset, size);
            room -= size;
            offset += size;
            if (offset == replies[next].len) {
                ++next;
                offset = 0;
            }
        }
        Base::async_write(part, [=, &replies](const std::error_code &error) {
            ++parts;
            if (!error && next < replies.size())
                return WriteFrom(replies, next, offset, handler);
            handler(error);
            if (onWritten)
                onWritten();
        });
    }

    std::function<void()> m_postponed; // a read that waits until it is allowed
};

#pragma once

#include <arpa/inet.h>
#include <cstring>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

// A websocket client that does only what it is told: it can stop reading, or send half a message.
class RawClient
{
public:
    static constexpr int kPatience = 60000; // ms; machines that run tests are busy
    static constexpr int kText = 1, kBinary = 2, kClose = 8, kPing = 9, kPong = 10;
    static constexpr int kBeginning = 0x81, kEnd = 0; // of a text in two parts

    struct Frame
    {
        int opcode = -1; // -1: the connection is closed
        std::string payload;
    };

    // What a request ends with, now and before RFC 6455.
    static constexpr auto kKey = "Sec-WebSocket-Key: MDEyMzQ1Njc4OWFiY2RlZg==\r\n"
                                 "Sec-WebSocket-Version: 13\r\n\r\n";
    static constexpr auto kOldKeys = "Sec-WebSocket-Key1: 4 @1  46546xW%0l 1 5\r\n"
                                     "Sec-WebSocket-Key2: 12998 5 Y3 1  .P00\r\n\r\n^n:ds[4U";

    explicit RawClient(int port, const std::string &keys = kKey)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int on = 1;
        setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (connect(m_socket, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0)
            throw std::runtime_error("no server");
        SendRaw("GET / HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\n"
                "Connection: Upgrade\r\n" +
                keys);
        std::string answer;
        while (answer.find("\r\n\r\n") == answer.npos) {
            const std::string part = Read(1);
            if (part.empty())
                break; // turned away
            answer += part;
        }
        m_isOpen = answer.find(" 101 ") != answer.npos;
    }
    ~RawClient() { close(m_socket); }
    RawClient(const RawClient &) = delete;
    RawClient &operator=(const RawClient &) = delete;

    bool IsOpen() const { return m_isOpen; }

    // False when the server doesn't take it within the time.
    bool Send(const std::string &payload, int opcode = kText, int timeoutMs = kPatience)
    {
        std::string frame(1, char(0x80 ^ opcode));
        const size_t size = payload.size();
        const int lengthBytes = size < 126 ? 0 : size < 65536 ? 2 : 8;
        frame += char(0x80 | (lengthBytes == 0 ? int(size) : lengthBytes == 2 ? 126 : 127));
        for (int i = lengthBytes - 1; i >= 0; --i)
            frame += char(size >> (8 * i));
        frame.append(4, '\0'); // a mask that changes nothing
        return SendRaw(frame + payload, timeoutMs);
    }
    bool SendRaw(const std::string &data, int timeoutMs = kPatience)
    {
        for (size_t done = 0; done < data.size();) {
            pollfd ready{m_socket, POLLOUT, 0};
            if (poll(&ready, 1, timeoutMs) != 1)
                return false;
            const ssize_t part =
                send(m_socket, data.data() + done, data.size() - done, MSG_NOSIGNAL | MSG_DONTWAIT);
            if (part < 0)
                return false;
            done += size_t(part);
        }
        return true;
    }

    Frame Receive()
    {
        std::string head = Read(2);
        if (head.size() != 2)
            return {};
        size_t size = head[1] & 127;
        if (size > 125) {
            const std::string length = Read(size == 126 ? 2 : 8);
            size = 0;
            for (const char c : length)
                size = size << 8 | static_cast<unsigned char>(c);
        }
        std::string payload = Read(size);
        if (payload.size() != size)
            return {};
        return {head[0] & 15, std::move(payload)};
    }

private:
    std::string Read(size_t size)
    {
        std::string data(size, '\0');
        size_t done = 0;
        while (done < size) {
            pollfd ready{m_socket, POLLIN, 0};
            if (poll(&ready, 1, kPatience) != 1)
                throw std::runtime_error("no answer");
            const ssize_t part = recv(m_socket, data.data() + done, size - done, 0);
            if (part <= 0)
                break;
            done += size_t(part);
        }
        data.resize(done);
        return data;
    }

    const int m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    bool m_isOpen = false;
};

// A port that nobody listens on.
inline int FreePort()
{
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(probe, reinterpret_cast<sockaddr *>(&address), size);
    getsockname(probe, reinterpret_cast<sockaddr *>(&address), &size);
    close(probe);
    return ntohs(address.sin_port);
}

#pragma once
// A very small HTTP client: sends what it is given and shows what comes back, byte for byte.

#include "base/types.hpp"

#include <arpa/inet.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

namespace zorv {

class Client {
public:
    explicit Client(u16 port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const timeval limit{10, 0}; // a test that hangs says less than one that fails
        ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        connected_ = ::connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    }
    ~Client() { ::close(socket_); }
    Client(const Client&) = delete;

    bool is_connected() const { return connected_; }
    void send(const std::string& text) const {
        (void)!::send(socket_, text.data(), text.size(), MSG_NOSIGNAL);
    }
    /// Some bytes; none at the end.
    std::string receive() const {
        std::string bytes(65536, '\0');
        bytes.resize(std::max<ssize_t>(0, ::recv(socket_, bytes.data(), bytes.size(), 0)));
        return bytes;
    }
    std::string receive_until(std::string_view end) const {
        std::string text;
        while (text.find(end) == text.npos) {
            const std::string more = receive();
            if (more.empty()) break;
            text += more;
        }
        return text;
    }
    std::string receive_all() const {
        std::string text;
        for (std::string more; !(more = receive()).empty();) text += more;
        return text;
    }

private:
    int socket_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    bool connected_ = false;
};

/// One request on a connection of its own.
inline std::string ask(u16 port, const std::string& request_line, const std::string& headers = "",
                       const std::string& body = "") {
    Client client(port);
    client.send(request_line + " HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\nContent-Length: " +
                std::to_string(body.size()) + "\r\n" + headers + "\r\n" + body);
    return client.receive_all();
}

constexpr const char* open_telemetry =
    "GET /ws/telemetry HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\n"
    "Upgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";

} // namespace zorv

#pragma once
// Speaks HTTP and WebSocket on 127.0.0.1. One thread does all reading and sending, sixteen more run the
// handlers, because those wait for disks and devices.

#include "base/result.hpp"
#include "desktop/http/site.hpp"
#include "live/telemetry_feed.hpp"

#include <functional>
#include <memory>

namespace zorv {

class Server {
public:
    Server(Site site, TelemetryFeed& telemetry);
    ~Server(); // stops and waits

    /// Whether a port could be had just now, or the system's reason.
    static Result<void, std::string> check_port(u16 port);

    /// The port, which the system chooses for 0, or the system's reason.
    Result<u16, std::string> listen(u16 port);
    /// `on_signal` is called when the user or the system asks the program to end (SIGINT, SIGTERM, SIGHUP).
    void start(std::function<void(int signal)> on_signal);
    /// Running answers still go out, for two seconds at most. Callable from any thread, any number of times.
    void stop();
    void wait();

    struct Core; // keeps the network library out of this header

private:
    std::unique_ptr<Core> core_;
};

} // namespace zorv

#pragma once
// Some instruments send back all that they get. That is no playing: heard as such it would be sent again, and
// so on for ever.

#include "base/types.hpp"

#include <chrono>
#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace zorv {

/// Safe for all threads.
class Echoes {
public:
    /// Before the message goes out: it may be back at once.
    void expect(const std::string& port, std::span<const u8> message);
    /// Whether this came back; true once for each message that was sent.
    bool take(const std::string& port, std::span<const u8> message);

private:
    using Clock = std::chrono::steady_clock;
    struct Sent {
        Clock::time_point time;
        std::string port;
        std::vector<u8> message;
    };

    void forget_old();

    std::mutex mutex_;
    std::deque<Sent> sent_;
};

} // namespace zorv

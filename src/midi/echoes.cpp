/*
 * Remembers for 50 ms what was sent to a port and strikes off one entry, the oldest that matches,
 * for each copy that comes back.
 */
#include "midi/echoes.hpp"

#include <algorithm>

namespace zorv {

void Echoes::expect(const std::string& port, std::span<const u8> message) {
    std::lock_guard lock(mutex_);
    forget_old();
    sent_.push_back({Clock::now(), port, {message.begin(), message.end()}});
}

bool Echoes::take(const std::string& port, std::span<const u8> message) {
    std::lock_guard lock(mutex_);
    forget_old();
    const auto sent = std::ranges::find_if(sent_, [&](const Sent& sent) {
        return sent.port == port && std::ranges::equal(sent.message, message);
    });
    if (sent == sent_.end()) return false;
    sent_.erase(sent);
    return true;
}

// The caller holds the lock. Entries are stamped and appended under it, so the oldest stands first
// and the loop may stop at the first young one.
void Echoes::forget_old() {
    constexpr std::chrono::milliseconds longest_way(50); // a key struck anew by hand comes later
    while (!sent_.empty() && Clock::now() - sent_.front().time > longest_way) sent_.pop_front();
}

} // namespace zorv

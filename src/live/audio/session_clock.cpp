#include "live/audio/session_clock.hpp"

#include <algorithm>

namespace zorv {

f64 SessionClock::computer_ms() const {
    return std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start_).count();
}

f64 SessionClock::now_ms() const {
    const f64 now = std::min(computer_ms() + lead_ms_, limit_ms_.load());
    f64 latest = latest_ms_;
    while (latest < now && !latest_ms_.compare_exchange_weak(latest, now)) {
    }
    return std::max(latest, now);
}

void SessionClock::follow(int frames, u32 sample_rate) {
    const f64 now = now_ms(), buffer = frames * 1000.0 / sample_rate;
    if (!is_following_) played_ms_ = now;
    is_following_ = true;
    // Devices ask early and late, and several times at once: only the mean counts.
    lead_ms_ = now - computer_ms() + (played_ms_ - now) / 16;
    played_ms_ += buffer;
    limit_ms_ = played_ms_ + buffer; // a device that hangs holds the session
}

void SessionClock::run_free() {
    lead_ms_ = now_ms() - computer_ms();
    limit_ms_ = std::numeric_limits<f64>::infinity();
    is_following_ = false;
}

} // namespace zorv

#pragma once
// The time that sessions run by. While a device plays it follows the sound, because every device's second is
// a little longer or shorter than the computer's; else it follows the computer. It never goes back or jumps.

#include "base/types.hpp"

#include <atomic>
#include <chrono>
#include <limits>

namespace zorv {

class SessionClock {
public:
    f64 now_ms() const;

    /// The device asks for its next frames. Called by the audio thread.
    void follow(int frames, u32 sample_rate);
    /// The device has stopped, or will soon.
    void run_free();

private:
    f64 computer_ms() const;

    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::atomic<f64> lead_ms_ = 0; // over the computer's time
    std::atomic<f64> limit_ms_ = std::numeric_limits<f64>::infinity();
    mutable std::atomic<f64> latest_ms_ = 0;

    std::atomic<bool> is_following_ = false;
    f64 played_ms_ = 0; // of the audio thread
};

} // namespace zorv

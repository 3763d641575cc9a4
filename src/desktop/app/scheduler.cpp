#include "desktop/app/scheduler.hpp"

#include "base/threads.hpp"

namespace zorv {

namespace {

constexpr auto frame_time = std::chrono::milliseconds(16);

void run(AppState& state) {
    auto next = std::chrono::steady_clock::now();
    while (!state.is_stopping()) {
        state.telemetry.publish();
        next =
            std::max(next + frame_time, std::chrono::steady_clock::now()); // a late frame is not made up for
        std::this_thread::sleep_until(next);
    }
}

} // namespace

Scheduler::Scheduler(AppState& state) : thread_(start_thread("zorv-scheduler", [&state] { run(state); })) {}

} // namespace zorv

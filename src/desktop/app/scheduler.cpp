#include "desktop/app/scheduler.hpp"

#include "base/threads.hpp"

namespace zorv {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

/// True once in a while.
class Every {
public:
    explicit Every(Clock::duration interval) : interval_(interval) {}
    bool operator()() {
        const auto now = Clock::now();
        if (now - last_ < interval_) return false;
        last_ = now;
        return true;
    }

private:
    Clock::duration interval_;
    Clock::time_point last_ = Clock::now();
};

void run(AppState& state) {
    Every frame(16ms);
    while (!state.is_stopping()) {
        if (frame()) state.telemetry.publish();
        std::this_thread::sleep_for(2ms);
    }
}

} // namespace

Scheduler::Scheduler(AppState& state) : thread_(start_thread("zorv-scheduler", [&state] { run(state); })) {}

} // namespace zorv

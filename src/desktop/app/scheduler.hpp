#pragma once
// The thread that makes everything live move.

#include <thread>

namespace zorv {

class AppState;

class Scheduler {
public:
    explicit Scheduler(AppState& state);
    /// The state must be shutting down.
    ~Scheduler() { thread_.join(); }

private:
    std::thread thread_;
};

} // namespace zorv

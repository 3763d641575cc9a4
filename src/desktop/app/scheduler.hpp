#pragma once
// The thread that makes everything live move.

#include "desktop/app/state.hpp"

#include <thread>

namespace zorv {

class Scheduler {
public:
    explicit Scheduler(AppState& state);
    /// The state must be shutting down.
    ~Scheduler() { thread_.join(); }

private:
    std::thread thread_;
};

} // namespace zorv

#pragma once
// The thread that makes everything live move.

#include <thread>

namespace zorv {

class LiveState;

class Scheduler {
public:
    explicit Scheduler(LiveState& state);
    ~Scheduler();

private:
    LiveState& state_;
    std::thread thread_;
};

} // namespace zorv

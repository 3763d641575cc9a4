#pragma once
// The thread that makes everything live move.

#include <thread>

namespace zorv {

class AppState;

class Scheduler {
public:
    explicit Scheduler(AppState& state);
    ~Scheduler();

private:
    AppState& state_;
    std::thread thread_;
};

} // namespace zorv

#pragma once
// What all threads and handlers of the running program share. main owns it; everybody else borrows it and has
// ended before it goes.

#include "desktop/api/telemetry.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/contents.hpp"
#include "desktop/http/telemetry_feed.hpp"

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace zorv {

class AppState {
public:
    /// `mode` is "desktop" or "server".
    AppState(DataPaths paths, std::string mode, Contents contents);

    const DataPaths paths;
    const std::string mode;
    Repository& store;
    const Courses courses;
    const SongShelf shelf;
    ActiveAccount active_account;
    TelemetryFeed telemetry;

    /// The time that sessions run by.
    f64 clock_ms() const;
    TelemetryFrame telemetry_frame() const;

    /// Begins the orderly end of the program. Callable from any thread; only the first call counts.
    void shut_down();
    bool is_stopping() const { return stopping_; }
    /// `call` is made once, by the thread that shuts down; at once if that has happened already.
    void on_shut_down(std::function<void()> call);

private:
    const std::unique_ptr<Repository> store_;
    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::atomic<bool> stopping_ = false;
    std::mutex mutex_; // guards the next line
    std::vector<std::function<void()>> shut_down_calls_;
};

} // namespace zorv

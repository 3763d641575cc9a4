#include "desktop/app/state.hpp"

namespace zorv {

AppState::AppState(DataPaths paths, std::string mode, Contents contents)
    : paths(std::move(paths)), mode(std::move(mode)), store(*contents.store),
      courses(std::move(contents.courses)), shelf(std::move(contents.shelf)),
      telemetry([this] { return json::compact(telemetry_frame()); }), store_(std::move(contents.store)) {
    const auto accounts = store.list_accounts();
    if (accounts && !accounts->empty()) active_account.select(accounts->front().id);
}

f64 AppState::clock_ms() const {
    return std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start_).count();
}

TelemetryFrame AppState::telemetry_frame() const {
    TelemetryFrame frame;
    frame.server_time_ms = clock_ms();
    return frame;
}

void AppState::shut_down() {
    std::vector<std::function<void()>> calls;
    {
        std::lock_guard lock(mutex_);
        if (stopping_.exchange(true)) return;
        calls.swap(shut_down_calls_);
    }
    for (const auto& call : calls) call();
}

void AppState::on_shut_down(std::function<void()> call) {
    {
        std::lock_guard lock(mutex_);
        if (!stopping_) return shut_down_calls_.push_back(std::move(call));
    }
    call();
}

} // namespace zorv

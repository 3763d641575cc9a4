#include "desktop/app/state.hpp"

#include "db/repository.hpp"
#include "desktop/app/sound_settings.hpp"
#include "live/audio/host.hpp"
#include "live/session_slot.hpp"
#include "progress/active_account.hpp"
#include "progress/contents.hpp"
#include "progress/takes.hpp"

namespace zorv {

namespace {

/// Older versions kept the guitar's monitor off, and its gate so low that it never closed. Once an account.
void renew_monitor_settings(Repository& store, const std::string& account_id) {
    constexpr std::string_view gate = "noise_gate_db";
    const auto settings = store.get_settings(account_id);
    if (!settings || settings->extra_json[monitor_is_renewed].boolean() == true) return;
    (void)store.change_settings(account_id, [&](AccountSettings& row) {
        json::Object& extra = row.extra_json.make_object();
        extra["guitar_monitor_enabled"] = true;
        if (row.extra_json[gate].number().value_or(0) <= -65) extra[std::string(gate)] = -54.0;
        extra[std::string(monitor_is_renewed)] = true;
    });
}

} // namespace

AppState::AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
                   std::shared_ptr<MidiDevices> midi)
    : mode(std::move(mode)), live(std::move(audio), std::move(midi)),
      progress(std::move(paths), std::move(contents)) {
    const auto accounts = progress.store.list_accounts();
    if (!accounts || accounts->empty()) return;
    if (!live.audio.is_headless())
        for (const Account& account : *accounts) renew_monitor_settings(progress.store, account.id);
    progress.active_account.select(accounts->front().id);
    apply_account_settings(*this, accounts->front().id);
}

void AppState::shut_down() {
    std::vector<std::function<void()>> calls;
    {
        std::lock_guard lock(mutex_);
        if (std::exchange(is_down_, true)) return;
        calls.swap(shut_down_calls_);
    }
    live.stop();
    for (const auto& call : calls) call();
    progress.takes.save_rest();
    replace_session(live, nullptr); // or an instrument on a cable would hold its last notes
}

void AppState::on_shut_down(std::function<void()> call) {
    {
        std::lock_guard lock(mutex_);
        if (!is_down_) return shut_down_calls_.push_back(std::move(call));
    }
    call();
}

} // namespace zorv

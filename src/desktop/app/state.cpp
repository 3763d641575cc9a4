#include "desktop/app/state.hpp"

#include "base/log.hpp"
#include "desktop/app/sound_settings.hpp"

#include <fmt/ranges.h>

namespace zorv {

namespace {

void connect_keyboards(MidiManager& midi) {
    const auto names = midi.auto_connect_inputs();
    if (!names)
        log::warn(log_target, "MIDI auto-connect on startup failed ({}); falling back to Virtual QWERTY",
                  names.error().text());
    else if (names->empty())
        log::info(
            log_target,
            "No physical MIDI inputs detected at startup; watching for hot-plug (Virtual QWERTY active)");
    else
        log::info(log_target, "Auto-connected physical MIDI inputs on startup: {}", *names);
}

/// Older versions kept the guitar's monitor off, and its gate so low that it never closed. Once an account.
void renew_monitor_settings(Repository& store, const std::string& account_id) {
    constexpr std::string_view done = "v051_guitar_monitor_migrated", gate = "noise_gate_db";
    const auto settings = store.get_settings(account_id);
    if (!settings || settings->extra_json[done].boolean() == true) return;
    (void)store.change_settings(account_id, [&](AccountSettings& row) {
        json::Object& extra = row.extra_json.make_object();
        extra["guitar_monitor_enabled"] = true;
        if (row.extra_json[gate].number().value_or(0) <= -65) extra[std::string(gate)] = -54.0;
        extra[std::string(done)] = true;
    });
}

} // namespace

AppState::AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
                   std::shared_ptr<MidiDevices> midi)
    : paths(std::move(paths)), mode(std::move(mode)), store(*contents.store),
      courses(std::move(contents.courses)), shelf(std::move(contents.shelf)), audio(*audio),
      midi(std::move(midi)), metronome(this->audio), music(this->audio), takes(this->paths.recordings_dir()),
      telemetry([this] { return json::compact(telemetry_frame()); }), strings(*this),
      audio_(std::move(audio)), store_(std::move(contents.store)),
      guitar_input(
          {this->audio.devices(), [this](auto samples, bool live) { return strings.hear(samples, live); }}) {
    this->audio.attach_monitor_input(guitar_input.monitor(), output_rate);
    connect_keyboards(this->midi);
    const auto accounts = store.list_accounts();
    if (!accounts || accounts->empty()) return;
    if (!this->audio.is_headless())
        for (const Account& account : *accounts) renew_monitor_settings(store, account.id);
    active_account.select(accounts->front().id);
    apply_account_settings(*this, accounts->front().id);
}

void AppState::shut_down() {
    std::vector<std::function<void()>> calls;
    {
        std::lock_guard lock(mutex_);
        if (stopping_.exchange(true)) return;
        calls.swap(shut_down_calls_);
    }
    for (const auto& call : calls) call();
    replace_session(*this, nullptr); // or an instrument on a cable would hold its last notes
}

void AppState::on_shut_down(std::function<void()> call) {
    {
        std::lock_guard lock(mutex_);
        if (!stopping_) return shut_down_calls_.push_back(std::move(call));
    }
    call();
}

} // namespace zorv

#include "desktop/app/state.hpp"

#include "base/log.hpp"
#include "desktop/api/telemetry.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/ambient_player.hpp"
#include "desktop/app/contents.hpp"
#include "desktop/app/live_input.hpp"
#include "desktop/app/metronome.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/sound_settings.hpp"
#include "desktop/app/strings.hpp"
#include "desktop/app/takes.hpp"
#include "desktop/audio/guitar_input.hpp"
#include "desktop/http/telemetry_feed.hpp"
#include "midi/manager.hpp"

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

struct AppState::Parts {
    Parts(AppState& state, const Path& recordings, Contents contents, std::unique_ptr<AudioHost> host,
          std::shared_ptr<MidiDevices> devices)
        : courses(std::move(contents.courses)), shelf(std::move(contents.shelf)), midi(std::move(devices)),
          audio(std::move(host)), metronome(*audio), music(*audio), takes(recordings),
          telemetry([&state] { return json::compact(state.telemetry_frame()); },
                    [this] { midi.wake_listener(); }),
          strings(state), store(std::move(contents.store)) {}

    const Courses courses;
    const SongShelf shelf;
    ActiveAccount active_account;
    MidiManager midi;
    SessionSlot session;
    LiveInput input;
    const std::unique_ptr<AudioHost> audio; // before the parts that play through it
    Metronome metronome;
    AmbientPlayer music;
    Takes takes;
    TelemetryFeed telemetry;
    Strings strings;
    const std::unique_ptr<Repository> store; // closed first, because a device may hang
};

AppState::AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
                   std::shared_ptr<MidiDevices> midi)
    : parts_(std::make_unique<Parts>(*this, paths.recordings_dir(), std::move(contents), std::move(audio),
                                     std::move(midi))),
      paths(std::move(paths)), mode(std::move(mode)), store(*parts_->store), courses(parts_->courses),
      shelf(parts_->shelf), active_account(parts_->active_account), audio(*parts_->audio), midi(parts_->midi),
      session(parts_->session), input(parts_->input), metronome(parts_->metronome), music(parts_->music),
      takes(parts_->takes), telemetry(parts_->telemetry), strings(parts_->strings),
      guitar_input_(std::make_unique<GuitarInput>(GuitarInput::Setup{
          this->audio.devices(), [this](auto samples, bool live) { return strings.hear(samples, live); }})),
      guitar_input(*guitar_input_) {
    this->audio.attach_monitor_input(guitar_input.monitor(), output_rate);
    connect_keyboards(this->midi);
    const auto accounts = store.list_accounts();
    if (!accounts || accounts->empty()) return;
    if (!this->audio.is_headless())
        for (const Account& account : *accounts) renew_monitor_settings(store, account.id);
    active_account.select(accounts->front().id);
    apply_account_settings(*this, accounts->front().id);
}

AppState::~AppState() = default;

f64 AppState::clock_ms() const { return audio.clock_ms(); }
void AppState::wake_scheduler() { midi.wake_listener(); }

void AppState::shut_down() {
    std::vector<std::function<void()>> calls;
    {
        std::lock_guard lock(mutex_);
        if (stopping_.exchange(true)) return;
        calls.swap(shut_down_calls_);
    }
    wake_scheduler();
    for (const auto& call : calls) call();
    takes.save_rest();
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

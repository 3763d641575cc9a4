#pragma once
// What all threads and handlers of the running program share. main owns it; everybody else borrows it and has
// ended before it goes.

#include "desktop/api/telemetry.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/ambient_player.hpp"
#include "desktop/app/contents.hpp"
#include "desktop/app/live_input.hpp"
#include "desktop/app/metronome.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/strings.hpp"
#include "desktop/app/takes.hpp"
#include "desktop/audio/guitar_input.hpp"
#include "desktop/audio/host.hpp"
#include "desktop/http/telemetry_feed.hpp"
#include "midi/manager.hpp"

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace zorv {

constexpr std::string_view log_target = "zorv_desktop::state";

class AppState {
public:
    /// `mode` is "desktop" or "server". Works from the start as the active account wishes.
    AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
             std::shared_ptr<MidiDevices> midi = system_midi_devices());

    const DataPaths paths;
    const std::string mode;
    Repository& store;
    const Courses courses;
    const SongShelf shelf;
    ActiveAccount active_account;
    AudioHost& audio;
    MidiManager midi;
    SessionSlot session;
    LiveInput input;
    Metronome metronome;
    AmbientPlayer music;
    Takes takes;
    TelemetryFeed telemetry;
    Strings strings;

    /// The time that sessions run by.
    f64 clock_ms() const { return audio.clock_ms(); }
    TelemetryFrame telemetry_frame();

    /// Begins the orderly end of the program. Callable from any thread; only the first call counts.
    void shut_down();
    bool is_stopping() const { return stopping_; }
    /// `call` is made once, by the thread that shuts down; at once if that has happened already.
    void on_shut_down(std::function<void()> call);

private:
    const std::unique_ptr<AudioHost> audio_;
    const std::unique_ptr<Repository> store_; // closed first, because a device may hang
    std::atomic<bool> stopping_ = false;
    std::mutex mutex_; // guards the next line
    std::vector<std::function<void()>> shut_down_calls_;

public:
    GuitarInput guitar_input; // its sound goes to `strings`, and so to all of the above: it ends first
};

} // namespace zorv

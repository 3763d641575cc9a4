#pragma once
// What all threads and handlers of the running program share. main owns it; everybody else borrows it and has
// ended before it goes. The parts are only named here: a file includes the headers of those that it uses.

#include "base/types.hpp"
#include "desktop/app/paths.hpp"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace zorv {

class ActiveAccount;
class AmbientPlayer;
class AudioHost;
class Courses;
class GuitarInput;
class LiveInput;
class Metronome;
class MidiDevices;
class MidiManager;
class Repository;
class SessionSlot;
class SongShelf;
class Strings;
class Takes;
class TelemetryFeed;
struct Contents;
struct TelemetryFrame;

constexpr std::string_view log_target = "zorv_desktop::state";

class AppState {
    struct Parts;
    const std::unique_ptr<Parts> parts_;

public:
    /// `mode` is "desktop" or "server". Works from the start as the active account wishes.
    AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
             std::shared_ptr<MidiDevices> midi);
    ~AppState();

    // Each part has locks of its own. Who holds one takes only those of a later line, and waits for a device
    // or the store in the first line only:
    //   1. the turns in which settings are applied and takes are recorded (`static` in their functions)
    //   2. telemetry, while a frame is written
    //   3. session
    //   4. metronome, music
    //   5. all others, which take none but their own
    const DataPaths paths;
    const std::string mode;
    Repository& store;
    const Courses& courses;
    const SongShelf& shelf;
    ActiveAccount& active_account;
    AudioHost& audio;
    MidiManager& midi;
    SessionSlot& session;
    LiveInput& input;
    Metronome& metronome;
    AmbientPlayer& music;
    Takes& takes;
    TelemetryFeed& telemetry;
    Strings& strings;

    /// The time that sessions run by.
    f64 clock_ms() const;
    TelemetryFrame telemetry_frame();

    /// The scheduler sleeps while nothing sounds and nobody looks. Whoever changes that wakes it; after each
    /// request that may change something the router does.
    void wake_scheduler();

    /// Begins the orderly end of the program. Callable from any thread; only the first call counts.
    void shut_down();
    bool is_stopping() const { return stopping_; }
    /// `call` is made once, by the thread that shuts down; at once if that has happened already.
    void on_shut_down(std::function<void()> call);

private:
    std::atomic<bool> stopping_ = false;
    std::mutex mutex_; // guards the next line
    std::vector<std::function<void()>> shut_down_calls_;
    // Its sound goes to `strings`, and so to all of the above: it ends first.
    const std::unique_ptr<GuitarInput> guitar_input_;

public:
    GuitarInput& guitar_input;
};

} // namespace zorv

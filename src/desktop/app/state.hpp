#pragma once
// The running program: live playing on one floor, the learner's record on the other, and its end. main owns
// it; everybody else borrows it, or one of its floors, and has ended before it goes.

#include "live/state.hpp"
#include "progress/state.hpp"

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace zorv {

class AppState {
public:
    /// `mode` is "desktop" or "server". Works from the start as the active account wishes.
    AppState(DataPaths paths, std::string mode, Contents contents, std::unique_ptr<AudioHost> audio,
             std::shared_ptr<MidiDevices> midi);

    // Each part has locks of its own. Who holds one takes only those of a later line, and waits for a device
    // or the store in the first line only:
    //   1. the turns in which settings are applied (`static` in their function) and sessions end
    //      (SessionSlot::ending)
    //   2. telemetry, while a frame is written
    //   3. session
    //   4. metronome, music
    //   5. all others, which take none but their own
    const std::string mode;
    LiveState live;
    ProgressState progress; // closed first, because a device may hang

    /// Begins the orderly end of the program. Callable from any thread; only the first call counts.
    void shut_down();
    /// `call` is made once, by the thread that shuts down; at once if that has happened already.
    void on_shut_down(std::function<void()> call);

private:
    std::mutex mutex_; // guards all below
    bool is_down_ = false;
    std::vector<std::function<void()>> shut_down_calls_;
};

} // namespace zorv

#include "live/scheduler.hpp"

#include "base/threads.hpp"
#include "live/ambient_player.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/live_input.hpp"
#include "live/metronome.hpp"
#include "live/session_slot.hpp"
#include "live/state.hpp"
#include "live/strings.hpp"
#include "live/telemetry_feed.hpp"
#include "midi/manager.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr f64 frame_ms = 16, session_step_ms = 2;
constexpr f64 longest_sleep_ms = 1000; // what forgot to wake the scheduler is late, not lost
constexpr f64 longest_step_ms = 250;   // after the machine hung, a learner goes on where they were

struct Moved {
    bool practising{}, playing{};
    f64 click_ms{}; // when the metronome is due
};

Moved move_session_on(LiveState& state, f64 now_ms, f64 elapsed_ms) {
    return state.session.with([&](LiveSession* live) -> Moved {
        // First, so that a lesson that begins finds the drum channel as it should be.
        const f64 click_ms = state.metronome.tick(now_ms, !live || live->free_play);
        if (!live) return {false, false, click_ms};
        SessionEvents due;
        const bool has_strings = live->instrument != InstrumentKind::Piano;
        live->session.expect_latency(state.input.latency_ms + (has_strings ? string_latency_ms : 0));
        live->advance(std::min(elapsed_ms, longest_step_ms), due);
        sound(state, *live, due);
        return {true, live->is_playing() && !live->session.finished(), click_ms};
    });
}

void hear_keyboards(LiveState& state) {
    while (const auto input = state.midi.next_input()) hear(state, *input);
}

struct Next {
    f64 pass_ms; // a key that is struck before then is heard at once
    bool playing;
};
Next pass(LiveState& state, f64 now_ms, f64 elapsed_ms) {
    const auto [practising, playing, click_ms] = move_session_on(state, now_ms, elapsed_ms);
    const f64 music_ms = state.music.tick(now_ms, practising);
    hear_keyboards(state);
    const bool live = practising || state.telemetry.has_listeners();
    if (live || state.guitar_input.device()) state.audio.stay_ready(); // a guitar is heard unannounced
    const f64 rest_ms = playing ? session_step_ms : live ? frame_ms : longest_sleep_ms;
    return {std::min({click_ms, music_ms, now_ms + rest_ms}), playing};
}

void run(LiveState& state) {
    f64 last_ms = state.clock_ms(), next_frame_ms = last_ms;
    while (!state.is_stopping()) {
        const f64 now_ms = state.clock_ms();
        const auto [next_ms, playing] = pass(state, now_ms, now_ms - std::exchange(last_ms, now_ms));
        if (now_ms >= next_frame_ms) {
            state.telemetry.publish();
            next_frame_ms = std::max(next_frame_ms + frame_ms, now_ms);
        }
        const std::chrono::duration<f64, std::milli> rest(std::max(next_ms - state.clock_ms(), 0.0));
        state.midi.wait_for_input(std::chrono::duration_cast<std::chrono::nanoseconds>(rest));
        if (!playing) last_ms = state.clock_ms(); // what "play" has just started begins at its beginning
    }
}

} // namespace

Scheduler::Scheduler(LiveState& state)
    : state_(state), thread_(start_thread("zorv-scheduler", [&state] { run(state); })) {}

Scheduler::~Scheduler() {
    state_.stop(); // else it would run for ever
    thread_.join();
}

} // namespace zorv

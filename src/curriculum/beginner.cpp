#include "curriculum/beginner.hpp"

#include "curriculum/lesson_rules.hpp"
#include "engine/simulated_player.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr f64 beside_the_beat_ms = 60, thinking_ms = 400;
constexpr int keys_to_a_slip = 20;

class Beginner {
public:
    Beginner(const SongScore& score, const design::Variant& set, PracticeMode mode)
        : session_(score, config(mode)) {
        session_.set_free_regions(free_regions(set, score));
    }

    std::optional<SessionSummary> play_in_time() {
        struct Press {
            f64 time{};
            u8 key{};
            bool down{};
        };
        std::vector<Press> presses;
        f64 offset = beside_the_beat_ms;
        for (const Strike& strike : strikes(session_.note_results())) {
            const u8 key = next_key(strike.pitch);
            const f64 start = strike.time_ms + (offset = -offset);
            presses.push_back({start, key, true});
            presses.push_back({start + 0.9 * strike.duration_ms, key, false});
        }
        std::ranges::stable_sort(presses, {}, &Press::time);
        for (const Press& press : presses) {
            wait(press.time - session_.playhead_ms());
            touch(press.key, press.down);
        }
        wait(session_.duration_ms() - session_.playhead_ms() + 1000);
        return result();
    }

    std::optional<SessionSummary> play_when_waited_for() {
        const std::size_t most_steps = 10 * (session_.note_results().size() + 100);
        for (std::size_t step = 0; step < most_steps && !session_.finished(); ++step) {
            wait(thinking_ms);
            if (!session_.waiting()) continue;
            for (const u8 key : session_.status().waiting_pitches)
                if (const u8 pressed = next_key(key); pressed != key) {
                    touch(pressed, true);
                    touch(pressed, false);
                }
            const auto keys = session_.status().waiting_pitches;
            for (const u8 key : keys) touch(key, true);
            wait(thinking_ms);
            for (const u8 key : keys) touch(key, false);
        }
        return result();
    }

private:
    static SessionConfig config(PracticeMode mode) {
        SessionConfig config;
        config.mode = mode;
        config.pass_threshold_pct = 70;
        return config;
    }

    u8 next_key(u8 wanted) { return ++keys_ % keys_to_a_slip == 0 ? wanted + 1 : wanted; }

    void wait(f64 ms) {
        if (ms > 0) session_.advance(ms, heard_);
        heard_.clear();
    }

    void touch(u8 key, bool down) {
        session_.handle_input(
            {.pitch_midi = key, .velocity = static_cast<u8>(down ? 80 : 0), .is_note_on = down});
    }

    std::optional<SessionSummary> result() const {
        return session_.finished() ? std::optional(session_.summary()) : std::nullopt;
    }

    PracticeSession session_;
    SessionEvents heard_;
    int keys_ = 0;
};

} // namespace

std::optional<SessionSummary> play_as_beginner(const SongScore& score, const design::Variant& set,
                                               PracticeMode mode) {
    Beginner beginner(score, set, mode);
    return mode == PracticeMode::WaitForNotes ? beginner.play_when_waited_for() : beginner.play_in_time();
}

} // namespace zorv

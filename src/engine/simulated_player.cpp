/*
 * Plays practice sessions without a person, by turns moving the session's clock and handing it key
 * events. play replays given events, play_through presses the keys of the score with random
 * lateness and slips, and play_freely first plans all touches in wall time and then performs them.
 * Both of the latter take their keys from strikes, and their seed makes a run repeatable.
 * complaint_of_pianists uses play_freely to find out whether a score can be got through.
 */
#include "engine/simulated_player.hpp"

#include "engine/session_rules.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <tuple>

namespace zorv {

namespace {

// Callers think in score time but advance takes wall time, so the remaining distance is converted
// at the session's tempo.
void wait_for(PracticeSession& session, f64 time_ms) {
    session.advance(session.tempo().on_wall(time_ms - session.playhead_ms()).ms);
}

// Remembers when each pressed key is to go up. Nothing rises by itself: release_until has to be
// called before time is moved past those moments.
class Player {
public:
    explicit Player(PracticeSession& session) : session_(session) {}

    void wait_until(f64 time_ms) { wait_for(session_, time_ms); }
    void press(u8 pitch, u8 velocity, f64 release_at_ms) {
        // A key still down goes up first, so that the session sees a new press.
        if (down_.erase(pitch)) send(pitch, 0);
        send(pitch, velocity);
        down_[pitch] = release_at_ms;
    }
    void release_until(f64 time_ms) {
        while (!down_.empty()) {
            // The map is ordered by pitch, so the earliest release has to be searched for.
            const auto next = std::ranges::min_element(down_, {}, [](const auto& key) { return key.second; });
            const auto [pitch, release_at_ms] = *next;
            if (release_at_ms > time_ms) return;
            wait_until(release_at_ms);
            send(pitch, 0);
            down_.erase(pitch);
        }
    }

private:
    void send(u8 pitch, u8 velocity) {
        session_.handle_input({.timestamp_ms = std::max(session_.playhead_ms(), 0.0),
                               .pitch_midi = pitch,
                               .velocity = velocity,
                               .is_note_on = velocity > 0});
    }

    PracticeSession& session_;
    std::map<u8, f64> down_; // and when to let go
};

} // namespace

// Notes of one pitch in one step are a single key press, held for the longest of them: 500 and
// 1000 ms become one strike of 1000. The notes of a step must stand next to each other, as only
// the strikes since the step began are searched.
std::vector<Strike> strikes(const std::vector<NoteResult>& notes) {
    std::vector<Strike> strikes;
    u64 first = 0; // of the step
    for (const NoteResult& note : notes) {
        if (!strikes.empty() && strikes.back().step != note.step) first = strikes.size();
        const auto same_key =
            std::ranges::find(strikes.begin() + first, strikes.end(), note.pitch, &Strike::pitch);
        if (same_key == strikes.end())
            strikes.push_back({note.time_ms, note.duration_ms, note.pitch, note.velocity, note.step});
        else
            same_key->duration_ms = std::max(same_key->duration_ms, note.duration_ms);
    }
    return strikes;
}

void play(PracticeSession& session, std::vector<PlayedInputEvent> events) {
    std::ranges::sort(events, {},
                      [](const PlayedInputEvent& event) { // keys go up before they are struck again
                          return std::tuple(event.timestamp_ms, event.is_note_on, event.pitch_midi);
                      });
    for (const PlayedInputEvent& event : events) {
        wait_for(session, event.timestamp_ms);
        session.handle_input(event);
    }
    wait_for(session, session.duration_ms() + 1);
}

void play_through(PracticeSession& session, const PlayerHabits& habits, u64 seed) {
    std::mt19937_64 random(seed);
    // A normal distribution needs a spread above zero, so a player without any gets a tiny one.
    std::normal_distribution<f64> lateness(habits.late_ms, std::max(habits.spread_ms, 1e-9));
    std::bernoulli_distribution slips(habits.wrong_share);
    Player player(session);
    const std::vector<Strike> keys = strikes(session.note_results());
    for (auto key = keys.begin(); key != keys.end();) {
        const f64 time_ms = key->time_ms;
        const f64 press_ms = time_ms + lateness(random);
        // Stops at whichever comes first, since an early press must not wait for releases due
        // after it.
        player.release_until(std::min(time_ms, press_ms));
        player.wait_until(press_ms);
        if (slips(random)) player.press(key->pitch + 1, key->velocity, press_ms + rules::short_press_ms);
        // The whole chord shares one lateness. Letting go at 0.9 of the length, 450 of 500 ms,
        // leaves a gap before the same key comes again.
        for (const u32 step = key->step; key != keys.end() && key->step == step; ++key)
            player.press(key->pitch, key->velocity, press_ms + 0.9 * key->duration_ms);
    }
    player.release_until(session.duration_ms());
    player.wait_until(session.duration_ms() + 1);
}

namespace {

struct Touch { // of a key
    f64 at_ms{};
    u8 pitch{}, velocity{}; // 0: it goes up
    bool pedal{};
};

/// What fingers and foot do, in wall time from the first bar on.
std::vector<Touch> touches_of(const std::vector<Strike>& keys, f64 tempo_factor, const PianistHabits& habits,
                              u64 seed) {
    constexpr f64 breath_ms = 7000, pedal_ms = 2000, uneven_ms = 8, least_ms = 20;
    constexpr u8 middle_c = 60;
    std::mt19937_64 random(seed);
    std::normal_distribution<f64> uneven(0, uneven_ms);
    std::vector<Touch> touches;
    std::map<u8, u64> releases; // the last of each key, in `touches`
    f64 now_ms = 0, written_ms = 0;
    for (auto key = keys.begin(); key != keys.end();) {
        const auto end =
            std::find_if(key, keys.end(), [&](const Strike& other) { return other.step != key->step; });
        // Speed swings with the position in the score: tempo 0.7 with rubato 0.2 runs between 0.56
        // and 0.84. Rubato has to stay below 1, or time would stop or run backwards.
        const f64 breath = std::sin(2 * std::numbers::pi * key->time_ms / breath_ms);
        const f64 speed = tempo_factor * habits.tempo * (1 + habits.rubato * breath);
        const bool changes_pedal = std::floor(key->time_ms / pedal_ms) != std::floor(written_ms / pedal_ms);
        now_ms += (key->time_ms - written_ms) / speed;
        written_ms = key->time_ms;

        const f64 next_ms = end == keys.end() ? habits.rolled_ms : (end->time_ms - written_ms) / speed;
        // The roll takes at most 0.7 of the time to the next step, so it is over before that
        // begins. Four keys, 150 ms wanted and 200 ms to go: 140 / 3, about 47 ms between keys.
        const f64 roll_ms = std::min(habits.rolled_ms, 0.7 * next_ms) / std::max<f64>(end - key - 1, 1);
        for (f64 at_ms = now_ms; key != end; ++key, at_ms += roll_ms) {
            const f64 down_ms = at_ms + uneven(random) + (key->pitch < middle_c ? 0 : habits.hands_apart_ms);
            const f64 held_ms = std::max(habits.held_share * key->duration_ms / speed, least_ms);
            // A key held beyond its next strike is let go 1 ms before it: planned up at 1100 and
            // struck again at 1000, it rises at 999.
            if (const auto last = releases.find(key->pitch); last != releases.end())
                touches[last->second].at_ms = std::min(touches[last->second].at_ms, down_ms - 1);
            // The release is pushed second, hence the + 1. An index is kept because the vector may
            // move its elements as it grows.
            releases[key->pitch] = touches.size() + 1;
            touches.push_back({down_ms, key->pitch, key->velocity, habits.pedal && !changes_pedal});
            touches.push_back({down_ms + held_ms, key->pitch, 0, habits.pedal});
        }
    }
    // Rolled chords, separated hands and long holds overlap, so touches were not added in order of
    // time.
    std::ranges::stable_sort(touches, {}, &Touch::at_ms);
    return touches;
}

} // namespace

void play_freely(PracticeSession& session, const PianistHabits& habits, u64 seed) {
    const f64 tempo_factor = session.config().tempo_factor;
    session.advance(session.count_in_ms() / tempo_factor);
    f64 now_ms = 0;
    for (const Touch& touch : touches_of(strikes(session.note_results()), tempo_factor, habits, seed)) {
        session.advance(touch.at_ms - now_ms);
        // The first touch may fall before zero. After one at -5 this stays 0, so a touch at 10
        // waits 10 ms and not 15.
        now_ms = std::max(now_ms, touch.at_ms);
        session.handle_input({.timestamp_ms = std::max(session.playhead_ms(), 0.0),
                              .pitch_midi = touch.pitch,
                              .velocity = touch.velocity,
                              .is_note_on = touch.velocity > 0,
                              .sustain_down = touch.pedal});
    }
    session.advance((session.duration_ms() + 1) / tempo_factor);
}

std::optional<std::string> complaint_of_pianists(const std::shared_ptr<const SongScore>& score) {
    constexpr std::pair<std::string_view, PianistHabits> pianists[]{
        {"a fast one", {.tempo = 1.3, .hands_apart_ms = 30}},
        {"a slow one", {.tempo = 0.7, .rubato = 0.2, .hands_apart_ms = -60}},
        {"a harpsichordist", {.rubato = 0.1, .rolled_ms = 150, .hands_apart_ms = 60, .held_share = 0.3}},
        {"a romantic", {.tempo = 0.9, .rubato = 0.2, .rolled_ms = 120, .held_share = 1.1, .pedal = true}},
    };
    if (score->instrument != InstrumentKind::Piano) return {};
    for (const bool free_pace : {false, true})
        for (const auto& [who, habits] : pianists) {
            PracticeSession session(
                score, {.mode = PracticeMode::WaitForNotes, .count_in_bars = 0, .free_pace = free_pace});
            play_freely(session, habits, 1);
            // More than one wrong key in 20 notes is a complaint: 200 notes allow 10. Multiplying
            // avoids the rounding of an integer division.
            if (!session.finished() || session.wrong_notes() * 20 > session.note_results().size())
                return fmt::format("{} {} with {} keys called wrong", who,
                                   session.finished() ? "gets through" : "is stuck", session.wrong_notes());
        }
    return {};
}

} // namespace zorv

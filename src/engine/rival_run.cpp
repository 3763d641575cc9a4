/*
 * Plays a score as an opponent with given habits would. `Rival` sets its chances once from the
 * piece's difficulty and the form of the day, then turns each note into a press and a release, or
 * into nothing when it is missed. `simulate_run` feeds it the notes in order of time and puts the
 * touches through a `PracticeSession`, which supplies the summary and the measures. All chance
 * comes from one seeded `Dice`, so adding, dropping or moving a draw changes every draw after it.
 */
#include "engine/rival_run.hpp"

#include "base/dice.hpp"
#include "base/numbers.hpp"
#include "engine/piece_difficulty.hpp"
#include "engine/session_rules.hpp"
#include "engine/simulated_player.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zorv {

namespace {

constexpr f64 form_spread = 150; // rating points from one day to the next
constexpr f64 most_failures = 0.6;
constexpr f64 earliest_ms = -170; // before the first beat, still within its reach
constexpr int jump = 6;           // semitones, from which on it is hard to hit the key
constexpr u8 lowest_key = 21, highest_key = 108;
constexpr SessionConfig conditions{.metronome_enabled = false, .accompaniment_enabled = false};

f64 standard_normal(Dice& dice) {
    // Kept off 0, where the logarithm is infinite; the lower bound also limits a result to about
    // 6.4 deviations.
    const f64 distance = std::clamp(dice.unit(), 1e-9, 0.999999999);
    const f64 angle = 2 * std::numbers::pi * dice.unit();
    return std::cos(angle) * std::sqrt(-2 * std::log(distance));
}

/// How loosely a player of this form plays what is this hard: 1 at its own level.
f64 looseness(f64 difficulty, f64 form, f64 halved_by) { return std::exp2((difficulty - form) / halved_by); }

class Rival {
public:
    Rival(const SongScore& score, const Opponent& habits, u64 seed) : habits_(habits), dice_(seed) {
        const PieceDifficulty piece = piece_difficulty(score);
        const f64 form = habits.rating_mu + form_spread * standard_normal(dice_);
        // A piece 260 points above the form doubles the errors, one 260 below halves them; the
        // timing spread takes 377 points to double.
        const f64 errors = std::clamp(looseness(piece.pitch, form, 260), 0.05, 6.0);
        spread_ms_ = habits.timing_sigma_ms * std::clamp(looseness(piece.rhythm, form, 377), 0.12, 3.5);
        miss_chance_ = std::min(habits.miss_rate * errors, most_failures);
        slip_chance_ = habits.error_rate * errors;
    }

    /// A note on its way from the score to the fingers. Each chance is drawn in its turn: see base/dice.hpp.
    void play(const NoteEvent& note) {
        // Measured from the chord's first note, so a quick run of notes cannot stretch one chord
        // on and on. The whole chord shares one lateness.
        if (std::abs(note.start_ms - chord_ms_) <= rules::chord_width_ms) {
            ++place_in_chord_;
        } else {
            late_ms_ = spread_ms_ * standard_normal(dice_);
            chord_ms_ = note.start_ms;
            place_in_chord_ = 0;
        }
        // Asked before a miss can return, so that a missed note still counts as the hand's last
        // place. The limit comes after the doubling.
        const f64 slip_chance = std::min(leaps_to(note) ? 2 * slip_chance_ : slip_chance_, most_failures);
        if (dice_.unit() < miss_chance_) return;
        u8 key = note.pitch_midi;
        if (dice_.unit() < slip_chance)
            key = static_cast<u8>(
                std::clamp<int>(key + (dice_.word() >> 63 ? -1 : 1), lowest_key, highest_key));
        // Nothing for the first note of a chord; with a roll of 10 ms the third comes 10 to 24 ms
        // later.
        const f64 rolled_ms = place_in_chord_ * habits_.chord_roll_ms * dice_.real_closed(0.5, 1.2);
        const f64 held = dice_.real_closed(0.82, 1.0);
        const f64 velocity = note.velocity + habits_.velocity_sigma * standard_normal(dice_);

        const f64 on_ms = std::max(note.start_ms + late_ms_ + rolled_ms, earliest_ms);
        const f64 off_ms = on_ms + held * std::max(note.duration_ms, 40.0);
        touches.push_back({.timestamp_ms = on_ms,
                           .pitch_midi = key,
                           .velocity = static_cast<u8>(std::clamp(std::round(velocity), 24.0, 127.0)),
                           .is_note_on = true});
        // Releases the key that was really struck, which after a slip is the neighbour.
        touches.push_back({.timestamp_ms = off_ms, .pitch_midi = key});
    }

    std::vector<PlayedInputEvent> touches;

private:
    bool leaps_to(const NoteEvent& note) {
        const bool is_left = note.hand == Hand::Left || (note.hand != Hand::Right && note.pitch_midi < 60);
        const auto last = std::exchange(last_keys_[is_left], note.pitch_midi);
        // A hand's first note has nothing to leap from.
        return last && std::abs(*last - note.pitch_midi) >= jump;
    }

    const Opponent& habits_;
    Dice dice_;
    f64 spread_ms_{}, miss_chance_{}, slip_chance_{};
    f64 chord_ms_ = -1000, late_ms_ = 0;
    int place_in_chord_ = 0;
    std::optional<u8> last_keys_[2]; // of the right hand and of the left
};

} // namespace

f64 RivalRun::progress(f64 playhead_ms) const {
    // Needs the times sorted, and counts a press exactly at the playhead. With no presses at all
    // the progress is 0.
    const auto heard = std::ranges::upper_bound(played_at_ms, playhead_ms) - played_at_ms.begin();
    return static_cast<f64>(heard) / std::max<f64>(played_at_ms.size(), 1);
}

RivalRun simulate_run(const SongScore& score, const Opponent& opponent, u64 seed) {
    Rival rival(score, opponent, seed);
    for (const NoteEvent* note : notes_in_time(score))
        if (is_to_play(score, *note, HandFilter::Both)) rival.play(*note);

    RivalRun run;
    // Read before the touches are moved into the session below.
    for (const PlayedInputEvent& touch : rival.touches)
        if (touch.is_note_on) run.played_at_ms.push_back(touch.timestamp_ms);
    // Each chord has its own lateness, so a late one can be struck after its successor.
    std::ranges::sort(run.played_at_ms);

    const std::shared_ptr<const SongScore> borrowed(std::shared_ptr<void>(),
                                                    &score); // the session ends before the score does
    PracticeSession session(borrowed, conditions);
    play(session, std::move(rival.touches));
    run.summary = session.summary();
    run.measures = session.duel_measures();
    return run;
}

} // namespace zorv

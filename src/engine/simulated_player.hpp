#pragma once
// Plays a session as a person would: to find out what a learner of given skill, or a rival, gets for a piece.

#include "engine/session.hpp"

namespace zorv {

/// A key that goes down.
struct Strike {
    f64 time_ms{};
    f64 duration_ms{};
    u8 pitch{};
    u8 velocity{};
    u32 step{}; // as in NoteResult
};

/// What the fingers do for these notes. A key that hands or voices share within a step is struck once, and
/// held for the longest of them.
std::vector<Strike> strikes(const std::vector<NoteResult>& notes);

/// Plays this in time, whatever the order of the list, and goes on past the end of the piece.
void play(PracticeSession& session, std::vector<PlayedInputEvent> events);

struct PlayerHabits {
    f64 late_ms = 0;     // on average
    f64 spread_ms = 0;   // standard deviation
    f64 wrong_share = 0; // how often a wrong key comes before the right ones
};

/// Plays from where the session stands to its end. The same seed plays the same.
void play_through(PracticeSession& session, const PlayerHabits& habits, u64 seed);

} // namespace zorv

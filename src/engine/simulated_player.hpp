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

/// Of a pianist who keeps no time but their own.
struct PianistHabits {
    f64 tempo = 1;          // of the session's
    f64 rubato = 0;         // 0.2: hurries and lingers by 20 %
    f64 rolled_ms = 0;      // from the first key of a chord to its last
    f64 hands_apart_ms = 0; // how long the right hand comes after the left
    f64 held_share = 0.9;   // of a note's length: 0.3 is staccato, 1.1 legato
    bool pedal = false;
};

/// Plays all the right keys in their order, from the beginning to the end.
void play_freely(PracticeSession& session, const PianistHabits& habits, u64 seed);

/// What happens to pianists of all kinds while a practice waits for them: the first who is stuck, or is told
/// of more than 5 wrong keys in 100, none of which was. Nothing when all get through.
std::optional<std::string> complaint_of_pianists(const std::shared_ptr<const SongScore>& score);

} // namespace zorv

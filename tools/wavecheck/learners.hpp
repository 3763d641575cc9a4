#pragma once
// Learners who practise without end: how each wave goes for them, by the program's own rules.

#include "compose/wave.hpp"

namespace zorv::wavecheck {

/// What is special about a learner.
enum class Habit : u8 {
    Steady,
    Moody,
    Improving,
    Leaping,      // improves as fast, but all at once every 30 waves
    Returning,    // has been away every 50 waves, and forgotten much
    OffBeat,      // is fine with notes and hopeless with rhythm
    WeakSpots,    // misses half of some notes, and practises nothing else
    AbsentMinded, // now and then plays nothing, then gives up after a few notes
};
JSON_ENUM(Habit, "steady", "moody", "improving", "by leaps", "returning", "off beat", "weak spots", "absent")

struct Learner {
    InstrumentKind instrument{};
    std::string_view since{};
    std::size_t lessons{}; // done, along the trail
    Habit habit{};
};
constexpr Habit usual_habits[] = {Habit::Steady, Habit::Moody, Habit::Improving};
constexpr Habit odd_habits[] = {Habit::Leaping, Habit::Returning, Habit::OffBeat, Habit::WeakSpots,
                                Habit::AbsentMinded};
/// Newcomers, after two months and after a year, on all instruments.
std::vector<Learner> learners_with(std::span<const Habit> habits);
/// A steady one who has come this far.
Learner learner_at(InstrumentKind instrument, f64 rating);

struct PlayedWave {
    WaveInfoDto info;
    ComposedPiece piece;
    f64 accuracy_pct{};
    bool passed{};
    bool tried = true; // played to the end
};
std::vector<PlayedWave> practise(const Learner& learner, u32 waves, u64 seed);

} // namespace zorv::wavecheck

#pragma once
// Learners who practise without end: how each wave goes for them, by the program's own rules.

#include "compose/wave.hpp"

namespace zorv::wavecheck {

enum class Mood : u8 { Steady, Moody, Improving };
JSON_ENUM(Mood, "steady", "moody", "improving")

struct Learner {
    InstrumentKind instrument{};
    std::string_view since{};
    std::size_t lessons{}; // done, along the trail
    Mood mood{};
};
/// Newcomers, after two months and after a year, on all instruments and in all moods.
std::vector<Learner> all_learners();
/// A steady one who has come this far.
Learner learner_at(InstrumentKind instrument, f64 rating);

struct PlayedWave {
    WaveInfoDto info;
    ComposedPiece piece;
    f64 accuracy_pct{};
    bool passed{};
};
std::vector<PlayedWave> practise(const Learner& learner, u32 waves, u64 seed);

} // namespace zorv::wavecheck

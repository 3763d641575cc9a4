#pragma once
// What endless practice knows about a learner on one instrument: whether they read better than they keep
// time, which notes they keep missing, and what they have heard. It is stored with every finished wave.

#include "compose/piece.hpp"
#include "engine/piece_difficulty.hpp"
#include "engine/session.hpp"

namespace zorv {

struct WeakPitch {
    u8 midi{};
    f64 weight{}; // share of misses, fading; 0.15 to 1
    bool operator==(const WeakPitch&) const = default;
};
JSON_RECORD(WeakPitch, KEY(midi), KEY(weight))

/// How a wave went.
struct WaveEvidence {
    struct Tally {
        u8 pitch{};
        u32 notes{}, misses{};
    };
    f64 pitch_accuracy{}; // percent; whether the right notes came, at whatever time
    std::optional<f64> rhythm_accuracy{};
    f64 overall_accuracy{};
    std::vector<Tally> tallies{};
};
WaveEvidence evidence_of(const PracticeSession& session);
/// Of a wave of which nothing else is known.
WaveEvidence evidence_of(f64 accuracy_pct);

struct LearnerState {
    f64 pitch_offset{}, rhythm_offset{}; // what to add to the rating
    u32 pitch_evidence{}, rhythm_evidence{};
    std::vector<f64> recent{}; // accuracies of the last 8 waves, oldest first, as all lists here
    bool last_was_stretch{};
    std::vector<WeakPitch> weak_pitches{}; // at most 8, the weakest first
    std::vector<u64> fingerprints{};       // at most 400
    std::vector<PracticeStyle> styles{};   // at most 6

    /// The pieces of which 85 % succeed. They are easier than the learner is good.
    PieceDifficulty at_ease(f64 rating) const;
    /// How accurately they are likely to play such a piece, in percent.
    f64 expected_accuracy(f64 rating, PieceDifficulty difficulty) const;
    /// The difficulty is that of the piece as it was played.
    void record(f64 rating, PieceDifficulty difficulty, const WaveEvidence& evidence);
    void remember(std::span<const u64> heard, PracticeStyle style, bool was_stretch);
    bool operator==(const LearnerState&) const = default;
};
JSON_RECORD(LearnerState, KEY(pitch_offset, Dflt), KEY(rhythm_offset, Dflt), KEY(pitch_evidence, Dflt),
            KEY(rhythm_evidence, Dflt), KEY(recent, Dflt), KEY(last_was_stretch, Dflt),
            KEY(weak_pitches, Dflt), KEY(fingerprints, Dflt), KEY(styles, Dflt))

} // namespace zorv

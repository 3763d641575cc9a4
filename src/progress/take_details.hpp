#pragma once
// What the store keeps of a take beside the columns of its row. Whoever writes or reads it does so through
// these records: json::parse_member(attempt.breakdown_json, &TakeDetails::passed). Older takes may lack a
// member, or hold another kind of value.

#include "compose/duel_setup.hpp"
#include "compose/learner.hpp"
#include "db/records.hpp"
#include "perform/activity.hpp"

namespace zorv {

/// Of every take. The store makes columns of most of it: see AttemptOutcome.
struct TakeDetails {
    f64 avg_offset_ms{};
    HandFilter hand_filter{};
    bool passed{};
    PracticeMode practice_mode{};
    u8 stars{};
    f64 tempo_factor = 1;
    bool used_sustain_pedal{};
    std::vector<MeasureStat> weak_measures{};
};
JSON_RECORD(TakeDetails, KEY(avg_offset_ms), KEY(hand_filter), KEY(passed), KEY(practice_mode), KEY(stars),
            KEY(tempo_factor), KEY(used_sustain_pedal), KEY(weak_measures))

/// A duel that can be raced again, with the points at every step.
struct StoredGhost {
    u32 total{};
    f64 step_ms{};
    std::vector<u32> scores;
    DuelRecipe recipe;
};
JSON_RECORD(StoredGhost, KEY(total), KEY(step_ms), KEY(scores), KEY(recipe))

/// Of a session.
struct SessionDetails {
    std::vector<u64> fingerprints{}; // of the motifs of a composed piece
    std::optional<StoredGhost> ghost{};
    std::optional<LearnerState> learner{}; // as a wave of endless practice left it
    std::optional<std::vector<PartProgress>> parts{};
    i64 played_ms{};
    std::optional<MatchOutcome> rival_outcome{};
    std::optional<u64> variant{}; // the set of a designed lesson
};
JSON_RECORD(SessionDetails, KEY(fingerprints), KEY(ghost), KEY(learner), KEY(parts), KEY(played_ms),
            KEY(rival_outcome), KEY(variant))

/// Of a challenge that the interface ran by itself.
struct ChallengeDetails {
    f64 avg_reaction_ms{};
    std::string challenge_format;
    InstrumentKind requested_instrument{};
};
JSON_RECORD(ChallengeDetails, KEY(avg_reaction_ms), KEY(challenge_format), KEY(requested_instrument))

/// The program played and the learner listened: that is no result.
inline bool is_demo(const AttemptOutcome& take) {
    return take.practice_mode == json::name(PracticeMode::DemoListen);
}

} // namespace zorv

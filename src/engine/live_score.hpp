#pragma once
// The points game that runs along while a learner plays: judgements, combo, multiplier, and their curve.

#include "engine/leniency.hpp"
#include "engine/note_result.hpp"

#include <span>

namespace zorv {

enum class Judgement : u8 { Perfect, Great, Good, Miss };
JSON_ENUM(Judgement, "perfect", "great", "good", "miss")

struct JudgedNote {
    u32 note_id{};
    u8 pitch{};
    f64 at_ms{};   // when it was played, or its miss became certain
    f64 note_ms{}; // when it was due
    Judgement judgement{};

    bool operator==(const JudgedNote&) const = default;
};
JSON_RECORD(JudgedNote, KEY(note_id), KEY(pitch), KEY(at_ms), KEY(note_ms), KEY(judgement))

struct LiveScore {
    u32 score{};
    u32 combo{};
    u32 best_combo{};
    u32 multiplier = 1;
    u32 perfect{};
    u32 great{};
    u32 good{};
    u32 miss{};
    std::vector<JudgedNote> recent; // the last 24 within two and a half seconds, oldest first

    bool operator==(const LiveScore&) const = default;
};
JSON_RECORD(LiveScore, KEY(score), KEY(combo), KEY(best_combo), KEY(multiplier), KEY(perfect), KEY(great),
            KEY(good), KEY(miss), KEY(recent))

/// The points after every `step_ms` from 0 on; the last value is the final total.
struct ScoreTimeline {
    u32 total{};
    u64 step_ms = 500;
    std::vector<u32> scores;

    bool operator==(const ScoreTimeline&) const = default;
};

struct PointRules {
    Leniency leniency;
    bool waits = false;     // a note found after wrong ones is at best good
    bool free_pace = false; // every note found is perfect
};

/// The graded notes as the points game sees them, in the order of the score.
std::vector<JudgedNote> judge(std::span<const NoteResult> notes, const PointRules& rules);
/// Adds one judged note to score, combo and counts.
void count(LiveScore& score, Judgement judgement);
LiveScore live_score(std::span<const JudgedNote> notes, f64 now_ms);
ScoreTimeline score_timeline(std::span<const JudgedNote> notes, f64 duration_ms);

} // namespace zorv

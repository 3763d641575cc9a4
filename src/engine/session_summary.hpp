#pragma once
// What a run was worth: percentages, stars, the bars to practise again, experience and coins.

#include "engine/note_result.hpp"

#include <span>

namespace zorv {

struct MeasureStat {
    u32 measure_number{};
    f64 start_ms{};
    f64 end_ms{};
    f64 accuracy_pct{};

    bool operator==(const MeasureStat&) const = default;
};
JSON_RECORD(MeasureStat, KEY(measure_number), KEY(start_ms), KEY(end_ms), KEY(accuracy_pct))

struct SessionSummary {
    u64 total_target_notes{};
    u64 notes_perfect{};
    u64 notes_good{};
    u64 notes_early_late{};
    u64 notes_missed{};
    u64 notes_wrong{};
    f64 accuracy_pct{};
    f64 timing_score_pct{};
    f64 duration_score_pct{};
    f64 dynamics_score_pct{};
    u32 total_score{};
    u8 stars{};
    bool passed{};
    f64 avg_offset_ms{};
    u32 max_combo{};
    u32 current_combo{};
    std::vector<MeasureStat> weak_measures{};
    u32 xp_earned{};
    u32 coins_earned{};

    u64 hits() const { return notes_perfect + notes_good + notes_early_late; }
    bool operator==(const SessionSummary&) const = default;
};
JSON_RECORD(SessionSummary, KEY(total_target_notes), KEY(notes_perfect), KEY(notes_good),
            KEY(notes_early_late), KEY(notes_missed), KEY(notes_wrong), KEY(accuracy_pct),
            KEY(timing_score_pct), KEY(duration_score_pct), KEY(dynamics_score_pct), KEY(total_score),
            KEY(stars), KEY(passed), KEY(avg_offset_ms), KEY(max_combo), KEY(current_combo),
            KEY(weak_measures), KEY(xp_earned), KEY(coins_earned))

/// What the notes alone don't tell about a run.
struct RunTotals {
    PracticeMode mode = PracticeMode::Continuous;
    f64 tempo_factor = 1.0;
    f64 pass_threshold_pct = 75.0;
    u64 wrong_notes{};
    u32 max_combo{};
    u32 current_combo{};
    f64 now_ms{}; // up to when a note that was never released has sounded
};

SessionSummary summarise(std::span<const NoteResult> notes, std::span<const MeasureMarker> bars,
                         const RunTotals& run);

/// The bars with notes to play whose accuracy is below 70 percent.
std::vector<MeasureStat> weak_measures(std::span<const NoteResult> notes,
                                       std::span<const MeasureMarker> bars);

/// What two players are compared by, each from 0 to 1.
struct DuelMeasures {
    f64 accuracy{};
    f64 timing{};
    f64 streak{};
    f64 clean_bars{}; // share of the bars with notes that were played without a miss

    bool operator==(const DuelMeasures&) const = default;
};

DuelMeasures duel_measures(const SessionSummary& summary, std::span<const NoteResult> notes,
                           std::span<const MeasureMarker> bars);

} // namespace zorv

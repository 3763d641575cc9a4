/*
 * Turns the graded notes of a run into percentages, points, stars, experience and coins. summarise
 * goes through the notes once; only hits add to its sums, while the percentages divide by all
 * notes, so a miss pulls each of them down. reward comes last because it reads the accuracy and
 * hits already in the summary. weak_measures and duel_measures find a bar's notes by binary search
 * and so need the notes in order of time.
 */
#include "engine/session_summary.hpp"

#include "base/numbers.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

constexpr f64 weak_below_pct = 70;
constexpr f64 held_matters_from_ms = 350; // shorter notes are over before anyone could hold them right

/// Falls from `best` at the start of a grade's window by `loss` at its end.
f64 fading(f64 best, f64 loss, f64 distance_ms, f64 from_ms, f64 to_ms) {
    return best - loss * std::clamp((distance_ms - from_ms) / (to_ms - from_ms), 0.0, 1.0);
}

// The grade picks the curve, the distance only the place on it. The curves join: Perfect ends at
// 0.88 where Good begins, Good at 0.68 where the rest begin. A Good note 77.5 ms off is halfway
// through its window: 0.88 - 0.2 * 0.5 = 0.78.
f64 timing_quality(const NoteResult& note) {
    const f64 distance_ms = std::abs(note.offset_ms.value_or(0));
    switch (note.grade) {
    case NoteGrade::Perfect: return fading(1, 0.12, distance_ms, 0, rules::perfect_ms);
    case NoteGrade::Good: return fading(0.88, 0.2, distance_ms, rules::perfect_ms, rules::good_ms);
    default: return fading(0.68, 0.28, distance_ms, rules::good_ms, rules::match_window_ms);
    }
}

f64 duration_quality(const NoteResult& note, f64 now_ms) {
    if (note.duration_ms < held_matters_from_ms || !note.played_at_ms) return 1;
    // A key not yet released counts as held until now, but at least for the written length, so a
    // note still sounding isn't marked as cut short.
    const f64 released_ms =
        note.released_at_ms.value_or(std::max(now_ms, *note.played_at_ms + note.duration_ms));
    // Held for 300 of 500 ms is 0.6 and gives 0.6 / 0.75 = 0.8. From 0.75 to 1.35 nothing is lost,
    // and the cap at 2 limits the loss for holding on to 0.45 * 0.65, about 0.29.
    const f64 held = std::clamp((released_ms - *note.played_at_ms) / note.duration_ms, 0.0, 2.0);
    if (held < 0.75) return held / 0.75;
    return held <= 1.35 ? 1 : std::max(1 - 0.45 * (held - 1.35), 0.5);
}

// A difference of up to 15 either way is free; 49 gives 1 - 34 / 85 = 0.6.
f64 dynamics_quality(const NoteResult& note) {
    const int difference = std::abs(note.hit_velocity - std::max<int>(note.velocity, 1));
    return difference <= 15 ? 1 : std::max(1 - (difference - 15) / 85.0, 0.2);
}

// A combo of 40 doubles the points and a longer one adds no more; Good at a combo of 10 is 75 *
// 1.25 = 93.75.
f64 points(const NoteResult& note) {
    const f64 base = note.grade == NoteGrade::Perfect ? 100 : note.grade == NoteGrade::Good ? 75 : 50;
    return base * (1 + 0.025 * std::min(note.combo_at_hit, 40u));
}

void reward(SessionSummary& summary, const RunTotals& run) {
    const f64 accuracy = summary.accuracy_pct;
    const f64 hits = static_cast<f64>(summary.hits());
    const f64 pace = run.mode == PracticeMode::WaitForNotes ? 0.75 : 1.0;
    const f64 effort = hits * 2.5 * accuracy / 100;
    const auto experience = [&](f64 amount) { return std::max(round_to<u32>(amount * pace), 1u); };

    summary.passed = accuracy >= std::clamp(run.pass_threshold_pct, 0.0, 100.0);
    if (!summary.passed) {
        summary.xp_earned = accuracy >= 20 ? experience(effort) : 0;
        summary.coins_earned = accuracy >= 50 && hits > 5 ? 1 : 0;
        return;
    }
    summary.stars = accuracy >= 96 ? 3 : accuracy >= 88 ? 2 : 1;
    const f64 speed_bonus = std::max(run.tempo_factor - 1, 0.0) * 30;
    // 90 percent with 100 hits at tempo factor 1 makes 25 + 15 * 2 + 225 = 280, or 210 when the
    // session waits for notes. A slower tempo takes nothing off.
    summary.xp_earned = experience(25 + 15 * summary.stars + effort + speed_bonus);
    summary.coins_earned = 2 * summary.stars + 1 + (accuracy >= 98 ? 2 : 0);
}

} // namespace

std::vector<MeasureStat> weak_measures(std::span<const NoteResult> notes,
                                       std::span<const MeasureMarker> bars) {
    std::vector<MeasureStat> weak;
    for (const MeasureMarker& bar : bars) {
        // A note on the bar line belongs to the bar that it opens, also when its time was rounded down.
        const bool last = &bar == &bars.back();
        const f64 end_ms = bar.start_ms + bar.duration_ms;
        // Both ends lie 1 ms early: a bar from 2000 to 4000 takes notes from 1999 to just before
        // 3999, and the next bar takes 3999.5. The last bar has no successor, so it reaches 1 ms
        // past its end instead.
        const auto first = std::ranges::lower_bound(notes, bar.start_ms - 1, {}, &NoteResult::time_ms);
        f64 weight = 0;
        u64 count = 0;
        for (auto note = first;
             note != notes.end() && (last ? note->time_ms <= end_ms + 1 : note->time_ms < end_ms - 1);
             ++note, ++count)
            weight += accuracy_weight(note->grade);
        const f64 accuracy_pct = 100 * weight / std::max<f64>(count, 1);
        if (count > 0 && accuracy_pct < weak_below_pct)
            weak.push_back({bar.number, bar.start_ms, end_ms, accuracy_pct});
    }
    return weak;
}

SessionSummary summarise(std::span<const NoteResult> notes, std::span<const MeasureMarker> bars,
                         const RunTotals& run) {
    SessionSummary summary{.total_target_notes = notes.size()};
    if (run.mode == PracticeMode::DemoListen) return summary; // nobody played, so nothing was weak
    summary.weak_measures = weak_measures(notes, bars);
    summary.notes_wrong = run.wrong_notes;

    f64 accuracy = 0, timing = 0, duration = 0, dynamics = 0, score = 0, offsets_ms = 0;
    for (const NoteResult& note : notes) {
        if (!is_hit(note.grade)) {
            ++summary.notes_missed;
            continue;
        }
        ++(note.grade == NoteGrade::Perfect ? summary.notes_perfect
           : note.grade == NoteGrade::Good  ? summary.notes_good
                                            : summary.notes_early_late);
        accuracy += accuracy_weight(note.grade);
        timing += timing_quality(note);
        duration += duration_quality(note, run.now_ms);
        dynamics += dynamics_quality(note);
        score += points(note);
        offsets_ms += note.offset_ms.value_or(0);
    }
    // Leaves percentages, stars and rewards at zero and keeps the divisions below from a zero
    // count, for with a hit there is also a note.
    if (summary.hits() == 0) return summary;

    const auto total = static_cast<f64>(notes.size());
    const auto wrong = static_cast<f64>(run.wrong_notes);
    const auto percent = [](f64 sum, f64 of) { return std::clamp(100 * sum / of, 0.0, 100.0); };
    // Each wrong note adds half a note to the divisor: a sum of 90 over 100 notes with 10 wrong
    // gives 90 / 105, about 85.7.
    summary.accuracy_pct = percent(accuracy, total + 0.5 * wrong);
    summary.timing_score_pct = percent(timing, total);
    summary.duration_score_pct = percent(duration, total);
    summary.dynamics_score_pct = percent(dynamics, total);
    summary.total_score = round_to<u32>(std::max(score - 25 * wrong, 0.0));
    summary.avg_offset_ms = offsets_ms / static_cast<f64>(summary.hits());
    summary.max_combo = run.max_combo;
    summary.current_combo = run.current_combo;
    reward(summary, run);
    return summary;
}

DuelMeasures duel_measures(const SessionSummary& summary, std::span<const NoteResult> notes,
                           std::span<const MeasureMarker> bars) {
    const auto total = std::max<f64>(summary.total_target_notes, 1);
    const auto hits = static_cast<f64>(summary.hits());
    f64 played_bars = 0, clean_bars = 0;
    for (const MeasureMarker& bar : bars) {
        const f64 start_ms = bar.start_ms - 0.5;
        const auto first = std::ranges::lower_bound(notes, start_ms, {}, &NoteResult::time_ms);
        const auto end =
            std::ranges::lower_bound(notes, start_ms + bar.duration_ms, {}, &NoteResult::time_ms);
        if (first >= end) continue;
        ++played_bars;
        if (std::all_of(first, end, [](const NoteResult& note) { return is_hit(note.grade); })) ++clean_bars;
    }
    // The summary holds early and late notes in one count, so both take the weight of Late.
    const f64 earned = summary.notes_perfect * accuracy_weight(NoteGrade::Perfect) +
                       summary.notes_good * accuracy_weight(NoteGrade::Good) +
                       summary.notes_early_late * accuracy_weight(NoteGrade::Late);
    // Four wrong notes undo one hit: 30 hits and 8 wrong of 40 notes give 28 / 40 = 0.7.
    return {.accuracy = std::clamp((hits - 0.25 * summary.notes_wrong) / total, 0.0, 1.0),
            .timing = hits == 0 ? 0 : earned / hits,
            .streak = std::min(summary.max_combo / total, 1.0),
            .clean_bars = clean_bars / std::max(played_bars, 1.0)};
}

} // namespace zorv

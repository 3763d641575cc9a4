/*
 * Turns graded notes into points, either as they stand at one moment or as a curve over the whole
 * piece. judge drops what is still pending and sorts the rest by due time; live_score and
 * score_timeline then feed that list through count one note at a time. The order matters, because
 * each note's points depend on the combo built up by the notes before it.
 */
#include "engine/live_score.hpp"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace zorv {

namespace {

constexpr f64 recent_ms = 2500;
constexpr u64 most_recent = 24;
constexpr f64 most_steps = 4000;

Judgement judgement_of(const NoteResult& note, const PointRules& rules) {
    if (note.grade == NoteGrade::Missed) return Judgement::Miss;
    if (rules.free_pace) return Judgement::Perfect;
    const f64 distance_ms = std::abs(note.offset_ms.value_or(0));
    // Written as a negated comparison so that an offset that is not a number ends here as Good
    // instead of passing for Great.
    if (!(distance_ms <= rules.leniency.points_good_ms) || (rules.waits && note.wrong_attempts > 0))
        return Judgement::Good;
    return distance_ms <= rules.leniency.points_perfect_ms ? Judgement::Perfect : Judgement::Great;
}

} // namespace

std::vector<JudgedNote> judge(std::span<const NoteResult> notes, const PointRules& rules) {
    std::vector<JudgedNote> judged;
    for (const NoteResult& note : notes) {
        if (note.grade == NoteGrade::Pending) continue;
        const f64 at_ms = note.grade == NoteGrade::Missed
                              ? note.time_ms + rules.leniency.points_missed_ms
                              : note.played_at_ms.value_or(note.time_ms + note.offset_ms.value_or(0));
        judged.push_back({note.note_id, note.pitch, at_ms, note.time_ms, judgement_of(note, rules)});
    }
    // The note id breaks ties, so the notes of a chord build the combo in the same order every
    // time.
    std::ranges::sort(judged, {},
                      [](const JudgedNote& note) { return std::pair(note.note_ms, note.note_id); });
    return judged;
}

void count(LiveScore& score, Judgement judgement) {
    static constexpr u32 points[]{300, 200, 100, 0};
    static constexpr u32 LiveScore::*counts[]{&LiveScore::perfect, &LiveScore::great, &LiveScore::good,
                                              &LiveScore::miss};
    const auto kind = static_cast<u8>(judgement);
    // The multiplier is still the one earned before this note. Ten hits in a row raise it to 2, so
    // the eleventh is the first to count double; from 30 on it stays at 4.
    score.score += points[kind] * score.multiplier;
    ++(score.*counts[kind]);
    score.combo = judgement == Judgement::Miss ? 0 : score.combo + 1;
    score.best_combo = std::max(score.best_combo, score.combo);
    score.multiplier = std::min(score.combo / 10 + 1, 4u);
}

LiveScore live_score(std::span<const JudgedNote> notes, f64 now_ms) {
    LiveScore score;
    for (const JudgedNote& note : notes) {
        count(score, note.judgement);
        if (note.at_ms <= now_ms + 1 && now_ms - note.at_ms <= recent_ms) score.recent.push_back(note);
    }
    std::ranges::stable_sort(score.recent, {}, &JudgedNote::at_ms);
    if (score.recent.size() > most_recent)
        score.recent.erase(score.recent.begin(), score.recent.end() - most_recent);
    return score;
}

ScoreTimeline score_timeline(std::span<const JudgedNote> notes, f64 duration_ms) {
    ScoreTimeline timeline;
    // At least one step and at most 4000. For 1200 ms and steps of 500 it is three, at 0, 500 and
    // 1000, and the total is appended after them.
    const f64 steps = std::clamp(std::ceil(std::max(duration_ms, 0.0) / timeline.step_ms), 1.0, most_steps);
    std::vector<f64> times;
    for (const JudgedNote& note : notes) times.push_back(note.at_ms);
    std::ranges::sort(times);

    // Notes are counted in the order of the score but may be played in another. What was played up to here
    // without a gap is counted for good; only the few notes around a gap are counted again.
    LiveScore settled;
    u64 first_open = 0;
    u64 heard = 0;
    for (u64 step = 0; step < static_cast<u64>(steps); ++step) {
        const f64 now_ms = static_cast<f64>(step * timeline.step_ms);
        while (heard < times.size() && times[heard] <= now_ms) ++heard;
        for (; first_open < notes.size() && notes[first_open].at_ms <= now_ms; ++first_open)
            count(settled, notes[first_open].judgement);
        LiveScore score = settled;
        // Exactly heard - first_open notes from here on have been played, so the loop ends within
        // the list. With notes played at 100, 900 and 400, the step at 500 settles the first,
        // skips the second and counts the third on the copy.
        for (u64 i = first_open, left = heard - first_open; left > 0; ++i) {
            if (notes[i].at_ms > now_ms) continue;
            count(score, notes[i].judgement);
            --left;
        }
        timeline.scores.push_back(score.score);
    }
    // The total counts the whole list, including notes whose time lies after the duration.
    timeline.total = live_score(notes, duration_ms).score;
    timeline.scores.push_back(timeline.total);
    return timeline;
}

} // namespace zorv

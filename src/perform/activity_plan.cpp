/*
 * Lays a designed lesson out in time over its performance. plan_activity gathers the rules, the
 * story lines and the spans to be judged into one plan. When the lesson asks to beat a rival, it
 * scores that rival last, from the plan as filled so far. resume may then attach a checkpoint to
 * the plan, and prepare hands the session what it needs. The session starts at the checkpoint only
 * if resume ran before prepare.
 */
#include "perform/activity_plan.hpp"

#include "perform/take.hpp"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace zorv {

namespace {

// How long a text stays up, and how far a story line keeps from cues and from the learner's notes.
constexpr f64 cue_ms = 5000, cue_distance_ms = 3000;
constexpr f64 weaker_by = 0.04; // for each lost concert, up to five of them
constexpr u32 most_losses = 5;
// The rival's ceiling before losses weaken it: strength scales it as well, so after five losses it
// is 0.8 * 800 = 640.
constexpr f64 most_rival_points = 800;

/// Lines during the piece spread over it, at bars where no cue is near, best while the learner only listens.
std::vector<PlacedLine> place_story(const LessonDesign& design, const Performance& performance,
                                    const std::vector<f64>& bar_starts_ms) {
    const auto is_during = [](const design::StoryLine& line) {
        return line.moment == design::Moment::During;
    };
    const auto is_quiet = [&](f64 time_ms) {
        return std::ranges::none_of(performance.cues, [&](const PerformanceCue& cue) {
            return std::abs(cue.at_ms - time_ms) < cue_distance_ms;
        });
    };
    // Only notes that start within the next three seconds count. One that is still held from
    // before does not make a bar busy.
    const auto is_free = [&](f64 time_ms) {
        return std::ranges::none_of(performance.notes, [&](const PerformanceNote& note) {
            return performance.tracks[note.track].role == TrackRole::Player && note.start_ms >= time_ms &&
                   note.start_ms < time_ms + cue_distance_ms;
        });
    };
    std::vector<f64> quiet, free;
    std::ranges::copy_if(bar_starts_ms, std::back_inserter(quiet), is_quiet);
    std::ranges::copy_if(quiet, std::back_inserter(free), is_free);
    // Falls back step by step: bars that are quiet and free, then quiet ones, then any bar. The
    // list is empty only when the score has no bars.
    const std::vector<f64>& bars = !free.empty() ? free : !quiet.empty() ? quiet : bar_starts_ms;

    // Dividing by count + 1 keeps lines off both ends of the piece: two lines in 90,000 ms aim at
    // 30,000 and 60,000. Each then moves to the nearest of the chosen bars, the first listed if
    // two are equally near.
    const f64 count = static_cast<f64>(std::ranges::count_if(design.story, is_during));
    std::vector<PlacedLine> story;
    f64 number = 0;
    for (const design::StoryLine& line : design.story) {
        PlacedLine& placed = story.emplace_back(line.speaker, line.moment, line.text);
        // Lines for other moments stay in the list, in the order of the design, but without a
        // time, and so show_cues passes over them.
        if (!is_during(line)) continue;
        const f64 share_ms = ++number / (count + 1) * performance.duration_ms;
        const auto distance = [&](f64 time_ms) { return std::abs(time_ms - share_ms); };
        placed.at_ms = bars.empty() ? share_ms : std::ranges::min(bars, {}, distance);
    }
    return story;
}

std::vector<ShownCue> show_cues(const Performance& performance, const std::vector<PlacedLine>& story) {
    std::vector<ShownCue> cues;
    for (const PerformanceCue& cue : performance.cues)
        cues.push_back({{}, cue.at_ms, cue.at_ms + cue_ms, cue.text, cue.speaker});
    for (const PlacedLine& line : story)
        if (line.at_ms) cues.push_back({{}, *line.at_ms, *line.at_ms + cue_ms, line.text, line.speaker});
    // Stable, so that at the same time a cue of the performance stays ahead of a story line, as
    // they were added. The ids below count the sorted order and must be given after it.
    std::ranges::stable_sort(cues, {}, &ShownCue::from_ms);
    for (std::size_t i = 0; i < cues.size(); ++i) {
        cues[i].id = fmt::format("cue_{}", i);
        // One text at a time: with cues at 1000 and 4000 ms, the first ends at 4000 instead of
        // 6000.
        if (i + 1 < cues.size()) cues[i].to_ms = std::min(cues[i].to_ms, cues[i + 1].from_ms);
    }
    return cues;
}

/// How well the rival places a note: against the notes that he echoes, or the nearest eighth.
f64 rival_quality(f64 time_ms, u8 pitch, const ActivityPlan& plan, const SongScore& score) {
    // The window is measured on the wall, but the notes lie in score time, so it is converted at
    // the default tempo.
    const f64 window_ms = Tempo{}.in_score(plan.rules.window());
    // Falls in a straight line from 1 at no distance through 0.5 at half the window to 0 at its
    // edge and beyond.
    const auto closeness = [&](f64 off_ms) { return std::clamp(1 - std::abs(off_ms) / window_ms, 0.0, 1.0); };
    const auto contains = [&](const auto& span) { return span.contains(time_ms); };
    const auto echo = std::ranges::find_if(plan.echoes, contains, &Echo::call);
    if (echo != plan.echoes.end()) {
        // The rival plays in the call and the score holds the answer, so his time is moved from
        // one to the other. With a call at 4000 and its answer at 8000, his note at 4500 is held
        // against answer notes of the same pitch around 8500. The closest one counts, and none
        // gives 0.
        const f64 answered_ms = time_ms + echo->answer.start_ms - echo->call.start_ms;
        f64 best = 0;
        for (const u32 id : echo->answer_note_ids)
            if (id < score.notes.size() && score.notes[id].pitch_midi == pitch)
                best = std::max(best, closeness(score.notes[id].start_ms - answered_ms));
        return best;
    }
    // Outside the calls, a note where the band drops out earns nothing, however well it is timed.
    if (std::ranges::any_of(plan.drop_outs, contains)) return 0;
    // Adding half an eighth and then rounding down finds the nearest one: at 480 ticks a quarter,
    // tick 700 becomes 820 and then 720. The lower limit of 2 keeps the divisor from being zero.
    const u64 eighth = std::max<u64>(score.ppqn, 2) / 2;
    const u64 tick = score.tempo_map.ms_to_tick(time_ms) + eighth / 2;
    return closeness(score.tempo_map.tick_to_ms(tick - tick % eighth) - time_ms);
}

// Reads the window, echoes, stops and drop-outs from the plan, so these have to be filled in
// before.
PlannedRival plan_rival(const ActivityPlan& plan, const SongScore& score, const Performance& performance,
                        u32 losses) {
    // 1 without a loss, 0.88 after three and 0.8 from five on.
    const f64 strength = 1 - weaker_by * std::min(losses, most_losses);
    PlannedRival rival;
    std::vector<Span> sounding;
    f64 quality = 0;
    for (const PerformanceNote& note : performance.notes) {
        if (performance.tracks[note.track].role != TrackRole::Rival) continue;
        rival.notes.push_back({note.start_ms, rival_quality(note.start_ms, note.pitch, plan, score)});
        sounding.push_back({note.start_ms, note.end_ms()});
        quality += rival.notes.back().quality;
    }
    // The mean quality of his notes, weakened. Without notes it stays 0, and nothing is divided by
    // zero.
    if (!rival.notes.empty()) quality = std::clamp(quality / rival.notes.size() * strength, 0.0, 1.0);

    // A stop in an answer is one in its call, too: there he can ring through it.
    f64 stops = 0, kept = 0;
    for (const Echo& echo : plan.echoes)
        for (const Span& stop : plan.stops) {
            // Only stops that begin inside an answer are his to keep. They are tested in the call,
            // where he plays: with the call at 4000 and the answer at 8000, a stop from 9000 to
            // 9500 is looked for from 5000 to 5500.
            if (!echo.answer.contains(stop.start_ms)) continue;
            const f64 earlier_ms = echo.answer.start_ms - echo.call.start_ms;
            const Span silence = quiet_part({stop.start_ms - earlier_ms, stop.end_ms - earlier_ms},
                                            Tempo{}.in_score(plan.rules.window()));
            ++stops;
            kept += std::ranges::none_of(sounding, [&](const Span& note) { return overlap(note, silence); });
        }
    // With stops, timing and flow are worth up to 500 each; without any, timing alone is worth up
    // to 1000.
    const f64 timing = std::round(quality * (stops > 0 ? 500 : 1000));
    const f64 flow = stops > 0 ? std::round(std::clamp(kept / stops * strength, 0.0, 1.0) * 500) : 0;
    // Scales both parts down together when their sum is over the ceiling, and never up. A flawless
    // rival without stops after three losses has 880 points against a ceiling of 704, so the scale
    // is 0.8. The lower limit of 1 avoids dividing by zero.
    const f64 scale = std::min(strength * most_rival_points / std::max(timing + flow, 1.0), 1.0);
    rival.points.timing = static_cast<u32>(std::round(timing * scale));
    rival.points.flow = static_cast<u32>(std::round(flow * scale));
    // Added up from the rounded parts, so that the total always agrees with them.
    rival.points.total = rival.points.timing + rival.points.flow;
    return rival;
}

} // namespace

ActivityPlan plan_activity(const LessonDesign& design, const SongScore& score, const Performance& performance,
                           u32 losses) {
    const SuccessCriterion& success = design.success;
    ActivityPlan plan;
    // Must come before the rules, since place_story picks from these bars.
    for (const MeasureMarker& bar : score.measures) plan.bar_starts_ms.push_back(bar.start_ms);
    // Without a window in the design 120 ms hold, and a window of 0 becomes 1. An echo is judged
    // on time only if the design names a window at all, whatever its value. The cues stay empty
    // here because they are built from the finished story.
    plan.rules = {.activity = design.activity,
                  .metric = success.metric,
                  .target_pct = success.target_pct,
                  .window_ms = std::max(static_cast<f64>(success.window_ms.value_or(120)), 1.0),
                  .timed = design.activity == Activity::Echo && success.window_ms,
                  .goal = success.text,
                  .wait_policy = performance.wait_policy,
                  .story = place_story(design, performance, plan.bar_starts_ms),
                  .cues = {}};
    plan.rules.cues = show_cues(performance, plan.rules.story);
    plan.echoes = performance.echoes;
    plan.free = performance.free;
    plan.stops = performance.stops;
    plan.drop_outs = performance.drop_outs;
    plan.scratches_ms = performance.scratches_ms;
    plan.cues = performance.cues;
    plan.sections = performance.sections;
    plan.duration_ms = performance.duration_ms;
    // Taken from the tempo at the start: 120 bpm gives 500 ms. The floor of 20 bpm limits a beat
    // to 3000 ms and keeps the divisor from zero.
    plan.beat_ms = 60'000 / std::max(score.tempo_map.bpm_at_ms(0), 20.0);
    if (success.metric == SuccessMetric::BeatRival) plan.rival = plan_rival(plan, score, performance, losses);
    return plan;
}

void prepare(PracticeSession& session, const ActivityPlan& plan) {
    std::vector<FreeRegion> free;
    for (const FreeWindow& window : plan.free) free.push_back({window.start_ms, window.end_ms});
    session.set_free_regions(std::move(free));
    session.set_scratches(plan.scratches_ms);
    session.extend_duration(plan.duration_ms);
    if (plan.checkpoint) session.set_start_position(plan.checkpoint->start_ms);
}

bool resume(ActivityPlan& plan, const Checkpoint& checkpoint) {
    const Banked& banked = checkpoint.banked;
    // The section's index is checked before it is used. Section 0 is refused, as there is nothing
    // before it to bank. Its start may differ by less than 1 ms, quality can be at most 1 for each
    // note, and there must be one mark for each earlier section: two for section 2. If any of this
    // fails, the plan stays as it was.
    const bool belongs = checkpoint.section > 0 && checkpoint.section < plan.sections.size() &&
                         std::abs(plan.sections[checkpoint.section].start_ms - checkpoint.start_ms) < 1 &&
                         banked.quality >= 0 && banked.quality <= banked.notes && // false for NaN
                         banked.clean <= banked.stops && checkpoint.marks.size() == checkpoint.section;
    if (belongs) plan.checkpoint = checkpoint;
    return belongs;
}

} // namespace zorv

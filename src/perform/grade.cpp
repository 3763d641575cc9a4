/*
 * Turns a finished take into a grade and then fits the session's summary to that grade.
 * grade_take() evaluates the take as final and goes one of two ways: with a rival the points
 * decide and a lost match may leave a checkpoint, otherwise each part has to meet its need. Stars,
 * story and a kept tune follow from whether it was passed. summary_of() needs the finished grade,
 * as it works out the rewards from its stars, percentage and answers.
 */
#include "perform/grade.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "engine/session_rules.hpp"

#include <algorithm>
#include <bitset>
#include <cmath>

namespace zorv {

namespace {

// The share is how much of the room above the pass mark was used. It never gives 0 stars, so it is
// only for takes that were passed.
u8 stars_for(f64 share) { return share >= 0.8 ? 3 : share >= 0.4 ? 2 : 1; }

// Needs the points of both sides, which evaluation sets only if the plan has a rival. If nothing
// was played, there is no contest rather than a loss.
MatchVerdict judge_match(const ActivityStatus& state, bool has_played) {
    MatchVerdict verdict{.player = *state.player_points, .rival = *state.rival_points};
    verdict.outcome =
        state.counts && has_played ? outcome_of(verdict.player, verdict.rival) : MatchOutcome::NoContest;
    return verdict;
}

// These come in small numbers, so needs_are_met() compares how many were right instead of a
// percentage.
bool is_counted(PartKind kind) {
    return kind == PartKind::EchoShape || kind == PartKind::EchoNotes || kind == PartKind::Answers;
}

/// "3 of 4" in the goal is the rule itself, if there are 4.
std::optional<u64> count_in_goal(std::string_view goal, u64 of) {
    const auto goal_words = words(goal);
    // The sum on the left keeps the unsigned index from wrapping when the goal has fewer than
    // three words.
    for (std::size_t i = 0; i + 2 < goal_words.size(); ++i) {
        if (goal_words[i + 1] != "of") continue;
        const auto count = parse_number<u64>(goal_words[i]);
        const std::string_view whole = goal_words[i + 2];
        const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
        // Reads only the leading digits, so "4," and "4." still match 4. If the goal says "3 of 4"
        // but there are 5 items, nothing is returned and the percentage decides.
        const auto digits = std::ranges::find_if_not(whole, is_digit) - whole.begin();
        if (count && *count <= of && parse_number<u64>(whole.substr(0, digits)) == of)
            return std::max<u64>(*count, 1);
    }
    return {};
}

bool needs_are_met(const ActivityPlan& plan, const std::vector<PartProgress>& parts) {
    return std::ranges::all_of(parts, [&](const PartProgress& part) {
        if (!part.need_pct) return true;
        // A part with no items fails, as it cannot show that the need was met. The small tolerance
        // keeps rounding from failing a take that just reaches it.
        if (!is_counted(part.kind)) return part.of > 0 && *part.need_pct <= part.pct + 1e-6;
        // 75 percent of 4 items asks for 3. It asks for at least one, so a part without items
        // fails here as well.
        const u64 share = std::max(round_to<u64>(*part.need_pct * part.of / 100.0), u64{1});
        // Only the first part can be what the goal's count speaks of. Its place is told by
        // address, so the part has to be taken by reference.
        const auto told = &part == &parts.front() ? count_in_goal(plan.rules.goal, part.of) : std::nullopt;
        return part.ok >= told.value_or(share);
    });
}

/// A lost concert goes on from the section that failed, with all that was won before it.
std::optional<Checkpoint> failed_section(const ActivityPlan& plan, const PracticeSession& session,
                                         const std::vector<SectionMark>& marks) {
    // Sections before the old checkpoint are already won and are not searched again.
    const u64 resumed = plan.checkpoint ? plan.checkpoint->section : 0;
    const auto first = [&](MarkState state) {
        return std::ranges::find(marks.begin() + resumed, marks.end(), state, &SectionMark::state);
    };
    // A missed section goes before a close one, even if it comes later: Ok, Close, Missed resumes
    // at the third.
    auto lost = first(MarkState::Missed);
    if (lost == marks.end()) lost = first(MarkState::Close);
    if (lost == marks.end()) return {};
    // The loop below also takes in the Bramble sections directly before the lost one, but never
    // goes back past the old checkpoint.
    u64 index = lost - marks.begin();
    while (index > resumed && plan.sections[index - 1].part == design::ConcertPart::Bramble) --index;
    // To resume at the first section is the same as to start over, so no checkpoint is made.
    if (index == 0) return {};

    const PerformanceSection& section = plan.sections[index];
    Checkpoint checkpoint{.section = index,
                          .label = section.label,
                          .part = section.part,
                          .start_ms = section.start_ms,
                          .banked = tally_window(plan, Take(session, plan.start_ms(), true),
                                                 {plan.start_ms(), section.start_ms}),
                          .marks = {marks.begin(), marks.begin() + index}};
    for (SectionMark& mark : checkpoint.marks) mark.banked = true;
    // The tally above covers this take alone, so what earlier takes had banked is added.
    if (plan.checkpoint) checkpoint.banked += plan.checkpoint->banked;
    return checkpoint;
}

std::optional<KeptTune> keep_tune(const ActivityPlan& plan, const PracticeSession& session) {
    KeptTune tune;
    for (const FreeWindow& window : plan.free) {
        const f64 start_ms = window.start_ms - rules::free_margin_ms, length_ms = window.end_ms - start_ms;
        // struck holds the pitches that began inside the window, down those not yet released at
        // its end.
        std::bitset<256> struck, down;
        std::vector<PlayedInputEvent> events;
        // This first pass only collects. Whether a release belongs to the tune is known once all
        // the strikes of the window are.
        for (const PlayedInputEvent& event : session.input_log()) {
            if (event.timestamp_ms < start_ms || event.timestamp_ms >= window.end_ms) continue;
            events.push_back(event);
            if (event.is_note_on && event.velocity > 0) struck.set(event.pitch_midi);
        }
        for (PlayedInputEvent& event : events) {
            if (!struck.test(event.pitch_midi)) continue; // ends a note from before
            const bool is_struck = event.is_note_on && event.velocity > 0;
            tune.note_count += is_struck;
            down.set(event.pitch_midi, is_struck);
            // Joins the windows without the time between them: if 4000 ms are kept and this window
            // starts at 9000, an event at 9500 moves to 4500.
            event.timestamp_ms += tune.duration_ms - start_ms;
            tune.events.push_back(event);
        }
        tune.duration_ms += length_ms;
        // Keys still down get one more event at the window's end, so that their notes do not run
        // on into the next window.
        for (std::size_t pitch = 0; pitch < down.size(); ++pitch)
            if (down.test(pitch))
                tune.events.push_back(
                    {.timestamp_ms = tune.duration_ms, .pitch_midi = static_cast<u8>(pitch)});
    }
    if (tune.note_count == 0) return {};
    return tune;
}

} // namespace

TakeGrade grade_take(const ActivityPlan& plan, const PracticeSession& session) {
    TakeGrade grade;
    grade.state = evaluate_activity(plan, session, true);
    const ActivityStatus& state = grade.state;
    if (plan.rival) {
        grade.verdict = judge_match(state, !session.input_log().empty());
        grade.passed = grade.verdict->outcome == MatchOutcome::Win;
        // A lead of 120 points gives two stars and one of 240 gives three.
        if (grade.passed)
            grade.stars = stars_for((state.player_points->total - state.rival_points->total) / 300.0);
        else if (state.counts && grade.verdict->outcome != MatchOutcome::NoContest)
            grade.checkpoint = failed_section(plan, session, state.sections);
    } else {
        const f64 target = plan.rules.target_pct;
        grade.passed = state.counts && needs_are_met(plan, state.parts);
        // With a target of 70, 85 percent uses half of the room and gets two stars, 95 gets three.
        // The lower bound avoids a division by zero at a target of 100, where a pass gets one
        // star.
        if (grade.passed) grade.stars = stars_for((state.pct - target) / std::max(100 - target, 1.0));
    }
    // Lines for the ending come before those for After, each group in the order of the plan.
    const auto ending = grade.passed ? design::Moment::Win : design::Moment::Lose;
    for (const auto moment : {ending, design::Moment::After})
        for (const PlacedLine& line : plan.rules.story)
            if (line.moment == moment) grade.story.push_back(line);
    if (plan.rules.activity == Activity::Create && grade.passed) grade.kept = keep_tune(plan, session);
    return grade;
}

SessionSummary summary_of(const PracticeSession& session, const TakeGrade& grade) {
    SessionSummary summary = session.summary();
    const SessionConfig& config = session.config();
    // A demo keeps the session's own summary, with no verdict or rewards from the grade.
    if (config.mode == PracticeMode::DemoListen) return summary;
    summary.passed = grade.passed;
    summary.stars = grade.stars;
    if (summary.total_target_notes == 0) { // all of it was the learner's own
        summary.accuracy_pct = grade.state.pct;
        summary.total_score = round_to<u32>(10 * grade.state.pct);
    }
    f64 hits = static_cast<f64>(summary.hits());
    const auto answers = std::ranges::find(grade.state.parts, PartKind::Answers, &PartProgress::kind);
    // A good answer in a free window is worth five hits, so playing freely earns something without
    // any target notes.
    if (answers != grade.state.parts.end()) hits += 5.0 * answers->ok;

    const f64 accuracy = grade.state.pct, played = accuracy / 100 * hits * 2.5;
    const f64 effort = config.mode == PracticeMode::WaitForNotes ? 0.75 : 1;
    // Cleared before the early return, so a take without hits keeps no rewards from the session's
    // summary.
    summary.xp_earned = summary.coins_earned = 0;
    if (hits <= 0) return summary;
    if (summary.passed) {
        const f64 speed = 30 * std::max(config.tempo_factor - 1, 0.0);
        // With 2 stars, 40 hits at 80 percent and a tempo of 1.2 this is 25 + 30 + 80 + 6 = 141,
        // or three quarters of that if the session waited for the notes.
        summary.xp_earned = std::max(round_to<u32>(effort * (25 + 15 * summary.stars + played + speed)), 1U);
        // From 3 coins with one star up to 9 with three stars and at least 98 percent.
        summary.coins_earned = 1 + 2 * summary.stars + (accuracy >= 98 ? 2 : 0);
    } else {
        // A failed take still earns for what was played, but nothing below 20 percent. The single
        // coin takes half of the accuracy and more than 5 hits.
        if (accuracy >= 20) summary.xp_earned = std::max(round_to<u32>(effort * played), 1U);
        summary.coins_earned = accuracy >= 50 && hits > 5;
    }
    return summary;
}

} // namespace zorv

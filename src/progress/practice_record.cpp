#include "progress/practice_record.hpp"

#include "base/log.hpp"
#include "base/numbers.hpp"
#include "curriculum/trail.hpp"
#include "db/repository.hpp"
#include "engine/achievements.hpp"
#include "progress/attempt_history.hpp"
#include "progress/courses.hpp"
#include "progress/lessons.hpp"

#include <algorithm>

namespace zorv {

namespace {

std::string breakdown_of(const PracticeRun& run) {
    const SessionSummary& summary = run.summary;
    json::Value breakdown = json::to_value(TakeDetails{.avg_offset_ms = summary.avg_offset_ms,
                                                       .hand_filter = run.config.hand_filter,
                                                       .passed = summary.passed,
                                                       .practice_mode = run.config.mode,
                                                       .stars = summary.stars,
                                                       .tempo_factor = run.config.tempo_factor,
                                                       .used_sustain_pedal = run.used_sustain_pedal,
                                                       .weak_measures = summary.weak_measures});
    json::Value more = std::visit([](const auto& details) { return json::to_value(details); }, run.details);
    breakdown.make_object().merge(more.make_object());
    return json::compact(breakdown);
}

PerformanceAttempt attempt_of(const PracticeRun& run, Instant time) {
    const SessionSummary& summary = run.summary;
    PerformanceAttempt attempt;
    attempt.account_id = run.account_id;
    attempt.mode = run.source_type;
    attempt.source_id = run.source_id;
    attempt.instrument = id(run.instrument);
    attempt.score = summary.total_score;
    attempt.accuracy = attempt.pitch_accuracy = summary.accuracy_pct;
    attempt.timing_accuracy = summary.timing_score_pct;
    attempt.max_combo = saturate<i32>(summary.max_combo);
    attempt.notes_hit = saturate<i32>(summary.hits());
    attempt.notes_total = saturate<i32>(summary.total_target_notes);
    attempt.xp_earned = summary.xp_earned;
    attempt.coins_earned = summary.coins_earned;
    attempt.breakdown_json = breakdown_of(run);
    attempt.recorded_at = time;
    return attempt;
}

/// Takes from the summary what a lesson does not pay again.
std::optional<ReplayInfoDto> pay_less(const LessonProgress& before, SessionSummary& summary) {
    if (!before.completed || is_credited(before)) return {};
    if (summary.coins_earned > 0) summary.coins_earned = std::max(summary.coins_earned / 2, 1U);
    ReplayInfoDto replay{
        .improved = summary.stars > before.stars ||
                    std::round(summary.accuracy_pct) > std::round(before.best_accuracy),
        .previous_stars = static_cast<u8>(std::clamp(before.stars, 0, 3)),
        .previous_pct = before.best_accuracy,
    };
    if (!replay.improved) replay.xp_withheld = std::exchange(summary.xp_earned, 0);
    return replay;
}

/// The titles of the lessons that this one opens.
DbResult<std::vector<std::string>> open_next_lessons(ProgressState& state, const PracticeRun& run) {
    const auto progress = TRY(state.store.list_lesson_progress(run.account_id));
    const auto completed = completed_lessons(progress);
    std::set<std::string> open;
    for (const LessonProgress& lesson : progress)
        if (lesson.unlocked || lesson.completed) open.insert(lesson.lesson_id);

    const CourseManifest& course = state.courses[run.instrument];
    std::vector<const LessonDef*> opened;
    for (const UnitDef& unit : course.units)
        for (const LessonDef& lesson : unit.lessons) {
            const auto is_completed = [&](const std::string& id) { return completed.contains(id); };
            if (lesson.prerequisites.empty() || open.contains(lesson.id) ||
                !std::ranges::all_of(lesson.prerequisites, is_completed))
                continue;
            opened.push_back(&lesson);
        }
    // At the end of a unit it is the trail that goes on, even if its next lesson was open before.
    if (const LessonDef* next = next_on_trail(course, run.source_id); next && !completed.contains(next->id)) {
        std::erase(opened, next);
        opened.insert(opened.begin(), next);
    }
    std::vector<std::string> ids, titles;
    for (const LessonDef* lesson : opened) {
        ids.push_back(lesson->id);
        titles.push_back(lesson->title);
    }
    TRY(state.store.unlock_lessons(run.account_id, ids));
    TRY(unlock_open_lessons(state, run.account_id));
    return titles;
}

DbResult<std::vector<std::string>> record_lesson(ProgressState& state, const PracticeRun& run,
                                                 const LessonProgress& before, Instant time) {
    const SessionSummary& summary = run.summary;
    LessonProgress row; // the store keeps what was better before
    row.lesson_id = run.source_id;
    row.unlocked = true;
    row.best_accuracy = summary.accuracy_pct;
    row.best_score = summary.total_score;
    row.stars = summary.stars;
    row.attempts = add_saturating(before.attempts, 1);
    row.last_attempted_at = time;
    if (summary.passed) {
        row.completed = true;
        row.completed_at = time;
        row.crown_level = summary.accuracy_pct >= 96 ? 3 : std::clamp(before.crown_level, 0, 2) + 1;
    }
    TRY(state.store.save_lesson_progress(run.account_id, {row}));
    if (!summary.passed) return std::vector<std::string>{};
    return open_next_lessons(state, run);
}

AchievementRun achievement_run(const AttemptOutcome& attempt) {
    const u64 notes = saturate<u64>(attempt.notes_total), hits = saturate<u64>(attempt.notes_hit);
    return {
        .summary = {.total_target_notes = notes,
                    .notes_perfect = hits,
                    .notes_missed = notes - std::min(hits, notes),
                    .accuracy_pct = attempt.accuracy,
                    .duration_score_pct = attempt.passed ? 90.0 : 50.0,
                    .stars = attempt.stars,
                    .passed = attempt.passed,
                    .max_combo = saturate<u32>(attempt.max_combo)},
        .instrument = parse_instrument(attempt.instrument).value_or(InstrumentKind::Piano),
        .mode = json::from_name<PracticeMode>(attempt.practice_mode).value_or(PracticeMode::Continuous),
        .hand_filter = json::from_name<HandFilter>(attempt.hand_filter).value_or(HandFilter::Both),
        .tempo_factor = attempt.tempo_factor,
        .used_sustain_pedal = attempt.used_sustain_pedal,
        .is_lesson = attempt.mode == "lesson",
    };
}

DbResult<AchievementStats> achievement_stats(ProgressState& state, const Account& account) {
    AchievementStats stats;
    stats.current_streak = saturate<u32>(account.current_streak);
    stats.longest_streak = saturate<u32>(account.longest_streak);
    for (const AttemptOutcome& attempt : TRY(state.store.list_outcomes(account.id)))
        stats.add_run(achievement_run(attempt));
    for (const InstrumentKind instrument : all_instruments) {
        const auto rating = TRY(state.store.rating_or_default(account.id, id(instrument)));
        stats.ranked_wins += saturate<u32>(rating.wins);
        if (rating.matches_played > 0) stats.best_rating = std::max(stats.best_rating, rating.mu);
    }
    for (const LibrarySong& song : TRY(state.store.list_songs(account.id)))
        stats.imported_songs += song.owner_account_id == account.id;
    return stats;
}

/// Returns the titles; the account gets what they pay.
DbResult<std::vector<std::string>> award_achievements(ProgressState& state, Account& account) {
    std::set<std::string> unlocked;
    for (const AchievementUnlock& unlock : TRY(state.store.list_achievements(account.id)))
        if (unlock.progress >= 1) unlocked.insert(unlock.achievement_id);
    std::vector<std::string> titles;
    std::vector<Repository::AchievementAward> awards;
    for (const Achievement& earned : newly_earned(TRY(achievement_stats(state, account)), unlocked)) {
        titles.push_back(earned.title);
        awards.push_back({earned.id, earned.xp_bonus, earned.coin_bonus});
    }
    if (!awards.empty()) account = TRY(state.store.award_achievements(account.id, awards));
    return titles;
}

/// Within one step of the store. `run` learns what it pays, and what it tells about the learner.
DbResult<FinishSessionDto> record(ProgressState& state, PracticeRun run) {
    const Instant time = now();
    const bool is_lesson = run.source_type == "lesson",
               is_played = run.config.mode != PracticeMode::DemoListen;
    const SessionSummary& summary = run.summary;
    FinishSessionDto result;
    LessonProgress before;
    if (is_lesson) {
        for (const LessonProgress& row : TRY(state.store.list_lesson_progress(run.account_id)))
            if (row.lesson_id == run.source_id) before = row;
        result.replay = pay_less(before, run.summary);
    }
    if (run.wave)
        std::get<SessionDetails>(run.details).learner =
            TRY(learner_after(state, run.account_id, run.instrument, *run.wave));

    TRY(state.store.insert_attempt(attempt_of(run, time)));
    if (is_lesson && is_played) result.newly_unlocked_lessons = TRY(record_lesson(state, run, before, time));
    // Who answers with notes of their own hits none that were written.
    const bool has_practised =
        summary.hits() + summary.total_score + summary.xp_earned + summary.coins_earned > 0;
    Account account = has_practised ? TRY(state.store.add_rewards(run.account_id, summary.xp_earned,
                                                                  summary.coins_earned, wall_day(time)))
                                    : TRY(require_account(state, run.account_id));
    // Before the achievements, which look at the rating.
    if (run.match) result.competitive_result = TRY(record_match(state, std::move(*run.match)));
    if (is_played) {
        TRY(state.store.advance_quests(run.account_id, wall_day(time).day,
                                       {.accurate_notes = saturate<i32>(summary.hits()),
                                        .completed = summary.passed,
                                        .precise = summary.accuracy_pct >= 88}));
        result.newly_unlocked_achievements = TRY(award_achievements(state, account));
    }
    if (run.weekly)
        TRY(state.store.record_weekly_run(run.account_id, id(run.instrument), run.weekly->week,
                                          run.weekly->points));
    if (is_lesson) result.failed_tries = failed_tries(state.store, run.account_id, run.source_id);
    result.account = account_dto(state, account);
    result.summary = std::move(run.summary);
    return result;
}

/// A tune that a learner made up in a lesson is kept like one of free play, in a file: after the store has
/// taken the run, so that there is one however often it was tried.
std::optional<FreeplayTakeDto> keep_tune(ProgressState& state, const PracticeRun& run) {
    const LessonDef* lesson = run.tune ? state.courses.find_lesson(run.source_id) : nullptr;
    if (!lesson) return {};
    FreeplayTake take{
        .meta = {}, .account_id = run.account_id, .program = run.tone_program, .events = run.tune->events};
    take.meta.title = lesson->title + ": your tune";
    take.meta.instrument = run.instrument;
    take.meta.duration_ms = run.tune->duration_ms;
    auto kept = state.takes.add(std::move(take));
    if (kept) return std::move(*kept);
    log::warn(log::program, "could not keep the lesson's tune: {}", kept.error());
    return {};
}

} // namespace

DbResult<FinishSessionDto> record_practice(ProgressState& state, const PracticeRun& run) {
    // The store lets one step go on at a time: a second run finds what the first has earned.
    auto result = state.store.in_one_step([&] { return record(state, run); });
    if (result)
        result->kept_take = keep_tune(state, run);
    else
        log::error(log::program, "a take of {} '{}' could not be stored: {}", run.source_type, run.source_id,
                   result.error().message());
    return result;
}

} // namespace zorv

#pragma once
// What practising brings: every finished run counts in the same way, whoever has graded it.

#include "desktop/api/accounts.hpp"
#include "desktop/app/match_record.hpp"
#include "desktop/app/takes.hpp"
#include "perform/activity.hpp"

namespace zorv {

struct PracticeRun {
    std::string account_id;
    std::string source_type, source_id;
    InstrumentKind instrument{};
    PracticeMode mode{};
    SessionSummary summary;
    json::Object details; // kept with the attempt, beside what the summary tells
    std::optional<PlayedMatch> match{};
};

/// A lesson that had been passed before pays less.
struct ReplayInfoDto {
    bool improved{};
    u8 previous_stars{};
    f64 previous_pct{};
    u32 xp_withheld{};
};
JSON_RECORD(ReplayInfoDto, KEY(improved), KEY(previous_stars), KEY(previous_pct), KEY(xp_withheld))

struct FinishSessionDto {
    SessionSummary summary;
    AccountDto account;                                                               // with the rewards
    std::vector<std::string> newly_unlocked_lessons{}, newly_unlocked_achievements{}; // titles
    std::optional<MatchRecordDto> competitive_result{};
    std::optional<MatchVerdict> match_verdict{};
    std::optional<TakeGrade> activity{};        // of a designed lesson
    std::optional<FreeplayTakeDto> kept_take{}; // a tune that the learner made up in it
    std::optional<u32> failed_tries{};          // of a lesson, in a row
    std::optional<ReplayInfoDto> replay{};
};
JSON_RECORD(FinishSessionDto, KEY(summary), KEY(account), KEY(newly_unlocked_lessons),
            KEY(newly_unlocked_achievements), KEY(competitive_result, Omit), KEY(match_verdict, Omit),
            KEY(activity, Omit), KEY(kept_take, Omit), KEY(failed_tries, Omit), KEY(replay, Omit))

/// Stores the attempt and the lesson's result, then pays rewards and advances quests and achievements. A
/// demonstration is stored only. What an error interrupts stays as far as it came.
Result<FinishSessionDto, ApiError> record_practice(AppState& state, PracticeRun run);

} // namespace zorv

#pragma once
// What practising brings: every finished run counts in the same way, whoever has graded it.

#include "progress/accounts.hpp"
#include "progress/match_record.hpp"
#include "progress/take_details.hpp"
#include "progress/takes.hpp"
#include "progress/wave_result.hpp"

namespace zorv {

/// A run as it was played, or as the interface reports it. What it pays and opens is found out here.
struct PracticeRun {
    std::string account_id;
    std::string source_type, source_id;
    InstrumentKind instrument{};
    SessionConfig config{};
    bool used_sustain_pedal{};
    SessionSummary summary;
    std::variant<SessionDetails, ChallengeDetails> details{};
    std::optional<PlayedWave> wave{};
    std::optional<PlayedMatch> match{};
    struct WeeklyRun {
        WeeklyChallengeRow week;
        u32 points{};
    };
    std::optional<WeeklyRun> weekly{};
    std::optional<KeptTune> tune{}; // made up in a lesson
    u8 tone_program{};              // that it was played with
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

/// Works out what a run brings and stores all of it in one step: the attempt, the lesson's result and the
/// lessons that it opens, rewards, streak, match and rating, quests, achievements and the weekly race. With
/// an error nothing has happened, and the run can be recorded again. A demonstration is only kept.
DbResult<FinishSessionDto> record_practice(ProgressState& state, const PracticeRun& run);

} // namespace zorv

// What brings a learner back every day: quests, practice time and the streak.

#include "db/repository.hpp"
#include "desktop/api/routes.hpp"
#include "progress/accounts.hpp"

namespace zorv {

JSON_RECORD(DailyQuest, KEY(account_id), KEY(quest_date), KEY(quest_id), KEY(title), KEY(description),
            KEY(progress), KEY(target), KEY(reward_coins), KEY(reward_xp), KEY(claimed))

namespace {

struct QuestListDto {
    AccountDto account;
    std::vector<DailyQuest> quests;
};
JSON_RECORD(QuestListDto, KEY(account), KEY(quests))

struct PracticeDayDto {
    Day date;
    i64 practice_ms{};
};
JSON_RECORD(PracticeDayDto, KEY(date), KEY(practice_ms))

struct StreakPrefsRequest {
    std::optional<u8> weekly_target;
    std::optional<std::optional<bool>> pressure; // null is a choice too: the program's
};
JSON_RECORD(StreakPrefsRequest, KEY(weekly_target, Dflt), KEY(pressure, Dflt))

Day today() { return wall_day(now()).day; }

/// As the learner's clock shows it.
Instant midnight(Day day) {
    const auto offset = [](Instant moment) {
        return std::chrono::minutes(wall_day(moment).minutes_ahead.value_or(0));
    };
    return day - offset(day - offset(day)); // summer time may begin or end later in the night
}

Result<PracticeDayDto, ApiError> practice_today(ProgressState& state, const std::string& account_id) {
    const Day day = today();
    const Instant end = midnight(day + std::chrono::days(1));
    return PracticeDayDto{day, TRY(state.store.practice_ms(account_id, midnight(day), end))};
}

} // namespace

void add_progress_routes(Router& router, ProgressState& state) {
    router.get("/api/quests/:account_id",
               [&](const Request& request) -> Result<std::vector<DailyQuest>, ApiError> {
                   return TRY(state.store.ensure_daily_quests(request.param("account_id"), today()));
               });
    router.post("/api/quests/:account_id/:quest_id/claim",
                [&](const Request& request) -> Result<QuestListDto, ApiError> {
                    auto [account, quests] = TRY(state.store.claim_quest(request.param("account_id"), today(),
                                                                         request.param("quest_id")));
                    return QuestListDto{account_dto(state, account), std::move(quests)};
                });
    router.get("/api/practice-today/:account_id",
               [&](const Request& request) { return practice_today(state, request.param("account_id")); });

    router.get("/api/streak/:account_id",
               [&](const Request& request) { return streak_of(state, request.param("account_id")); });
    router.put<StreakPrefsRequest>(
        "/api/streak/:account_id",
        [&](const Request& request, const StreakPrefsRequest& wanted) -> Result<StreakWeek, ApiError> {
            const std::string& id = request.param("account_id");
            TRY(state.store.set_streak_prefs(id, wall_day(now()), wanted.weekly_target, wanted.pressure));
            return streak_of(state, id);
        });
}

} // namespace zorv

// What brings a learner back every day: quests, practice time and the streak.

#include "db/repository.hpp"
#include "desktop/api/accounts.hpp"
#include "desktop/api/routes.hpp"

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

Day quest_day() { return utc_day(now()); }

Result<StreakWeek, ApiError> streak_of(AppState& state, const std::string& account_id) {
    const WallDay today = wall_day(now());
    const auto streak = TRY(state.store.streak_for_account(account_id, today));
    const auto settings = state.store.get_settings(account_id);
    const bool child = settings && settings->extra_json["child_profile"].boolean().value_or(false);
    return streak_week(streak, today.day, child);
}

} // namespace

void add_progress_routes(Router& router, AppState& state) {
    router.get("/api/quests/:account_id",
               [&](const Request& request) -> Result<std::vector<DailyQuest>, ApiError> {
                   return TRY(state.store.ensure_daily_quests(request.param("account_id"), quest_day()));
               });
    router.post("/api/quests/:account_id/:quest_id/claim",
                [&](const Request& request) -> Result<QuestListDto, ApiError> {
                    auto [account, quests] = TRY(state.store.claim_quest(
                        request.param("account_id"), quest_day(), request.param("quest_id")));
                    return QuestListDto{account_dto(state, account), std::move(quests)};
                });
    router.get(
        "/api/practice-today/:account_id", [&](const Request& request) -> Result<PracticeDayDto, ApiError> {
            const Day today = quest_day();
            return PracticeDayDto{today, TRY(state.store.practice_ms(request.param("account_id"), today))};
        });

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

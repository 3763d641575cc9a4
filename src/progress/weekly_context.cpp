/*
 * Gathers today's date, the player's tuning, skill and past weekly challenges into one value for
 * the weekly race.
 */
#include "progress/weekly_context.hpp"

#include "db/repository.hpp"
#include "progress/course_standing.hpp"
#include "progress/settings.hpp"

namespace zorv {

// The first store error ends the call and is returned; unreadable settings merely give defaults,
// and with them a default tuning.
DbResult<WeeklyContext> weekly_context(ProgressState& state, std::string_view account_id,
                                       InstrumentKind instrument) {
    const AccountSettingsDto settings = read_settings(TRY(state.store.get_settings(account_id)));
    return WeeklyContext{
        .today = wall_day(now()).day,
        .instrument = instrument,
        .tuning = own_tuning(settings, instrument),
        .player_mu = TRY(course_standing(state, account_id, instrument)).skill_mu,
        .weeks = TRY(state.store.list_weekly_challenges(account_id, id(instrument))),
    };
}

} // namespace zorv

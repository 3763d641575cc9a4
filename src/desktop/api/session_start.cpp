// From a lesson, a song or an instrument to a session that waits for its player.

#include "base/random.hpp"
#include "db/repository.hpp"
#include "desktop/api/backing_dto.hpp"
#include "desktop/api/competition.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/api/session_openers.hpp"
#include "desktop/app/session_end.hpp"
#include "live/session_slot.hpp"
#include "progress/accounts.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct StartSessionDto {
    std::string session_id;
    SongScore score;
    std::optional<BotDto> bot{};
    std::optional<WaveInfoDto> endless_wave;
    std::optional<BackingDto> backing{};
    std::optional<DuelRules> match_rules{};
    bool ranked{};
    SessionConfig config;
    std::optional<u64> variant;
    std::optional<ActivityRules> activity{};
    std::optional<Performance> performance{};
    std::optional<GhostRunDto> ghost{};
};
JSON_RECORD(StartSessionDto, KEY(session_id), KEY(score), KEY(bot, Omit), KEY(endless_wave, Omit),
            KEY(backing, Omit), KEY(match_rules, Omit), KEY(ranked), KEY(config), KEY(variant, Omit),
            KEY(activity, Omit), KEY(performance, Omit), KEY(ghost, Omit))

struct Source {
    std::string_view type;
    OpenSession* open;
};
// The request's source_type is looked up here, so a new kind of practice needs a row in this
// table, or start_session refuses it as a bad request.
constexpr Source sources[] = {
    {"lesson", open_lesson},
    {"library", open_song},
    {"freeplay", open_free_play},
    {"competitive", open_duel},
    {"skill_practice", open_skill_practice},
    {"endless_practice", open_endless_practice},
};

// Opens the session through the opener that the table names, builds the answer from it and then
// hands it to leave_session. Each TRY returns at once on an error, so a failed opener leaves
// nothing behind in `state.live` from here. The request is taken by value because its leeway is
// changed below.
Result<StartSessionDto, ApiError> start_session(AppState& state, StartSessionRequest request) {
    const Account account = TRY(require_account(state.progress, request.account_id));
    const AccountSettingsDto settings = read_settings(TRY(state.progress.store.get_settings(account.id)));
    const auto source = std::ranges::find(sources, request.source_type, &Source::type);
    if (source == std::end(sources))
        return fail(bad_request(fmt::format("unknown session source_type '{}'", request.source_type)));
    // The opener reads the config through the wish, so the clamp has to come first: 20 becomes 50,
    // 900 becomes 500.
    request.config.wait_leeway_ms = std::clamp(request.config.wait_leeway_ms, 50.0, 500.0);

    // A drawn seed fits into the numbers of any interface.
    const u64 seed = request.passage_seed.value_or(random_u64() >> 11);
    // The wish holds references to these locals, which outlive the call. A drawn seed has lost 11
    // of its 64 bits, and the 53 that stay are held exactly by a double; a seed from the request
    // is taken as it is.
    auto live = TRY(source->open(state.progress, {account, settings, request, seed}));
    live->account_id = account.id;
    live->source_type = request.source_type;
    // Everything the answer needs is copied out now, as the session is moved away below.
    StartSessionDto answer{.session_id = live->id,
                           .score = *live->session.score(),
                           .endless_wave = live->wave,
                           .ranked = live->ranked,
                           .config = live->session.config(),
                           .variant = live->variant};
    if (live->backing) answer.backing = backing_dto(*live->backing);
    if (live->plan) answer.activity = live->plan->rules;
    if (const Performance& performance = live->conductor.performance(); performance.has_band())
        answer.performance = with_short_times(performance);
    if (const auto& duel = live->duel) {
        answer.bot = bot_dto(duel->opponent);
        answer.ghost = duel->ghost;
        // A lesson can have a rival too; it then shows the opponent but no match rules.
        if (live->source_type == "competitive") answer.match_rules = rules_of(duel->kind);
    }
    // From here on `live` is empty. If this fails, the caller gets the error and no session id.
    TRY(leave_session(state, std::move(live)));
    return answer;
}

} // namespace

void add_session_start_routes(Router& router, AppState& state) {
    router.post<StartSessionRequest>("/api/session/start", [&](const Request&, StartSessionRequest request) {
        return start_session(state, std::move(request));
    });
}

} // namespace zorv

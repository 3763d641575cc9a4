// From a lesson, a song or an instrument to a session that waits for its player.

#include "curriculum/course.hpp"
#include "curriculum/lesson_rules.hpp"
#include "desktop/api/accounts.hpp"
#include "desktop/api/curriculum.hpp"
#include "desktop/api/library.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/api/settings.hpp"
#include "desktop/api/songs.hpp"
#include "desktop/app/attempt_history.hpp"
#include "engine/duel.hpp"

#include <algorithm>

namespace zorv {

namespace {

struct MatchSetupRequest {
    DuelKind mode{};
    Stakes stakes{};
    OpponentChoice opponent;
    bool weekly{};
};
JSON_RECORD(MatchSetupRequest, KEY(mode), KEY(stakes, Dflt), KEY(opponent, Dflt), KEY(weekly, Dflt))

struct StartSessionRequest {
    std::string account_id, source_type, source_id;
    InstrumentKind instrument{};
    SessionConfig config;
    std::optional<std::string> bot_id;
    std::optional<u64> passage_seed;
    std::optional<bool> ranked;
    std::optional<std::string> practice_difficulty;
    std::optional<u32> wave_index;
    std::optional<std::vector<f64>> recent_accuracies;
    std::optional<std::vector<u8>> weak_pitches;
    std::optional<std::string> practice_focus;
    std::optional<MatchSetupRequest> match_setup;
    std::optional<u64> variant;
    bool ghost{};
    std::optional<Checkpoint> checkpoint;
};
JSON_RECORD(StartSessionRequest, KEY(account_id), KEY(source_type), KEY(source_id), KEY(instrument),
            KEY(config, Dflt), KEY(bot_id), KEY(passage_seed), KEY(ranked, Dflt),
            KEY(practice_difficulty, Dflt), KEY(wave_index, Dflt), KEY(recent_accuracies, Dflt),
            KEY(weak_pitches, Dflt), KEY(practice_focus, Dflt), KEY(match_setup, Dflt), KEY(variant, Dflt),
            KEY(ghost, Dflt), KEY(checkpoint, Dflt))

struct StartSessionDto {
    std::string session_id;
    SongScore score;
    bool ranked{};
    SessionConfig config;
    std::optional<u64> variant;
};
JSON_RECORD(StartSessionDto, KEY(session_id), KEY(score), KEY(ranked), KEY(config), KEY(variant, Omit))

struct Wish {
    const Account& account;
    const AccountSettingsDto& settings;
    const StartSessionRequest& request;
};
using Opened = Result<std::unique_ptr<LiveSession>, ApiError>;

std::unique_ptr<LiveSession> open(const Wish& wish, SongScore score, InstrumentKind instrument,
                                  const SessionConfig& config, std::vector<FreeRegion> regions = {}) {
    auto live = std::make_unique<LiveSession>(std::make_shared<const SongScore>(std::move(score)), config,
                                              std::move(regions));
    live->instrument = instrument;
    live->tone_program = tone_program(wish.settings, instrument);
    live->source_id = wish.request.source_id;
    return live;
}

Opened open_lesson(AppState& state, const Wish& wish) {
    const LessonDef& lesson = *TRY(find_open_lesson(state, wish.account, wish.request.source_id));
    u64 variant = 0;
    if (lesson.design)
        variant = choose_variant(*lesson.design, wish.request.variant,
                                 TRY(last_set(state.store, wish.account.id, lesson.id)));
    auto score = load_lesson_score(state.paths.data_root, lesson, variant);
    if (!score) return fail(ApiError{500, score.error().message()});

    const LessonDesign& design = *lesson.design;
    auto regions = free_regions(design.variants[variant], *score);
    auto live = open(wish, std::move(*score), lesson.instrument, first_config(design, wish.request.config),
                     std::move(regions));
    live->variant = variant;
    live->design = &design;
    if (lesson.recommended_program && wish.settings.allow_lesson_tone_override)
        live->tone_program = std::min<u8>(*lesson.recommended_program, 127);
    return live;
}

Opened open_song(AppState& state, const Wish& wish) {
    const auto& [account, settings, request] = wish;
    const std::string id = state.shelf.current_id(request.source_id);
    const auto song = TRY(state.store.find_song_for_account(account.id, id));
    if (!song) return fail(ApiError{404, fmt::format("library song '{}' not found", id)});
    const u64 price = song->metadata_json["shop_cost_coins"].whole().value_or(0);
    if (price > 0 && !account.is_admin && !TRY(belongings_of(state, account.id)).own(state.shelf, id))
        return fail(ApiError{403, fmt::format("song '{}' requires purchasing in the Reward Shop ({} Coins)",
                                              song->title, price)});
    const SongEntry* entry = state.shelf.entry(id);
    auto live = open(wish, TRY(load_song(state, *song)), entry ? entry->base.instrument : request.instrument,
                     request.config);
    live->source_id = id;
    return live;
}

Opened open_free_play(AppState&, const Wish& wish) {
    const auto& request = wish.request;
    auto live = open(wish, free_play_score(request.instrument), request.instrument, request.config);
    live->free_play = true;
    return live;
}

Opened not_available(AppState&, const Wish&) { return fail(bad_request("not available yet")); }

struct Source {
    std::string_view type;
    Opened (*open)(AppState&, const Wish&);
};
constexpr Source sources[] = {
    {"lesson", open_lesson},           {"library", open_song},
    {"freeplay", open_free_play},      {"competitive", not_available},
    {"skill_practice", not_available}, {"endless_practice", not_available},
};

Result<StartSessionDto, ApiError> start_session(AppState& state, StartSessionRequest request) {
    const Account account = TRY(require_account(state, request.account_id));
    const AccountSettingsDto settings = read_settings(TRY(state.store.get_settings(account.id)));
    const auto source = std::ranges::find(sources, request.source_type, &Source::type);
    if (source == std::end(sources))
        return fail(bad_request(fmt::format("unknown session source_type '{}'", request.source_type)));
    request.config.wait_leeway_ms = std::clamp(request.config.wait_leeway_ms, 50.0, 500.0);

    auto live = TRY(source->open(state, {account, settings, request}));
    live->account_id = account.id;
    live->source_type = request.source_type;
    StartSessionDto answer{live->id, *live->session.score(), live->ranked, live->session.config(),
                           live->variant};
    replace_session(state, std::move(live));
    return answer;
}

} // namespace

void add_session_start_routes(Router& router, AppState& state) {
    router.post<StartSessionRequest>("/api/session/start", [&](const Request&, StartSessionRequest request) {
        return start_session(state, std::move(request));
    });
}

} // namespace zorv

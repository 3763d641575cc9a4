#include "desktop/api/session_openers.hpp"

#include "base/log.hpp"
#include "curriculum/course.hpp"
#include "curriculum/lesson_rules.hpp"
#include "desktop/api/library.hpp"
#include "desktop/api/songs.hpp"
#include "desktop/app/sound_settings.hpp"
#include "live/session_slot.hpp"
#include "progress/attempt_history.hpp"
#include "progress/lessons.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

std::unique_ptr<LiveSession> open(const Wish& wish, SongScore score, InstrumentKind instrument,
                                  const SessionConfig& config) {
    auto live = std::make_unique<LiveSession>(std::make_shared<const SongScore>(std::move(score)), config,
                                              mix_levels(wish.settings));
    live->instrument = instrument;
    live->tone_program = tone_program(wish.settings, instrument);
    live->source_id = wish.request.source_id;
    return live;
}

namespace {

Result<void, std::string> accompany(LiveSession& live, const Wish& wish, const BackingSource& source) {
    const AccountSettingsDto& settings = wish.settings;
    const bool keeps_voice =
        wish.request.source_type == "competitive" || !settings.allow_lesson_tone_override;
    const SessionConfig& config = live.session.config();
    const SongScore& score = *live.session.score();
    Performance performance = TRY(
        compose_backing({.score = score,
                         .source = source,
                         .seed = wish.seed,
                         .tone = keeps_voice ? std::optional(live.tone_program) : std::nullopt,
                         .count_in_bars = std::max<u8>(config.count_in_bars, 1), // it may be asked for later
                         .density_offset = settings.band_density}));
    for (const std::string& warning : performance.warnings)
        log::warn(log::program, "{}: {}", score.title, warning);
    live.band_enabled = settings.band_enabled;
    live.session.set_accompaniment(config.accompaniment_enabled && settings.band_enabled);
    live.perform(std::move(performance));
    return {};
}

} // namespace

void try_to_accompany(LiveSession& live, const Wish& wish, const BackingSource& source) {
    const auto accompanied = accompany(live, wish, source);
    if (!accompanied) log::warn(log::program, "no band for this piece: {}", accompanied.error());
}

namespace {

/// A designed lesson brings its rules. They are gentler with who has lost its concert.
Result<void, ApiError> follow_design(LiveSession& live, const Wish& wish, const LessonDef& lesson,
                                     u32 losses) {
    const LessonDesign& design = *lesson.design;
    const auto accompanied = accompany(live, wish, DesignedSet{design, lesson.id, *live.variant});
    if (!accompanied) return fail(ApiError{500, accompanied.error()});
    ActivityPlan plan = plan_activity(design, *live.session.score(), live.conductor.performance(), losses);
    if (const auto& checkpoint = wish.request.checkpoint; checkpoint && !resume(plan, *checkpoint))
        log::warn(log::program, "a checkpoint that does not belong to this concert was ignored");
    live.follow(std::move(plan));
    return {};
}

} // namespace

Opened open_lesson(ProgressState& state, const Wish& wish) {
    const LessonDef& lesson = *TRY(find_open_lesson(state, wish.account, wish.request.source_id));
    u64 variant = 0;
    if (lesson.design)
        variant = choose_variant(*lesson.design, wish.request.variant,
                                 TRY(last_set(state.store, wish.account.id, lesson.id)));
    auto score = load_lesson_score(state.paths.data_root, lesson, variant);
    if (!score) return fail(ApiError{500, score.error().message()});

    const u32 losses = TRY(rival_losses_in_a_row(state.store, wish.account.id, lesson.id));
    SessionConfig config = wish.request.config;
    config.pass_threshold_pct = lesson.pass_threshold_pct;
    if (lesson.design) config = first_config(*lesson.design, config);
    auto live = open(wish, std::move(*score), lesson.instrument, config);
    if (lesson.recommended_program && wish.settings.allow_lesson_tone_override)
        live->tone_program = std::min<u8>(*lesson.recommended_program, 127);
    if (lesson.design) {
        live->variant = variant;
        TRY(follow_design(*live, wish, lesson, losses));
    } else if (lacks_accompaniment(*live->session.score())) {
        try_to_accompany(*live, wish, piece_of(lesson));
    }
    live->duel = rival_of(wish, lesson, *live->session.score(), losses);
    return live;
}

Opened open_song(ProgressState& state, const Wish& wish) {
    const auto& [account, settings, request, seed] = wish;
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
    if (entry) {
        try_to_accompany(*live, wish, DesignedSet{entry->design, id});
    } else if (lacks_accompaniment(*live->session.score())) {
        Piece piece{.id = id, .title = song->title, .composer = song->composer};
        piece.genre = song->metadata_json["genre"].text().value_or("");
        piece.tags = json::from_value<std::vector<std::string>>(song->metadata_json["tags"])
                         .value_or(std::vector<std::string>{});
        try_to_accompany(*live, wish, piece);
    }
    return live;
}

Opened open_free_play(ProgressState&, const Wish& wish) {
    const auto& request = wish.request;
    auto live = open(wish, free_play_score(request.instrument), request.instrument, request.config);
    live->free_play = true;
    return live;
}

} // namespace zorv

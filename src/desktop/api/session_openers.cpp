#include "desktop/api/session_openers.hpp"

#include "curriculum/course.hpp"
#include "curriculum/lesson_rules.hpp"
#include "desktop/api/curriculum.hpp"
#include "desktop/api/library.hpp"
#include "desktop/api/songs.hpp"
#include "desktop/app/attempt_history.hpp"
#include "desktop/app/session_slot.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv {

std::unique_ptr<LiveSession> open(const Wish& wish, SongScore score, InstrumentKind instrument,
                                  const SessionConfig& config, std::vector<FreeRegion> regions) {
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

} // namespace zorv

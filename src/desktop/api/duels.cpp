// Matches on a piece that nobody has seen: for practice or for the rating, in the weekly race, or against
// one's own best run.

#include "base/dice.hpp"
#include "base/text.hpp"
#include "desktop/api/competition.hpp"
#include "desktop/api/session_openers.hpp"
#include "engine/piece_difficulty.hpp"
#include "progress/attempt_history.hpp"
#include "progress/course_standing.hpp"
#include "progress/weekly_context.hpp"

namespace zorv {

namespace {

/// Older interfaces name each wish by itself.
Result<MatchSetupRequest, ApiError> match_setup(const StartSessionRequest& request) {
    if (request.match_setup) return *request.match_setup;
    const auto kind = parse_duel_kind(request.source_id);
    if (!kind) return fail(bad_request(fmt::format("unknown duel mode '{}'", request.source_id)));
    MatchSetupRequest match{.mode = *kind,
                            .stakes = request.ranked == true ? Stakes::Ranked : Stakes::Practice};
    const auto text = [](const std::optional<std::string>& wish) {
        return wish ? trim(*wish) : std::string_view();
    };
    const std::string_view bot = text(request.bot_id), difficulty = text(request.practice_difficulty);
    if (!bot.empty() && bot != "auto")
        match.opponent = opponent::Profile{std::string(bot)};
    else if (match.stakes == Stakes::Ranked)
        match.opponent = opponent::Matched{};
    else if (difficulty == "intense")
        match.opponent = opponent::Relative{200};
    else if (difficulty == "easy")
        match.opponent = opponent::Relative{-200};
    return match;
}

Result<f64, ApiError> rating_of(ProgressState& state, const Wish& wish) {
    return match_mu(state, TRY(state.store.rating_or_default(wish.account.id, id(wish.request.instrument))));
}

/// Both play under the same conditions, from the first bar to the last.
Opened open_match(ProgressState& state, const Wish& wish, DuelSetup setup, Duel duel) {
    SessionConfig config = wish.request.config;
    config.tempo_factor = 1;
    config.mode = PracticeMode::Continuous;
    config.hand_filter = HandFilter::Both;
    config.loop_range_ms.reset();
    config.accompaniment_enabled |= rules_of(setup.kind).call_must_sound;
    auto live = open(wish, std::move(setup.piece.score), wish.request.instrument, config);
    live->source_id = json::name(setup.kind);
    live->backing = std::move(setup.piece.backing);
    try_to_accompany(*live, wish, MatchPiece{*live->backing});
    duel.kind = setup.kind;
    duel.seed = wish.seed;
    duel.player_mu = TRY(rating_of(state, wish));
    duel.opponent = std::move(setup.opponent);
    duel.run = std::move(setup.run);
    live->duel = std::move(duel);
    return live;
}

Opened open_weekly_run(ProgressState& state, const Wish& wish) {
    const WeeklyContext context = TRY(weekly_context(state, wish.account.id, wish.request.instrument));
    const WeeklyChallengeRow week = this_week(context);
    return open_match(state, wish, weekly_duel(context, week), {.week = week});
}

/// The player's best run, if its duel can be had again.
Result<std::unique_ptr<LiveSession>, ApiError> open_ghost_race(ProgressState& state, const Wish& wish,
                                                               const DuelRequest& wanted) {
    auto ghost = TRY(best_ghost(state.store, wish.account.id, wanted.instrument, wanted.kind));
    if (!ghost) return nullptr;
    auto setup = repeat_duel(wanted, ghost->recipe);
    if (!setup) return nullptr;
    ghost->recipe.candidate = setup->piece.candidate;
    return open_match(state, {wish.account, wish.settings, wish.request, ghost->recipe.seed},
                      std::move(*setup), {.recipe = ghost->recipe, .ghost = std::move(ghost->run)});
}

} // namespace

std::optional<Duel> rival_of(const Wish& wish, const LessonDef& lesson, const SongScore& score, u32 losses) {
    const auto names_somebody = [](const auto& id) { return id && !is_blank(*id); };
    if (!names_somebody(lesson.rival_bot_id) && !names_somebody(wish.request.bot_id)) return {};
    const PieceDifficulty difficulty = piece_difficulty(score);
    Duel duel{.opponent = piece_rival((difficulty.pitch + difficulty.rhythm) / 2, losses), .seed = wish.seed};
    // In a concert with a design he has a part of his own.
    if (!lesson.design) duel.run = simulate_run(score, duel.opponent, mix_seeds({duel.seed, 7}));
    return duel;
}

Opened open_duel(ProgressState& state, const Wish& wish) {
    const auto& [account, settings, request, seed] = wish;
    const MatchSetupRequest match = TRY(match_setup(request));
    if (match.weekly) return open_weekly_run(state, wish);

    const bool ranked = match.stakes == Stakes::Ranked;
    const CourseStanding standing = TRY(course_standing(state, account.id, request.instrument));
    const DuelRequest wanted{
        .instrument = request.instrument,
        .kind = match.mode,
        .tuning = own_tuning(settings, request.instrument),
        .learned_skills = standing.learned_skills,
        .opponent = match.opponent,
        .player_mu = ranked ? TRY(rating_of(state, wish)) : standing.skill_mu,
        .seed = seed,
        .ranked = ranked,
    };
    if (request.ghost && !ranked)
        if (auto race = TRY(open_ghost_race(state, wish, wanted))) return race;

    const auto memory = TRY(practice_memory(state.store, account.id, request.instrument));
    auto setup = setup_duel(wanted, memory.heard);
    if (!setup) return fail(ApiError{404, "opponent not found"});
    Duel duel;
    if (!ranked) duel.recipe = recipe_of(wanted, setup->piece);
    auto live = TRY(open_match(state, wish, std::move(*setup), std::move(duel)));
    live->ranked = ranked;
    return live;
}

} // namespace zorv

/*
 * Reads back from stored attempts what later sessions depend on: failures and losses in a row, the
 * last set played, what was heard in practice, the learner's model and the best ghost. Each
 * function asks the store for attempts, newest or best first, and picks a few keys out of their
 * breakdown. An attempt whose breakdown lacks those keys is skipped or ends a count, but does not
 * make the call fail. ghost_value is the writing side of what best_ghost reads.
 */
#include "desktop/app/attempt_history.hpp"

#include "engine/duel.hpp"

#include <algorithm>

namespace zorv {

namespace {

// The counts look at no more than `recent` attempts, so a row of failures or losses is never
// longer than 20.
constexpr std::size_t recent = 20, composed_recently = 300;

// The fields are plain JSON values, so one of an unexpected type spoils only itself and not the
// whole record.
struct Outcome {
    json::Value practice_mode, passed, variant;
};
JSON_RECORD(Outcome, KEY(practice_mode, Dflt), KEY(passed, Dflt), KEY(variant, Dflt))

struct Concert {
    json::Value rival_outcome;
};
JSON_RECORD(Concert, KEY(rival_outcome, Dflt))

struct Heard {
    json::Value fingerprints;
};
JSON_RECORD(Heard, KEY(fingerprints, Dflt))

struct StoredGhost {
    // Written by ghost_value and read by best_ghost: a changed key makes the ghosts stored so far
    // unreadable.
    u32 total{};
    f64 step_ms{};
    std::vector<u32> scores;
    DuelRecipe recipe;
};
JSON_RECORD(StoredGhost, KEY(total), KEY(step_ms), KEY(scores), KEY(recipe))

struct Raced {
    std::optional<StoredGhost> ghost;
};
JSON_RECORD(Raced, KEY(ghost))

struct Learned {
    std::optional<LearnerState> learner;
};
JSON_RECORD(Learned, KEY(learner))

PracticeMemory remember(const std::vector<PerformanceAttempt>& attempts, InstrumentKind instrument) {
    PracticeMemory memory;
    for (const PerformanceAttempt& attempt : attempts) {
        // The store was asked for all instruments, so fewer attempts than its limit may be left
        // here.
        if (attempt.instrument != id(instrument)) continue;
        if (attempt.mode == "endless_practice") {
            // The newest model knows the waves before it.
            if (!memory.learner) memory.learner = read_breakdown<Learned>(attempt).learner;
            // A wave's own fingerprints are not gathered; practice_memory adds those of the model.
            continue;
        }
        const auto composed = read_breakdown<Heard>(attempt);
        for (const json::Value& fingerprint : composed.fingerprints.array())
            if (const auto value = fingerprint.whole()) memory.heard.push_back(*value);
    }
    // The newest attempt came first and now stands last: 7, 8 from the newest and 5, 6 from an
    // older one become 6, 5, 8, 7.
    std::ranges::reverse(memory.heard);
    return memory;
}

// Goes back wave by wave until a model can be read, or until the store has no more waves.
DbResult<std::optional<LearnerState>> newest_learner(Repository& store, std::string_view account_id,
                                                     InstrumentKind instrument) {
    for (i64 place = 0;; ++place) {
        const auto wave = TRY(store.latest_take(account_id, "endless_practice", id(instrument), place));
        if (!wave) return std::nullopt;
        if (auto learner = read_breakdown<Learned>(*wave).learner) return learner; // else it is damaged
    }
}

} // namespace

u32 failed_tries(Repository& store, std::string_view account_id, std::string_view lesson_id) {
    u32 count = 0;
    // A failed query counts as no failures, unlike in the functions below, which pass the error
    // on.
    const auto attempts = store.list_attempts(account_id, lesson_id, recent);
    if (!attempts) return 0;
    for (const PerformanceAttempt& attempt : *attempts) {
        const auto outcome = read_breakdown<Outcome>(attempt);
        if (is_demo(outcome.practice_mode)) continue;
        // An attempt without a verdict ends the row just as a passed one does. Newest first,
        // failed, demo, failed, passed, failed gives 2.
        if (outcome.passed.boolean() != false) break;
        ++count;
    }
    return count;
}

DbResult<u32> rival_losses_in_a_row(Repository& store, std::string_view account_id,
                                    std::string_view lesson_id) {
    u32 count = 0;
    for (const PerformanceAttempt& attempt : TRY(store.list_attempts(account_id, lesson_id, recent))) {
        const auto concert = read_breakdown<Concert>(attempt);
        if (concert.rival_outcome.text() == json::name(MatchOutcome::Win)) break;
        // Adds 1 for a loss and 0 for all else. A draw or an attempt without a rival neither
        // counts nor ends the row: loss, draw, loss, win gives 2.
        count += concert.rival_outcome.text() == json::name(MatchOutcome::Loss);
    }
    return count;
}

DbResult<std::optional<PlayedSet>> last_set(Repository& store, std::string_view account_id,
                                            std::string_view lesson_id) {
    for (const PerformanceAttempt& attempt : TRY(store.list_attempts(account_id, lesson_id, recent))) {
        const auto outcome = read_breakdown<Outcome>(attempt);
        const auto variant = outcome.variant.whole();
        const auto passed = outcome.passed.boolean();
        // All three must hold, so an older attempt is taken when the newest has no variant or no
        // verdict.
        if (variant && passed && !is_demo(outcome.practice_mode)) return PlayedSet{*variant, *passed};
    }
    return std::nullopt;
}

DbResult<PracticeMemory> practice_memory(Repository& store, std::string_view account_id,
                                         InstrumentKind instrument) {
    PracticeMemory memory;
    // Waves are long to read, and the model of a recent one says all that older ones would.
    for (const std::size_t takes : {recent, composed_recently}) {
        // Replaces the memory as a whole, so the second, longer look does not list the first 20
        // attempts twice.
        memory = remember(TRY(store.list_attempts(account_id, {}, takes)), instrument);
        if (memory.learner) break;
    }
    // After a long time on other instruments, too.
    if (!memory.learner) memory.learner = TRY(newest_learner(store, account_id, instrument));
    // The model's fingerprints go to the end, behind those of the single pieces.
    if (memory.learner)
        memory.heard.insert(memory.heard.end(), memory.learner->fingerprints.begin(),
                            memory.learner->fingerprints.end());
    return memory;
}

DbResult<std::optional<Ghost>> best_ghost(Repository& store, std::string_view account_id,
                                          InstrumentKind instrument, DuelKind kind) {
    // `place` counts down the ranking from the best race: if 0 can't be read, 1 is tried, and none
    // at all gives no ghost.
    for (i64 place = 0;; ++place) {
        const auto attempt = TRY(store.best_race(account_id, json::name(kind), id(instrument), place));
        if (!attempt) return std::nullopt;
        auto ghost = read_breakdown<Raced>(*attempt).ghost;
        if (!ghost) continue; // damaged
        return Ghost{{.source_type = attempt->mode,
                      .source_id = attempt->source_id,
                      .total = ghost->total,
                      .step_ms = ghost->step_ms,
                      .scores = std::move(ghost->scores),
                      .recorded_at = answer_text(attempt->recorded_at)},
                     std::move(ghost->recipe)};
    }
}

// The result belongs under the key "ghost" of a breakdown, where best_ghost looks for it.
json::Value ghost_value(const ScoreTimeline& run, const DuelRecipe& recipe) {
    return json::to_value(StoredGhost{run.total, static_cast<f64>(run.step_ms), run.scores, recipe});
}

} // namespace zorv

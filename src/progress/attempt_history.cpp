/*
 * Answers questions about an account from its stored takes, most of which lie in the JSON
 * breakdown of each take. The lists come newest first, so the functions walk back in time and stop
 * at the first take that settles the matter. A breakdown that cannot be read is passed over or
 * read as no answer, while errors of the store are returned, except in failed_tries.
 */
#include "progress/attempt_history.hpp"

#include "engine/duel.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr std::size_t recent = 20, composed_recently = 300;

/// None when it is missing or damaged.
template <class T, class Member> auto read_detail(const PerformanceAttempt& take, Member T::*member) {
    return json::parse_member(take.breakdown_json, member);
}

bool is_demo(const PerformanceAttempt& take) {
    return read_detail(take, &TakeDetails::practice_mode) == PracticeMode::DemoListen;
}

PracticeMemory remember(const std::vector<PerformanceAttempt>& attempts, InstrumentKind instrument) {
    PracticeMemory memory;
    for (const PerformanceAttempt& attempt : attempts) {
        // Takes on other instruments are dropped only after the list was cut to its length, so
        // they use up places in it.
        if (attempt.instrument != id(instrument)) continue;
        if (attempt.mode == "endless_practice") {
            // The newest model knows the waves before it.
            if (!memory.learner) memory.learner = read_detail(attempt, &SessionDetails::learner);
            continue;
        }
        const json::Value heard =
            json::parse_member<json::Value>(attempt.breakdown_json, &SessionDetails::fingerprints);
        for (const json::Value& fingerprint : heard.array())
            if (const auto value = fingerprint.whole()) memory.heard.push_back(*value);
    }
    // Collected newest first, wanted oldest first.
    std::ranges::reverse(memory.heard);
    return memory;
}

DbResult<std::optional<LearnerState>> newest_learner(Repository& store, std::string_view account_id,
                                                     InstrumentKind instrument) {
    // Goes back one wave per query until a model can be read or no wave is left, so the cost grows
    // only with damaged waves.
    for (i64 place = 0;; ++place) {
        const auto wave = TRY(store.latest_take(account_id, "endless_practice", id(instrument), place));
        if (!wave) return std::nullopt;
        if (auto learner = read_detail(*wave, &SessionDetails::learner)) return learner; // else it is damaged
    }
}

} // namespace

u32 failed_tries(Repository& store, std::string_view account_id, std::string_view lesson_id) {
    u32 count = 0;
    const auto attempts = store.list_attempts(account_id, lesson_id, recent);
    if (!attempts) return 0;
    for (const PerformanceAttempt& attempt : *attempts) {
        if (is_demo(attempt)) continue;
        // A take without a readable verdict ends the count just as a passed one does. From the
        // newest back, failed, demo, failed, passed gives 2.
        if (read_detail(attempt, &TakeDetails::passed) != false) break;
        ++count;
    }
    return count;
}

DbResult<u32> rival_losses_in_a_row(Repository& store, std::string_view account_id,
                                    std::string_view lesson_id) {
    u32 count = 0;
    for (const PerformanceAttempt& attempt : TRY(store.list_attempts(account_id, lesson_id, recent))) {
        const auto outcome = read_detail(attempt, &SessionDetails::rival_outcome);
        if (outcome == MatchOutcome::Win) break;
        // A take with another outcome, or with none, neither counts nor ends the row: loss, none,
        // loss, win gives 2.
        count += outcome == MatchOutcome::Loss;
    }
    return count;
}

DbResult<std::optional<PlayedSet>> last_set(Repository& store, std::string_view account_id,
                                            std::string_view lesson_id) {
    for (const PerformanceAttempt& attempt : TRY(store.list_attempts(account_id, lesson_id, recent))) {
        const auto variant = read_detail(attempt, &SessionDetails::variant);
        const auto passed = read_detail(attempt, &TakeDetails::passed);
        // Demos and takes that lack either the set or the verdict are passed over, so the answer
        // may come from an older take.
        if (variant && passed && !is_demo(attempt)) return PlayedSet{*variant, *passed};
    }
    return std::nullopt;
}

DbResult<PracticeMemory> practice_memory(Repository& store, std::string_view account_id,
                                         InstrumentKind instrument) {
    PracticeMemory memory;
    // Waves are long to read, and the model of a recent one says all that older ones would.
    for (const std::size_t takes : {recent, composed_recently}) {
        // The longer list contains the recent takes again, so its result replaces the first one
        // instead of being added to it. If the recent takes already hold a model, the longer list
        // is not read.
        memory = remember(TRY(store.list_attempts(account_id, {}, takes)), instrument);
        if (memory.learner) break;
    }
    // After a long time on other instruments, too.
    if (!memory.learner) memory.learner = TRY(newest_learner(store, account_id, instrument));
    // The waves' own fingerprints were left out in remember; they come in here through the model,
    // after those of the other takes.
    if (memory.learner)
        memory.heard.insert(memory.heard.end(), memory.learner->fingerprints.begin(),
                            memory.learner->fingerprints.end());
    return memory;
}

DbResult<std::optional<Ghost>> best_ghost(Repository& store, std::string_view account_id,
                                          InstrumentKind instrument, DuelKind kind) {
    // Place counts down the ranking from the best race. One whose ghost cannot be read gives way
    // to the next best, until the store has no more.
    for (i64 place = 0;; ++place) {
        const auto attempt = TRY(store.best_race(account_id, json::name(kind), id(instrument), place));
        if (!attempt) return std::nullopt;
        auto ghost = read_detail(*attempt, &SessionDetails::ghost);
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

} // namespace zorv

#pragma once
// What the stored takes of an account tell.

#include "compose/learner.hpp"
#include "curriculum/lesson_rules.hpp"
#include "db/repository.hpp"
#include "desktop/app/live_duel.hpp"

namespace zorv {

/// The keys of a take's breakdown that `Keys` names: a record of json::Values, which take whatever is there.
/// All else is passed over, for breakdowns hold large lists.
template <class Keys> Keys read_breakdown(std::string_view breakdown) {
    return json::parse<Keys>(breakdown).value_or(Keys{});
}
template <class Keys> Keys read_breakdown(const PerformanceAttempt& attempt) {
    return read_breakdown<Keys>(attempt.breakdown_json);
}

/// The program played and the learner listened: that is no result. Takes the breakdown's "practice_mode".
inline bool is_demo(const json::Value& practice_mode) {
    return practice_mode.text() == json::name(PracticeMode::DemoListen);
}

inline bool is_demo(const AttemptOutcome& take) {
    return take.practice_mode == json::name(PracticeMode::DemoListen);
}

/// How often a lesson was failed since it was last passed, of its last 20 takes. An unreadable store is no
/// reason to fail with a result at hand: it counts as none.
u32 failed_tries(Repository& store, std::string_view account_id, std::string_view lesson_id);
/// How many of its concerts against a rival were lost since one was won, of the last 20 takes.
DbResult<u32> rival_losses_in_a_row(Repository& store, std::string_view account_id,
                                    std::string_view lesson_id);
/// The set that was played when the lesson was last graded.
DbResult<std::optional<PlayedSet>> last_set(Repository& store, std::string_view account_id,
                                            std::string_view lesson_id);

/// What an account's takes on an instrument tell those who compose for it.
struct PracticeMemory {
    std::optional<LearnerState> learner; // of endless practice, as the last wave left it, however long ago
    std::vector<u64> heard; // fingerprints of composed pieces among the last 300 takes, oldest first
};
DbResult<PracticeMemory> practice_memory(Repository& store, std::string_view account_id,
                                         InstrumentKind instrument);

struct Ghost {
    GhostRunDto run;
    DuelRecipe recipe;
};
/// The best of the last 300 duels of a kind; of equal ones the latest.
DbResult<std::optional<Ghost>> best_ghost(Repository& store, std::string_view account_id,
                                          InstrumentKind instrument, DuelKind kind);

/// What a duel leaves in its breakdown for `best_ghost`.
json::Value ghost_value(const ScoreTimeline& run, const DuelRecipe& recipe);

} // namespace zorv

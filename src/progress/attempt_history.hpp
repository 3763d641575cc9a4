#pragma once
// What the stored takes of an account tell.

#include "curriculum/lesson_rules.hpp"
#include "db/repository.hpp"
#include "progress/take_details.hpp"

namespace zorv {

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

} // namespace zorv

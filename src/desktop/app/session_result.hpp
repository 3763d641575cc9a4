#pragma once
// What a practice session has come to, in plain values that outlive it.

#include "progress/practice_record.hpp"

namespace zorv {

struct LiveSession;

struct SessionResult {
    bool is_free_play{}; // nothing of it is kept
    PracticeRun run;
    std::optional<TakeGrade> grade;      // of a designed lesson
    std::optional<MatchVerdict> verdict; // against a rival, when the learner played in time
};
SessionResult result_of(const LiveSession& live);

/// For a session that ends without a result. If it was a ranked match, it is decided: by its points when it
/// had come to its end, else it is lost, once the first note was due.
std::optional<PlayedMatch> match_left_behind(const LiveSession& live);

} // namespace zorv

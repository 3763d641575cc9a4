#pragma once
// Learners who try out a lesson by its own rules. What a careful beginner cannot pass, no learner can; nobody
// may pass by sitting there, by hitting the keys at random or without what the lesson teaches; and who plays
// all of it deserves all stars.

#include "perform/activity_plan.hpp"

#include <memory>

namespace zorv {

enum class Learner : u8 {
    Flawless,
    Beginner,  // 15 ms late, 70 ms beside the beat, and a wrong key before 6 of 100 notes
    Scattered, // every note 150 ms early or late
    Sparse,    // leaves out every second note
    Silent,
    Random
};

/// One take of a lesson's set. None when the piece never comes to its end. The same seed plays the same.
std::optional<TakeGrade> play_take(const ActivityPlan& plan, std::shared_ptr<const SongScore> score,
                                   const SessionConfig& config, Learner learner, u64 seed);

} // namespace zorv

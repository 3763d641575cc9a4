#pragma once
// Whether notes of the learner's own do what was asked. The words of the goal are the rules: "three different
// keys", "leave a rest", "end on C or E", "one note is enough".

#include "perform/take.hpp"

namespace zorv {

/// None when the answer is good, else what it lacks first.
std::optional<MarkHint> judge_free_window(const ActivityPlan& plan, const Take& take,
                                          const FreeWindow& window);

/// The pitch classes on which a goal wants the answer to end.
std::vector<u8> ending_notes(std::string_view goal);

} // namespace zorv

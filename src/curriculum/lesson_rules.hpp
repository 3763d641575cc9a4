#pragma once
// What a designed lesson decides itself, whatever its learner has chosen.

#include "curriculum/design.hpp"
#include "engine/session_config.hpp"

#include <optional>

namespace zorv {

/// How the lesson begins.
SessionConfig first_config(const LessonDesign& design, SessionConfig chosen);
/// How it goes on when the learner changes something.
SessionConfig allowed_config(Activity activity, WaitPolicy policy, SessionConfig chosen);

struct PlayedSet {
    u64 variant{};
    bool passed{};
};
/// The index of the set to play: the wished one, or what follows from the last one.
u64 choose_variant(const LessonDesign& design, std::optional<u64> wish, std::optional<PlayedSet> last);

} // namespace zorv

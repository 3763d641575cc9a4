/*
 * Settles how a lesson is played from its design and the learner's choice. first_config puts in
 * the design's starting values and ends in allowed_config, so the start obeys the same limits as
 * later changes; choose_variant picks the set.
 */
#include "curriculum/lesson_rules.hpp"

#include <algorithm>

namespace zorv {

SessionConfig first_config(const LessonDesign& design, SessionConfig chosen) {
    chosen.pass_threshold_pct = design.success.target_pct;
    chosen.count_in_bars = design.count_in_bars;
    if (design.wait_policy == WaitPolicy::FreeTime && chosen.mode != PracticeMode::DemoListen) {
        chosen.mode = PracticeMode::WaitForNotes;
        chosen.count_in_bars = 0;
    }
    return allowed_config(design.activity, design.wait_policy, chosen);
}

SessionConfig allowed_config(Activity activity, WaitPolicy policy, SessionConfig chosen) {
    const bool waits = chosen.mode == PracticeMode::WaitForNotes;
    if (policy == WaitPolicy::Never && waits) chosen.mode = PracticeMode::Continuous;
    if (policy == WaitPolicy::FreeTime) chosen.free_pace = waits;
    if (activity == Activity::Duet) chosen.hand_filter = HandFilter::Both;
    return chosen;
}

u64 choose_variant(const LessonDesign& design, std::optional<u64> wish, std::optional<PlayedSet> last) {
    // At least 1, so that the remainders below are defined for a design without variants.
    const u64 count = std::max<u64>(design.variants.size(), 1);
    if (wish) return *wish % count;
    if (!last) return 0;
    // Who has seen a piece can't read it at first sight again.
    const bool next = last->passed || design.activity == Activity::SightRead;
    // After passing index 2 of three sets, (2 + 1) % 3 = 0 leads back to the first.
    return (last->variant % count + next) % count;
}

} // namespace zorv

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
    return allowed_config(design, chosen);
}

SessionConfig allowed_config(const LessonDesign& design, SessionConfig chosen) {
    const bool waits = chosen.mode == PracticeMode::WaitForNotes;
    if (design.wait_policy == WaitPolicy::Never && waits) chosen.mode = PracticeMode::Continuous;
    if (design.wait_policy == WaitPolicy::FreeTime) chosen.free_pace = waits;
    if (design.activity == Activity::Duet) chosen.hand_filter = HandFilter::Both;
    return chosen;
}

u64 choose_variant(const LessonDesign& design, std::optional<u64> wish, std::optional<PlayedSet> last) {
    const u64 count = std::max<u64>(design.variants.size(), 1);
    if (wish) return *wish % count;
    if (!last) return 0;
    // Who has seen a piece can't read it at first sight again.
    const bool next = last->passed || design.activity == Activity::SightRead;
    return (last->variant % count + next) % count;
}

std::vector<FreeRegion> free_regions(const design::Variant& variant, const SongScore& score) {
    std::vector<FreeRegion> regions;
    const auto start_of = [&](u32 bar) {
        if (bar < score.measures.size()) return score.measures[bar].start_ms;
        return score.measures.empty() ? 0
                                      : score.measures.back().start_ms + score.measures.back().duration_ms;
    };
    for (const design::FreeRegion& bars : variant.free_regions)
        regions.push_back({start_of(bars.start_bar), start_of(bars.end_bar)});
    return regions;
}

} // namespace zorv

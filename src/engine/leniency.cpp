/*
 * Holds two fixed sets of tolerances and picks one by instrument: one for the piano, one shared by
 * all other kinds. Both are constants with static storage, so the reference handed out stays valid
 * for the whole run.
 */
#include "engine/leniency.hpp"

#include "engine/session_rules.hpp"

namespace zorv {

namespace {

constexpr Leniency keys{.strummed = false,
                        .miss_after_ms = 180,
                        .miss_after_more = {0},
                        .chord_spread = {300},
                        .strum_early_ms = 0,
                        .strum = {1},
                        .extra_before_ms = 0,
                        .extra_after_ms = 0,
                        .repeat = {0},
                        .repeat_memory = {0},
                        .points_perfect_ms = rules::perfect_ms,
                        .points_good_ms = rules::good_ms,
                        .points_missed_ms = 180};

// The numbers hang together: points_missed_ms is 330, which is miss_after_ms and miss_after_more
// added up, 180 + 150. Change one and look at the others.
constexpr Leniency strings{.strummed = true,
                           .miss_after_ms = 180,
                           .miss_after_more = {150},
                           .chord_spread = {450},
                           .strum_early_ms = 450,
                           .strum = {1},
                           .extra_before_ms = 180,
                           .extra_after_ms = 220,
                           .repeat = {240},
                           .repeat_memory = {2600},
                           .points_perfect_ms = 80,
                           .points_good_ms = 160,
                           .points_missed_ms = 330};

} // namespace

// The test names only the piano, so a kind added to the enum later falls to the strings.
const Leniency& leniency(InstrumentKind instrument) {
    return instrument == InstrumentKind::Piano ? keys : strings;
}

} // namespace zorv

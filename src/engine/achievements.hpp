#pragma once
// Milestones of an account's practice, each earned once and paid with experience and coins.

#include "core/instrument.hpp"
#include "engine/session_config.hpp"
#include "engine/session_summary.hpp"

#include <set>
#include <string>
#include <vector>

namespace zorv {

struct Achievement {
    std::string id; // stored with the account
    std::string title;
    std::string icon;
    u32 xp_bonus{};
    u32 coin_bonus{};
    std::string description;
};
JSON_RECORD(Achievement, KEY(id), KEY(title), KEY(description), KEY(icon), KEY(xp_bonus), KEY(coin_bonus))

struct AchievementRun {
    SessionSummary summary;
    InstrumentKind instrument{};
    PracticeMode mode{};
    HandFilter hand_filter{};
    f64 tempo_factor = 1.0;
    bool used_sustain_pedal{};
    bool is_lesson{};
};

/// What the account has done so far. Runs are added up; the last five are known from elsewhere.
struct AchievementStats {
    u64 accurate_notes{};
    f64 fastest_tempo{};
    u32 best_combo{}; // of failed runs too
    u32 lessons_passed{};
    u32 three_star_passes{};
    u32 pedal_passes{};
    u32 both_hands_passes{};
    u32 guitar_passes{};
    u32 continuous_passes{};
    u32 flawless_passes{};

    f64 best_rating{};
    u32 ranked_wins{};
    u32 current_streak{};
    u32 longest_streak{};
    u32 imported_songs{};

    void add_run(const AchievementRun& run);
};

const std::vector<Achievement>& achievement_catalogue();

/// What these statistics earn beyond the achievements that the account has, in the catalogue's order.
std::vector<Achievement> newly_earned(const AchievementStats& stats,
                                      const std::set<std::string>& unlocked_ids);

} // namespace zorv

#pragma once
// The days on which somebody practised, and what they had set themselves. The streak is counted from them, so
// that days which come to light later, from another machine or after a clock was set right, count like all.

#include "core/streak.hpp"

namespace zorv {

struct PracticeDay {
    u8 sessions = 0;
    std::optional<i32> minutes_ahead; // of UTC, as the clock showed it
};
JSON_RECORD(PracticeDay, KEY(sessions), KEY(minutes_ahead, Omit))

struct TargetChange {
    u8 target = 5;
    u32 number = 0; // of the changes on that day the last one holds
};
JSON_RECORD(TargetChange, KEY(target), KEY(number))

struct PracticeLog {
    StreakState before; // what was settled before the days that are listed
    std::map<std::string, PracticeDay> days;
    std::map<std::string, TargetChange> targets; // from that day on

    void practise(WallDay today);
    void set_weekly_target(u8 wanted, Day today);
    /// Takes over what the same learner did on another machine. Afterwards both count the same.
    void join(PracticeLog other, Day today);
    /// The streak up to the last practice. Days that are still to come were dated by a wrong clock: they
    /// wait, since it may be today's that is wrong.
    StreakState count(WallDay today) const;

    /// Mends what a stored log may hold.
    void normalize();

private:
    void settle_through(std::string day);
    StreakState count_through(const std::string& day) const;
};
JSON_RECORD(PracticeLog, KEY(before, Dflt), KEY(days, Dflt), KEY(targets, Dflt))

} // namespace zorv

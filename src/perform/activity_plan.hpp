#pragma once
// What a designed lesson asks for, laid out in time over its performance. The plan outlives every restart of
// the practice; how a take stands against it is computed anew each time it is asked for.

#include "perform/activity.hpp"
#include "perform/performance.hpp"

namespace zorv {

/// Bramble, who plays the same each time and so is judged beforehand.
struct PlannedRival {
    struct Note {
        f64 time_ms{};
        f64 quality{}; // 0 to 1
    };
    std::vector<Note> notes;
    MatchPoints points; // at the end
};

struct ActivityPlan {
    ActivityRules rules;
    std::vector<Echo> echoes;
    std::vector<FreeWindow> free;
    std::vector<Span> stops, drop_outs;
    std::vector<f64> scratches_ms;
    std::vector<PerformanceCue> cues;
    std::vector<PerformanceSection> sections;
    std::vector<f64> bar_starts_ms;
    std::optional<PlannedRival> rival;
    std::optional<Checkpoint> checkpoint; // where a concert goes on
    f64 duration_ms{}, beat_ms{};

    f64 start_ms() const { return checkpoint ? checkpoint->start_ms : -std::numeric_limits<f64>::infinity(); }
};

/// The rival is a little weaker after each concert that the learner has lost in a row.
ActivityPlan plan_activity(const LessonDesign& design, const SongScore& score, const Performance& performance,
                           u32 losses);

/// Tells a new session what it has to know of the plan.
void prepare(PracticeSession& session, const ActivityPlan& plan);

/// Lets a concert go on from where an earlier try failed. False when the checkpoint belongs to another one.
bool resume(ActivityPlan& plan, const Checkpoint& checkpoint);

} // namespace zorv

#pragma once
// Where the steps of a lane's pattern fall in the bars of a piece.

#include "band/notes.hpp"

namespace zorv::band {

/// Step `index` of `count` in a beat, from its start to its end; none when it never sounds.
struct Stretch {
    u64 start{}, end{};
};
std::optional<Stretch> step_in_beat(const BandPlan& plan, const PlanBeat& beat, std::size_t count,
                                    std::size_t index);

/// Whether a swinging band has to do without swing, because the learner plays even eighths.
bool plays_evenly(const BandPlan& plan);

/// Whether a lane of the bar's groove is among those that sound in the bar.
bool is_active(const BandPlan& plan, const PlanBar& bar, const Lane& lane);
/// Whether its pattern does: not in bars of other grooves, and not in the ending.
bool plays_in(const BandPlan& plan, const PlanBar& bar, u64 groove, const Lane& lane);
std::vector<const Lane*> active_lanes(const BandPlan& plan, const PlanBar& bar);

/// All strokes of a lane of the groove, or all stretches that it holds.
std::vector<LaneHit> collect_hits(const BandPlan& plan, u64 groove, const Lane& lane);

/// Whether the part's own lane plays in the hit's bar.
bool is_own(const LanePart& part, const LaneHit& hit);
/// What the part's player has to play, in its groove and in the others.
struct PlayersLane {
    u64 groove{};
    const Lane* lane{};
};
std::vector<PlayersLane> lanes_of_player(const LanePart& part);
/// The part's hits, and between them those of the same player in other grooves: who looks at all of them goes
/// on from there, and need not leap when the next section begins.
std::vector<LaneHit> through_all_grooves(const LanePart& part);

} // namespace zorv::band

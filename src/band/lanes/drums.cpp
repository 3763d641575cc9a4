#include "band/lanes/lanes.hpp"

namespace zorv::band {

namespace {

constexpr u8 hi_hat = 42, open_hi_hat = 46, ride = 51;

/// In some takes the drummer goes over to the ride cymbal in every other section that is no verse.
bool goes_to_ride(const BandPlan& plan) {
    return plan.request.seed != 0 && plan.style.fill == FillKind::Kit && plan.chance(Draw::Ride) < 0.6;
}

} // namespace

void play_drums(const LanePart& part) {
    const u8 key = part.lane.drum_key;
    const bool may_ride = key == hi_hat && goes_to_ride(part.plan);
    for (const LaneHit& hit : part.hits) {
        const PlanBar& bar = part.plan.bars[hit.bar];
        const f32 velocity = hit.symbol == 'X' ? 104 : hit.symbol == 'g' ? 44 : 84;
        const f32 weight = velocity / 40 + (hit.on_beat ? (hit.beat == 0 ? 4 : 1) : 0);
        const bool on_ride =
            may_ride && bar.density > 2 && bar.section % 2 == 1 && bar.kind != SectionKind::A;
        part.add(hit.start, hit.length,
                 on_ride             ? ride
                 : hit.symbol == 'o' ? open_hi_hat
                                     : key,
                 velocity, weight);
    }
}

} // namespace zorv::band

// A slow line through the most telling tones of the chords.

#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"
#include "base/enum_table.hpp"

#include <cmath>
#include <limits>

namespace zorv::band {

namespace {

constexpr EnumTable<Register, f32> targets{{55, 66, 80}};
constexpr f32 reach = 16; // from there: below or above it would be another part
constexpr f32 interval_costs[] = {2.5, 1.5, 1.5, 0, 0, 1.5, 1.5, 1.5, 1.5, 1.5, 0, 0};

u16 pitch_classes_of(const std::array<u32, 256>& held) {
    u16 classes = 0;
    for (std::size_t key = 0; key < held.size(); ++key)
        if (held[key] > 0) classes |= 1 << key % 12;
    return classes;
}

/// A line that stood still would be a drone: after two bars of one chord it moves on to another of its tones.
std::vector<LaneHit> with_moves(const BandPlan& plan, const std::vector<LaneHit>& hits) {
    std::vector<LaneHit> moves;
    for (const LaneHit& hit : hits) {
        const u64 end = hit.start + hit.length;
        moves.push_back(hit);
        for (u64 bar = hit.bar + 2; bar < plan.bars.size() && plan.bars[bar].start < end; bar += 2) {
            const u64 start = plan.bars[bar].start;
            moves.back().length = start - moves.back().start;
            moves.push_back({start, end - start, bar, 0});
        }
    }
    return moves;
}

} // namespace

void play_guide(const LanePart& part) {
    const BandInstrument instrument = part.instrument();
    const f32 target = targets[part.lane.reg];
    SoundingKeys player(part.plan.request.player_notes), long_notes(part.plan.long_notes);
    std::optional<int> previous;
    std::optional<std::size_t> previous_chord;
    for (const LaneHit& hit : with_moves(part.plan, part.hits)) {
        const u16 played = pitch_classes_of(player.during(hit.start, hit.start + hit.length));
        const std::size_t index = part.plan.chord_at(hit.start);
        const BandChord& chord = part.plan.chords[index];
        const auto avoid = part.kept_free(index);
        const std::bitset<128> rubbing = keys_rubbing(long_notes.during(hit.start, hit.start + hit.length));
        const auto is_taken = [&](int key) {
            return is_in_any(avoid, key) || rubbing[static_cast<std::size_t>(key)];
        };
        std::optional<int> best;
        f32 best_cost = std::numeric_limits<f32>::max();
        for (int key = instrument.lowest; key <= instrument.highest; ++key) {
            if (std::abs(static_cast<f32>(key) - target) > reach) continue;
            const int interval = (key + 12 - chord.root) % 12;
            if (!(chord_tone_set(chord.quality) >> interval & 1)) continue;
            const f32 from_target = std::abs(static_cast<f32>(key) - target);
            f32 cost = 0.15f * from_target + interval_costs[interval];
            cost += previous ? static_cast<f32>(std::abs(key - *previous)) : 0.4f * from_target;
            if (played >> key % 12 & 1) cost += 3;
            if (key == previous && index == previous_chord) cost += 8;
            if (is_taken(key)) cost += 60;
            if (cost >= best_cost) continue;
            best = key;
            best_cost = cost;
        }
        if (!best || is_taken(*best)) continue;
        part.add(hit.start, hit.length, *best, 72, 3);
        previous = best;
        previous_chord = index;
    }
}

} // namespace zorv::band

// A slow line through the most telling tones of the chords.

#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/steps.hpp"
#include "band/voicing.hpp"
#include "band/way.hpp"
#include "base/enum_table.hpp"

#include <cmath>

namespace zorv::band {

namespace {

// With the reach below, a target of 66 admits the keys 50 to 82.
constexpr EnumTable<Register, f32> targets{{55, 66, 80}};
constexpr f32 reach = 16; // from there: below or above it would be another part
// Indexed by semitones above the chord's root: thirds and sevenths are free, the root costs most.
constexpr f32 interval_costs[] = {2.5, 1.5, 1.5, 0, 0, 1.5, 1.5, 1.5, 1.5, 1.5, 0, 0};

// One bit for each sounding pitch class, whatever the octave: keys 61 and 73 both set bit 1.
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
        // A hit from bar 4 to the end of bar 8 is struck again at bars 6 and 8. Each piece is cut
        // where the next begins, so they never overlap.
        for (u64 bar = hit.bar + 2; bar < plan.bars.size() && plan.bars[bar].start < end; bar += 2) {
            const u64 start = plan.bars[bar].start;
            moves.back().length = start - moves.back().start;
            moves.push_back({start, end - start, bar, 0});
        }
    }
    return moves;
}

struct Tone {
    int key{};
    std::size_t chord{};
    bool is_heard{}; // where the learner plays the line rests, and need not go elsewhere
    f32 cost{};
};

// Standing still within a chord costs as much as moving four semitones, so a closer neighbour is
// cheaper. Holding a key over a chord change costs nothing.
f32 cost_of_move(const Tone& from, const Tone& to) {
    constexpr f32 standing_still = 8;
    return from.key == to.key && from.chord == to.chord ? standing_still
                                                        : 2 * static_cast<f32>(std::abs(from.key - to.key));
}

} // namespace

void play_guide(const LanePart& part) {
    constexpr f32 rest = 20;
    const BandInstrument instrument = part.instrument();
    const f32 target = targets[part.lane.reg];
    // The way is sought through the hits of all grooves; only at the end are those that are not
    // this part's own left out.
    const std::vector<LaneHit> hits = with_moves(part.plan, through_all_grooves(part));
    SoundingKeys player(part.plan.request.player_notes), long_notes(part.plan.long_notes);
    std::vector<std::vector<Tone>> rows;
    for (const auto& [start, length, bar, beat, symbol, on_beat] : hits) {
        const u16 played = pitch_classes_of(player.during(start, start + length));
        const std::bitset<128> rubbing = keys_rubbing(long_notes.during(start, start + length));
        const std::size_t index = part.plan.chord_at(start);
        const BandChord& chord = part.plan.chords[index];
        std::vector<Tone>& tones = rows.emplace_back();
        for (int key = instrument.lowest; key <= instrument.highest; ++key) {
            const f32 from_target = std::abs(static_cast<f32>(key) - target);
            const int interval = (key + 12 - chord.root) % 12;
            if (from_target > reach || !(chord_tone_set(chord.quality) >> interval & 1)) continue;
            const bool is_heard =
                !is_in_any(part.kept_free(index), key) && !rubbing[static_cast<std::size_t>(key)];
            // On a C chord with target 66, key 64 costs 0.3 and key 60 costs 0.9 + 2.5 = 3.4.
            // Doubling a pitch class of the learner adds 3.
            const f32 cost =
                0.15f * from_target + interval_costs[interval] + (played >> key % 12 & 1 ? 3 : 0);
            // An audible tone costs 7.9 at worst, so the line rests only where the moves to reach
            // one would cost more than is saved.
            tones.push_back({key, index, is_heard, is_heard ? cost : rest});
        }
        // An unheard tone stands in, because each hit needs a row: line[i] belongs to hits[i].
        if (tones.empty()) tones.emplace_back();
    }
    const std::vector<Tone> line = easiest_way(rows, cost_of_move);
    for (std::size_t i = 0; i < hits.size(); ++i)
        if (line[i].is_heard && is_own(part, hits[i]))
            part.add(hits[i].start, hits[i].length, line[i].key, 72, 3);
}

} // namespace zorv::band

#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/steps.hpp"
#include "base/enum_table.hpp"

#include <cstdlib>
#include <numeric>

namespace zorv::band {

namespace {

constexpr EnumTable<Register, int> targets{{47, 58, 72}};

/// A note that can lie under the chord and the learner's long notes: the tonic, else its fifth, else the
/// chord's root.
u8 drone_pitch(const BandChord& chord, BandKey key, const std::array<u32, 256>& held) {
    for (const u8 interval : {0, 7}) {
        const u8 pitch = (key.tonic + interval) % 12;
        const bool is_beside = is_chord_tone(pitch + 1, chord) || is_chord_tone(pitch + 11, chord);
        if ((is_chord_tone(pitch, chord) || !is_beside) && !clashes_with(pitch, held)) return pitch;
    }
    return chord.root;
}

/// What is held through, until another note is due.
struct HeldNote {
    LaneHit hit;
    u8 pitch{};
};

/// A drone lies in one octave, from the first bar to the last: where the learner strikes its notes least.
/// This is that octave's lowest key.
int octave_for(const LanePart& part, const std::vector<HeldNote>& held_notes) {
    constexpr f32 cost_of_doubling = 100; // of all
    const int target = targets[part.lane.reg];
    const BandInstrument instrument = part.instrument();
    const int lowest = instrument.lowest; // higher than an octave above the target it would be another part
    const int highest = std::min<int>(instrument.highest, std::max(target + 12, lowest + 23));
    std::array<f32, 128> doubled{};
    SoundingKeys learner(part.plan.request.player_notes);
    for (const auto& [hit, pitch] : held_notes) {
        const auto& held = learner.during(hit.start, hit.start + hit.length);
        for (std::size_t key = pitch; key < doubled.size(); key += 12)
            if (held[key] > 0) doubled[key] += cost_of_doubling / static_cast<f32>(held_notes.size());
    }
    const auto cost = [&](int low) {
        return std::accumulate(&doubled[low], &doubled[low + 12],
                               std::abs(static_cast<f32>(low + 6 - target)));
    };
    int best = lowest;
    for (int low = lowest; low + 11 <= highest; ++low)
        if (cost(low) < cost(best)) best = low;
    return best;
}

} // namespace

void play_drone(const LanePart& part) {
    std::vector<HeldNote> held_notes;
    SoundingKeys learner(part.plan.long_notes);
    for (const LaneHit& hit : through_all_grooves(part)) {
        const u8 pitch = drone_pitch(part.plan.chords[part.plan.chord_at(hit.start)], part.plan.key,
                                     learner.during(hit.start, hit.start + hit.length));
        if (!held_notes.empty())
            if (HeldNote& last = held_notes.back();
                last.pitch == pitch && last.hit.start + last.hit.length == hit.start &&
                last.hit.length + hit.length <= 4 * part.plan.bars[last.hit.bar].length()) {
                last.hit.length += hit.length;
                continue;
            }
        held_notes.push_back({hit, pitch});
    }
    const int low = octave_for(part, held_notes);
    for (const auto& [hit, pitch] : held_notes)
        if (is_own(part, hit)) part.add(hit.start, hit.length, low + (pitch + 120 - low) % 12, 70, 50);
}

} // namespace zorv::band

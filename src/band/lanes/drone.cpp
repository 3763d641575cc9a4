#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"
#include "base/enum_table.hpp"

namespace zorv::band {

namespace {

constexpr EnumTable<Register, f32> targets{{47, 58, 72}};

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

} // namespace

void play_drone(const LanePart& part) {
    // A drone that moved by two octaves would be none.
    const f32 target = targets[part.lane.reg];
    BandInstrument instrument = part.instrument();
    instrument.highest = std::min(
        instrument.highest, std::max(static_cast<u8>(target + 12), static_cast<u8>(instrument.lowest + 24)));
    instrument.lowest = std::max(instrument.lowest, static_cast<u8>(target - 12));

    SoundingKeys learner(part.plan.long_notes);
    std::optional<LaneHit> held;
    u8 held_key = 0;
    const auto play = [&] {
        if (held) part.add(held->start, held->length, held_key, 70, 50);
    };
    for (const LaneHit& hit : part.hits) {
        const std::size_t chord = part.plan.chord_at(hit.start);
        const u8 pitch = drone_pitch(part.plan.chords[chord], part.plan.key,
                                     learner.during(hit.start, hit.start + hit.length));
        const u8 key = pick_key(pitch, target, instrument, part.kept_free(chord));
        const u64 longest = 4 * part.plan.bars[held ? held->bar : hit.bar].length();
        if (held && key == held_key && held->start + held->length == hit.start &&
            held->length + hit.length <= longest) {
            held->length += hit.length;
            continue;
        }
        play();
        held = hit;
        held_key = key;
    }
    play();
}

} // namespace zorv::band

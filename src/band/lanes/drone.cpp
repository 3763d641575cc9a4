#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/voicing.hpp"
#include "base/enum_table.hpp"

namespace zorv::band {

namespace {

constexpr EnumTable<Register, f32> targets{{47, 58, 72}};

/// A note that can lie under the chord: the tonic, else its fifth, else the chord's root.
u8 drone_pitch(const BandChord& chord, BandKey key) {
    for (const u8 interval : {0, 7}) {
        const u8 pitch = (key.tonic + interval) % 12;
        const bool clashes = is_chord_tone(pitch + 1, chord) || is_chord_tone(pitch + 11, chord);
        if (is_chord_tone(pitch, chord) || !clashes) return pitch;
    }
    return chord.root;
}

} // namespace

void play_drone(const LanePart& part) {
    std::optional<LaneHit> held;
    u8 held_key = 0;
    const auto play = [&] {
        if (held) part.add(held->start, held->length, held_key, 70, 50);
    };
    for (const LaneHit& hit : part.hits) {
        const std::size_t chord = part.plan.chord_at(hit.start);
        const u8 key = pick_key(drone_pitch(part.plan.chords[chord], part.plan.key), targets[part.lane.reg],
                                part.instrument(), part.kept_free(chord));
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

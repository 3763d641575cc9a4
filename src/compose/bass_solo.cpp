/*
 * Writes a bass solo: one run of neighbouring scale notes is picked for all phrases,
 * compose_melody fills it, and the tune is then bent to the chords. Notes that start together with
 * a chord become its root. The last bar is emptied and gets held roots instead, each near the note
 * before it, so it has to be done after the rest.
 */
#include "compose/bass_solo.hpp"

#include <algorithm>

namespace zorv {

namespace {

/// A few notes of the scale, home among them.
PitchPool solo_range(const Sketch& sketch, const BassNeck& neck, Dice& dice) {
    PitchPool scale;
    for (const u8 pitch : neck.pitches)
        if (holds(sketch.tune_scale(), pitch)) scale.push_back(pitch);
    // Five notes up to an aim of 950, one more for every 50 above, nine at most: 1050 gives seven.
    const auto wanted = static_cast<std::size_t>(std::clamp(5 + (sketch.aim.pitch - 950) / 50, 5.0, 9.0));
    const auto size = static_cast<std::ptrdiff_t>(std::min(wanted, scale.size()));
    std::vector<PitchPool> ranges;
    for (auto first = scale.begin(); scale.end() - first >= size; ++first) {
        const PitchPool range(first, first + size);
        const auto is_home = [&](u8 pitch) { return pitch % 12 == sketch.tonic(); };
        if (std::ranges::any_of(range, is_home)) ranges.push_back(range);
    }
    if (ranges.empty()) return scale;
    // Low down a tune only grumbles. Who practises reading has to know it there, too.
    if (sketch.request.focus != WaveFocus::SightReading)
        ranges.erase(ranges.begin(), ranges.begin() + std::ssize(ranges) / 2);
    return dice.pick(ranges);
}

} // namespace

std::vector<MelodyNote> bass_solo(const Sketch& sketch, const BassNeck& neck, Dice& dice) {
    const std::vector<PitchPool> pools(sketch.phrases.size(), solo_range(sketch, neck, dice));
    std::vector<MelodyNote> notes = compose_melody(sketch, pools, dice);
    std::erase_if(notes, [&](const MelodyNote& note) { return sketch.is_last_bar(note.start); });
    for (std::size_t i = 0; i < notes.size(); ++i) {
        const SketchChord& chord = sketch.chord_at(notes[i].start);
        if (notes[i].start != chord.start) continue;
        // Halfway to the next note, which still has its composed pitch as the loop runs forwards:
        // 40 and 47 ask for the root nearest 43.
        const int between = (notes[i].pitch + notes[std::min(i + 1, notes.size() - 1)].pitch) / 2;
        notes[i].pitch = static_cast<u8>(neck.nearest(chord.root, between).value_or(notes[i].pitch));
    }
    for (const SketchChord& chord : sketch.chords)
        if (sketch.is_last_bar(chord.start))
            if (const auto root =
                    neck.nearest(chord.root, notes.empty() ? neck.centre() : notes.back().pitch))
                notes.push_back({chord.start, chord.duration, static_cast<u8>(*root)});
    return notes;
}

} // namespace zorv

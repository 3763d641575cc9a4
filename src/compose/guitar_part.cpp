// A guitar sings, strums or picks. Every note has its string and fret from the start.

#include "compose/guitar_chords.hpp"
#include "compose/guitar_neck.hpp"
#include "compose/melody.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

enum class Way : u8 { Melody, Strum, BoomChick, Pick, Riff, Samba, MelodyAndStrum };

u32 open_chords(SkillSet skills) {
    u32 count = 0;
    for (const Skill chord : {ChordEm, ChordD, ChordA, ChordE, ChordG, ChordAm, ChordC, ChordDm, ChordF})
        count += skills.has(chord);
    return count;
}

// Lists what suits the skills, focus and style; guitar_part draws one entry, so a way named twice
// has a better chance. Each path returns at least one, which the draw needs. The order of the
// tests matters: under TransitionsAndChords a bossa is settled before the known chords are
// counted.
std::vector<Way> ways(const Sketch& sketch) {
    using enum Way;
    using List = std::vector<Way>;
    const u32 chords = open_chords(sketch.request.skills);
    const bool power =
        sketch.has(PowerChords) && sketch.metre == Metre{4, 4} && sketch.feel == Feel::Straight;
    const bool is_rock = sketch.style == PracticeStyle::Rock, is_bossa = sketch.style == PracticeStyle::Bossa;
    const bool is_gentle = sketch.style == PracticeStyle::Folk || sketch.style == PracticeStyle::Classical;
    const bool never_strums = !sketch.request.frozen && (sketch.style == PracticeStyle::Baroque ||
                                                         sketch.style == PracticeStyle::Classical);
    const bool is_hard = !sketch.request.frozen && sketch.request.demand.pitch >= 1600; // for chords alone
    // Echoes and first notes are settled ahead of focus and style: they stay a tune alone,
    // whatever chords are known.
    if (sketch.request.echo || first_notes(sketch.request)) return {Melody};
    switch (sketch.request.focus) {
    case RhythmGroove:
        if (power) return is_rock ? List{Riff} : List{Riff, Melody, Strum};
        return chords < 5 ? List{Melody} : List{Melody, Strum};
    case TransitionsAndChords:
        if (is_bossa) return {Samba};
        if (sketch.has(Arpeggio)) return {Strum, BoomChick, Pick};
        if (chords < 5) return {chords < 2 ? Melody : Strum};
        return {Strum, BoomChick};
    case BalancedFlow:
        if (never_strums) return sketch.has(Arpeggio) ? List{Pick, Melody, Melody} : List{Melody};
        if (is_gentle && sketch.has(Arpeggio)) return {Pick, MelodyAndStrum, Melody};
        if (is_rock && power) return {Riff, MelodyAndStrum, Melody};
        if (is_bossa) return {is_hard ? Melody : Samba, MelodyAndStrum};
        if (chords < 2) return {Melody};
        // Full grips are never this easy.
        if (!sketch.request.frozen && sketch.request.demand.pitch < 1000)
            return {Melody, Melody, MelodyAndStrum};
        return {MelodyAndStrum, Melody};
    default: return {Melody};
    }
}

/// A third to a sixth below the tune's strong notes, under the same hand.
void add_double_stops(const Sketch& sketch, std::vector<PartNote>& notes) {
    // An aim of 1650 gives a share of 0.5, so strong notes with a duration of 600 or more can get
    // a second voice. At 1450 or less there is none.
    const f64 share = std::clamp((sketch.aim.pitch - 1450) / 400, 0.0, 0.9);
    if (sketch.request.frozen || !sketch.has(Barre) || share == 0) return;
    const auto& open = sketch.request.tuning.open_midi;
    // The count is fixed before anything is added, so the new lower notes get no company of their
    // own.
    for (std::size_t i = 0, count = notes.size(); i < count; ++i) {
        PartNote below = notes[i];
        // The longer a note, the sooner it has company: by chance alone it would sound like a slip.
        if (!sketch.is_strong(below.start) || static_cast<f64>(below.duration) < 1200 * (1 - share)) continue;
        const auto [string, fret] = *below.place;
        // An open string fits anywhere. A fretted note must lie within three frets of the tune's,
        // or no higher than fret 4 when the tune's string is open; below zero the string cannot
        // give the pitch.
        const auto fits = [&](int pitch, std::size_t other) {
            const int place = pitch - open[open.size() - other];
            return place == 0 || (place > 0 && std::abs(place - fret) <= (fret == 0 ? 4 : 3));
        };
        const PitchClasses tones = sketch.chord_at(below.start).tones;
        if (!holds(tones, below.pitch)) continue; // it leans on the next one
        // The nearest chord tone on the next string wins. Below pitch 64 on open string 1, a C
        // major chord skips 61 and takes 60, which is fret 1 on a second string tuned to 59.
        for (int pitch = notes[i].pitch - 3; pitch >= notes[i].pitch - 9; --pitch) {
            const std::size_t other = string + 1u;
            if (!holds(tones, pitch) || other > open.size() || !fits(pitch, other)) continue;
            below.pitch = static_cast<u8>(pitch);
            below.place = {static_cast<u8>(other), static_cast<u8>(pitch - open[open.size() - other])};
            below.velocity -= 8;
            notes.push_back(below);
            break;
        }
    }
}

/// Where tune and chords take turns, the chords answer from the third bar of a phrase on. The last time the
/// tune itself leads into the last chord.
bool is_answer(const Sketch& sketch, u64 bar) {
    // Counted from 0, a piece of 16 bars that is not frozen has answers in bars 2, 3, 6, 7, 10, 11
    // and 15; bar 14 goes to the tune.
    const bool leads_home = !sketch.request.frozen && bar + 2 == sketch.bar_count();
    return bar % 4 >= 2 && !leads_home;
}

/// A tune that comes to rest before the chords answer, within reach of their grips.
Sketch with_room_for_answers(Sketch sketch) {
    // This changes a copy, so the caller's sketch keeps its own aim and phrases for the chords.
    sketch.aim.pitch = std::min(sketch.aim.pitch, 1500.0);
    for (std::size_t i = 0; i + 1 < sketch.phrases.size(); ++i) sketch.phrases[i].bars[1] = {BarPlan::Close};
    return sketch;
}

// The tune is composed from bare pitches; afterwards each note looks up its string and fret in the
// pool of its phrase. Pools and pitch lists share the phrase index, and bar / 4 relies on phrases
// of four bars. With half_of_it the whole tune is still composed, then the notes that start in
// answering bars are dropped.
void add_melody(const Sketch& sketch, bool half_of_it, std::vector<PartNote>& notes, Dice& dice) {
    const std::vector<NeckPool> pools = neck_pools(sketch, dice);
    std::vector<PitchPool> pitches(pools.size());
    for (std::size_t i = 0; i < pools.size(); ++i)
        for (const PlacedPitch& known : pools[i]) pitches[i].push_back(known.pitch);

    for (const MelodyNote& note : compose_melody(sketch, pitches, dice)) {
        const u64 bar = note.start / sketch.bar();
        if (half_of_it && is_answer(sketch, bar)) continue;
        const NeckPool& pool = pools[bar / 4];
        const auto known = std::ranges::find(pool, note.pitch, &PlacedPitch::pitch);
        const auto place =
            known != pool.end() ? known->place : place_beside(pool, note.pitch, sketch.request.tuning);
        // A note that no string can give is left out: add_double_stops reads the place of a note
        // without asking whether it has one.
        if (place)
            notes.push_back({note.start, note.duration, note.pitch, sketch.melody_velocity(note.start),
                             Hand::Right, place});
    }
    add_double_stops(sketch, notes);
}

/// What the chords do in this way to play.
ChordPlay chords_of(Way way, const Sketch& sketch) {
    const bool is_bossa = sketch.style == PracticeStyle::Bossa;
    switch (way) {
    case Way::BoomChick: return ChordPlay::BoomChick;
    case Way::Pick: return ChordPlay::Pick;
    case Way::Riff: return ChordPlay::Riff;
    case Way::Samba: return ChordPlay::Samba;
    case Way::MelodyAndStrum: return is_bossa && !sketch.request.frozen ? ChordPlay::Samba : ChordPlay::Strum;
    default: return ChordPlay::Strum;
    }
}

} // namespace

Part guitar_part(const Sketch& sketch, Dice& dice) {
    Part part;
    Dice form(sketch.form);
    // Unless the request is frozen, this draw has its own dice, seeded with the form: the same
    // form and list give the same way, and the main dice are not advanced by it.
    const Way way = (sketch.request.frozen ? dice : form).pick(ways(sketch));
    if (way == Way::Melody) {
        add_melody(sketch, false, part.notes, dice);
        return part;
    }
    part.has_chords = !sketch.request.frozen;
    std::vector<SketchChord> chords = sketch.chords;
    if (way == Way::MelodyAndStrum) {
        add_melody(sketch.request.frozen ? sketch : with_room_for_answers(sketch), true, part.notes, dice);
        // The test that silences the tune in add_melody selects the chords here, so tune notes and
        // chords don't start in the same bar.
        std::erase_if(
            chords, [&](const SketchChord& chord) { return !is_answer(sketch, chord.start / sketch.bar()); });
    }
    add_guitar_chords(sketch, chords_of(way, sketch), chords, part, dice);
    return part;
}

} // namespace zorv

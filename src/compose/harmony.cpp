/*
 * Chooses the key of a piece and then its chords, bar by bar. choose_key gathers the keys that the
 * learner can play, keeps those with the most notes to work in and draws one. choose_chords needs
 * that key in the sketch, along with metre and phrases: it turns Roman numerals into roots above
 * the tonic, lays the chords end to end and simplifies them for learners with only first notes or
 * open strings. Keys are counted in fifths, sharps upwards and flats downwards from zero.
 */
#include "compose/harmony.hpp"

#include "compose/chord_shapes.hpp"
#include "compose/progressions.hpp"

#include <algorithm>
#include <cmath>

namespace zorv {

namespace {

using enum Skill;

PitchClasses classes_of(std::span<const u8> pitches) {
    PitchClasses classes = 0;
    for (const u8 pitch : pitches) classes |= 1 << pitch % 12;
    return classes;
}

// A fifth is seven semitones, and multiplying by 7 turns semitones into fifths. D (2) gives 14 %
// 12 = 2 sharps; F (5) gives 11, which folds to -1, one flat. Results run from -5 to 6.
Key major_key_of(int pitch_class) {
    const int fifths = 7 * pitch_class % 12;
    return {static_cast<i8>(fifths >= 7 ? fifths - 12 : fifths), false};
}

/// For whom knows only a few notes: keys that these make up. Empty for all others.
std::vector<Key> first_keys(const PieceRequest& request) {
    const auto& strings = request.tuning.open_midi;
    switch (request.instrument) {
    case InstrumentKind::Piano:
        if (request.skills.has(WhiteKeys)) return {};
        return {{-6, false}}; // all five black keys
    case InstrumentKind::Guitar: {
        if (request.skills.has(Fretted)) return {};
        return {strings.size() < 3 ? Key{1, false} : major_key_of(strings[strings.size() - 3] % 12)};
    }
    case InstrumentKind::Bass: break;
    }
    if (request.skills.has(Fretted)) return {};
    // With strings in E, A, D and G, only A and D find both their fourth and their fifth among the
    // open strings, so those two keys are offered.
    std::vector<Key> keys;
    const PitchClasses open = classes_of(strings);
    for (const u8 pitch : strings) { // with the fourth and the fifth on open strings, too
        const Key key = major_key_of(pitch % 12);
        if (holds(open, pitch + 5) && holds(open, pitch + 7) && std::ranges::find(keys, key) == keys.end())
            keys.push_back(key);
    }
    if (keys.empty()) keys.push_back(major_key_of(strings.empty() ? 0 : strings.front() % 12));
    return keys;
}

using KeyList = std::vector<i8>;

// Zero, C major, is in the list for each instrument and skill, so known_keys has a key left even
// after it drops those with more than one sharp or flat.
KeyList major_keys(const PieceRequest& request) {
    const bool more = request.skills.has(MoreKeys), all = request.skills.has(AllKeys);
    KeyList keys = {0};
    const auto add = [&](std::initializer_list<i8> fifths) { keys.insert(keys.end(), fifths); };
    switch (request.instrument) {
    case InstrumentKind::Piano:
        if (more) add({1, -1});
        if (more && request.demand.pitch >= 1300) add({2, -2});
        if (all) add({-3, -4, 3, 4});
        break;
    case InstrumentKind::Guitar:
        add({1});
        if (more && (request.skills.has(ChordF) || request.skills.has(Barre))) add({-1});
        if (more) add({2, 3});
        if (all) add({-3, -4, 4, 4});
        break;
    case InstrumentKind::Bass:
        add({1});
        if (more) add({2, 3, -1});
        if (all) add({4, -2, -3, -4});
        break;
    }
    return keys;
}

KeyList minor_keys(const PieceRequest& request) {
    if (!request.skills.has(MinorKeys)) return {};
    if (request.skills.has(AllKeys)) return {0, 1, -1, 2, -2, -3};
    if (request.instrument == InstrumentKind::Bass || request.skills.has(MoreKeys)) return {0, 1, -1};
    return {0};
}

/// Written with five flats to six sharps.
Key moved(Key key, int semitones) {
    // Of the 125, 5 is taken off again after the remainder, and 120 keeps the sum from going
    // negative on the way down. G major (1) moved by -2 gives 1 - 14 + 125 = 112, then 112 % 12 =
    // 4, and 4 - 5 = -1, F major.
    return {static_cast<i8>((key.fifths + 7 * semitones + 125) % 12 - 5), key.minor};
}

// The first source with any keys wins: those for newcomers to the style, then those of the first
// few notes, and only then the full lists.
std::vector<Key> known_keys(const PieceRequest& request, PracticeStyle style) {
    std::vector<Key> keys = newcomers_keys(style, request);
    if (keys.empty()) keys = first_keys(request);
    if (!keys.empty()) return keys;
    const auto add = [&](const KeyList& list, bool minor) {
        for (const i8 fifths : list) keys.push_back({fifths, minor});
    };
    const bool is_rock = style == PracticeStyle::Rock && request.skills.has(MinorKeys);
    // The minor keys go in twice, which gives them more weight in the draw.
    if (is_rock) add(minor_keys(request), true), add(minor_keys(request), true);
    add(major_keys(request), false);
    if (!is_rock && style != PracticeStyle::Blues) add(minor_keys(request), true);
    // On strings each sharp or flat takes a finger; but the roots of a blues in A are open.
    if (!request.frozen && request.instrument != InstrumentKind::Piano && request.demand.pitch < 1000 &&
        style != PracticeStyle::Blues)
        std::erase_if(keys, [](Key key) { return std::abs(key.fifths) > 1; });
    // What a guitarist knows are grips: on a guitar that is tuned lower, they give lower keys.
    if (!request.frozen && request.instrument == InstrumentKind::Guitar)
        if (const int up = semitones_up(request.tuning).value_or(0); up != 0)
            for (Key& key : keys) key = moved(key, up);
    // Keys with many sharps or flats were dropped before the move, so that limit applies to the
    // grips and not to the key that sounds.
    return keys;
}

std::size_t notes_within(Key key, std::span<const u8> pitches) {
    // Minor with both its sevenths.
    const PitchClasses scale = pitch_classes(tonic_of(key), key.minor ? 0b110110101101 : 0b101010110101);
    return static_cast<std::size_t>(std::ranges::count_if(pitches, [&](u8 p) { return holds(scale, p); }));
}

// Serves as a test, too: a quality that comes back changed had a seventh.
ChordQuality triad(ChordQuality quality) {
    switch (quality) {
    case ChordQuality::Dominant7:
    case ChordQuality::Major7: return ChordQuality::Major;
    case ChordQuality::Minor7: return ChordQuality::Minor;
    case ChordQuality::HalfDiminished7: return ChordQuality::Diminished;
    default: return quality;
    }
}

/// Without the raised seventh of minor in the tune, there is none in the chord.
void keep_to_first_notes(SketchChord& chord, const Sketch& sketch, PitchClasses notes) {
    // Only a chord with the note eleven semitones above the tonic changes, and only if the tune
    // lacks that note. In A minor without G sharp, E7 becomes Em7 and plain E becomes Em.
    if (!sketch.key.minor || !holds(chord.tones & ~notes, sketch.tonic() + 11)) return;
    const bool has_seventh = triad(chord.quality) != chord.quality; // often all that the tune has of it
    chord = {chord.start, chord.duration, chord.root,
             has_seventh ? ChordQuality::Minor7 : ChordQuality::Minor};
}

/// A bass has only tonic, fourth and fifth there.
void keep_to_open_strings(SketchChord& chord, const Sketch& sketch, PitchClasses open) {
    const u8 tonic = sketch.tonic();
    if (holds(open, chord.root)) return;
    // A root two semitones above the tonic gives way to the fourth, one just below the tonic to
    // the fifth, and others to the tonic itself. In A, B turns into D, G into E and F sharp into
    // A.
    const int above = (chord.root + 12 - tonic) % 12;
    const int near = above == 2 ? 5 : above >= 10 ? 7 : 0;
    chord = {chord.start, chord.duration, static_cast<u8>((tonic + near) % 12), ChordQuality::Major};
}

/// An answer has the chords of its call.
std::vector<SketchChord> repeat_each_bar(const Sketch& sketch, const std::vector<SketchChord>& chords) {
    std::vector<SketchChord> repeated;
    const u64 bar = sketch.bar();
    // Both bars of a pair get the chords of its first bar, but the last pair those of its second:
    // in 8 bars the sources are 0, 2, 4 and 7. The number of bars must be even, or the last pair
    // would run past the end.
    for (u64 call = 0; call < sketch.bar_count(); call += 2) {
        const u64 source = call + 2 >= sketch.bar_count() ? call + 1 : call; // the end keeps its last chord
        for (const u64 target : {call, call + 1})
            for (SketchChord chord : chords)
                if (chord.start / bar == source) {
                    chord.start = target * bar + chord.start % bar;
                    repeated.push_back(chord);
                }
    }
    return repeated;
}

} // namespace

Key choose_key(const PieceRequest& request, PracticeStyle style, Dice& dice) {
    std::vector<Key> keys = known_keys(request, style);
    // Without focus pitches each key scores zero, and the whole list goes into the draw.
    std::size_t most = 0;
    for (const Key key : keys) most = std::max(most, notes_within(key, request.focus_pitches));
    std::erase_if(keys, [&](Key key) { return notes_within(key, request.focus_pitches) < most; });
    return dice.pick(keys);
}

std::vector<SketchChord> choose_chords(const Sketch& sketch, Dice& dice) {
    const bool by_style = sketch.style == PracticeStyle::Blues ||
                          (sketch.style == PracticeStyle::Bossa && !sketch.request.frozen);
    const bool sevenths = by_style || sketch.has(Sevenths);
    const bool is_bass = sketch.request.instrument == InstrumentKind::Bass;
    const bool on_open_strings = is_bass && !sketch.has(Fretted);
    const PitchClasses sung = is_bass ? 0 : first_notes(sketch.request);
    const PitchClasses open = classes_of(sketch.request.tuning.open_midi);
    const u64 bar = sketch.bar();
    const u8 tonic = sketch.tonic();

    std::vector<SketchChord> chords;
    u64 start = 0;
    for (const auto text : choose_bars(sketch.phrases, sketch.style, sketch.key, sketch.request, dice)) {
        const std::size_t slash = text.find('/');
        // A slash splits a bar into halves, but where the metre counts three the first chord lasts
        // 960. The second gets what is left, so that both fill exactly one bar.
        const u64 first = slash == text.npos ? bar : sketch.metre.numerator == 3 ? 960 : bar / 2;
        const auto add = [&](std::string_view symbol, u64 duration) {
            const RomanChord roman = read_roman_chord(symbol, sketch.key.minor);
            SketchChord& chord =
                chords.emplace_back(start, duration, static_cast<u8>((tonic + roman.above_tonic) % 12),
                                    sevenths ? roman.quality : triad(roman.quality));
            // No chord goes through both steps: open strings concern the bass alone, and for a
            // bass sung is zero.
            if (on_open_strings) keep_to_open_strings(chord, sketch, open);
            if (sung) keep_to_first_notes(chord, sketch, sung);
            start += duration;
        };
        add(text.substr(0, slash), first);
        if (slash != text.npos) add(text.substr(slash + 1), bar - first);
    }
    return sketch.request.echo ? repeat_each_bar(sketch, chords) : chords;
}

} // namespace zorv

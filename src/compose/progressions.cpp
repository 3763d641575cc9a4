/*
 * Picks the chords of a piece bar by bar from tables of Roman numerals, sorted by style, mode and
 * phrase role, and turns a numeral into a root and a quality. A newcomer's few notes narrow the
 * choice: newcomers_keys finds keys in which such notes can open and close a piece, and
 * choose_bars filters the same tables by the same test. Where nothing matches, the usual
 * progressions serve, leaning towards the pitches to be trained. Nothing is kept between calls
 * except in the Dice passed in, so the order of draws shapes the result.
 */
#include "compose/progressions.hpp"

#include "base/enum_table.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

using ByRole = EnumTable<PhraseRole, std::array<std::string_view, 9>>;
// A row has nine places for each role, and the unused ones at its end stay empty. choose_bars
// reads up to the first empty place, so a gap in the middle of a row would hide what follows it.
struct StyleChords {
    ByRole major, minor;
};

// With one line for each role there is nothing to choose. Blues of fewer than four phrases come
// from blues_bars instead; this serves longer ones and the search for a newcomer's progressions.
constexpr ByRole blues = {{{"I7 IV7 I7 I7"}, {"IV7 IV7 I7 I7"}, {"V7 IV7 I7 I7"}}};

// clang-format off
constexpr EnumTable<PracticeStyle, StyleChords> progressions = {{
    { // folk
        {{{"I IV I V", "I I IV V", "I V I V", "I vi IV V", "I IV V V"},
          {"IV I IV V", "vi IV I V", "IV I ii V", "vi ii IV V"},
          {"I IV V I", "I I V I", "IV I V I", "vi IV V I", "I ii V I"}}},
        {{{"i iv i V", "i VII i V", "i VI VII V", "i i iv V"},
          {"VI VII i V", "III VII iv V", "iv i iv V"},
          {"i iv V i", "VI iv V i", "i VII V i", "iv i V i"}}},
    },
    { // classical
        {{{"I I V V", "I V I V", "I ii V V", "I IV I V"},
          {"IV I V I", "ii V I V", "vi ii V V"},
          {"I IV I/V I", "V I ii/V I", "I vi ii/V I", "IV I V I"}}},
        {{{"i i V V", "i V i V", "i iv i V", "i iio V V"},
          {"III VII i V", "iv i iio V", "VI iv V V"},
          {"i iv i/V i", "V i iio/V i", "i VI iv/V i", "iv i V i"}}},
    },
    { // waltz
        {{{"I I V V", "I vi ii V", "I I ii V", "I IV I V"},
          {"IV I ii V", "vi iii IV V", "IV IV I V"},
          {"V V I I", "ii V I I", "IV I V I", "I ii V I"}}},
        {{{"i i V V", "i iv i V", "i VI iv V"},
          {"iv i VII V", "III VII VI V", "VI iv i V"},
          {"V V i i", "iv V i i", "iv i V i"}}},
    },
    { // pop
        {{{"I V vi IV", "I vi IV V", "vi IV I V", "I IV vi V", "I iii IV V"},
          {"IV V iii vi", "vi V IV V", "IV I V vi", "ii vi IV V"},
          {"I vi IV/V I", "vi IV V I", "IV V I I", "I V IV I"}}},
        {{{"i VI III VII", "i VII VI VII", "i iv VI V"},
          {"VI VII i III", "iv VI III VII", "VI III iv V"},
          {"i VI VII i", "VI VII i i", "iv VI V i"}}},
    },
    { // rock
        {{{"I bVII IV I", "I I bVII IV", "I IV bVII V", "I I IV V"},
          {"IV IV I I", "IV bVII I V", "vi IV bVII V"},
          {"I bVII IV I", "IV V I I", "bVII IV V I"}}},
        {{{"i i VI VII", "i VII VI VII", "i III VII iv", "i i iv VII"},
          {"iv iv i VII", "VI VI VII VII", "III VII iv VII"},
          {"i VI VII i", "i VII iv i", "VI VII i i"}}},
    },
    {blues, blues},
    { // bossa
        {{{"Imaj7 Imaj7 ii7 V7", "Imaj7 vi7 ii7 V7", "Imaj7 II7 ii7 V7"},
          {"IVmaj7 iv7 iii7 V7", "ii7 V7 iii7 vi7", "vi7 II7 ii7 V7"},
          {"ii7 V7 Imaj7 Imaj7", "ii7 V7 vi7 Imaj7", "iii7 vi7 ii7/V7 Imaj7"}}},
        {{{"i7 i7 iih7 V7", "i7 iv7 iih7 V7"},
          {"iv7 VII7 IIImaj7 V7", "VImaj7 iv7 iih7 V7"},
          {"iih7 V7 i7 i7", "iv7 V7 i7 i7"}}},
    },
    { // baroque
        {{{"I IV viio iii", "I V vi V", "I vi ii V", "I/V vi/iii IV V"},
          {"vi ii V I", "vi iii IV V", "ii V iii vi"},
          {"vi ii V I", "I IV ii/V I", "IV/I ii/V I I", "I ii/V vi/V I"}}},
        {{{"i iv VII III", "i V i V", "i VII VI V", "i iv i V"},
          {"VI iio V i", "III VII i V", "iv VII III V"},
          {"VI iio V i", "iv i iio/V i", "i iv V i"}}},
    },
}};

/// Folk tunes, and a newcomer's pop songs, would grow alike without these. Stored seeds don't know them.
constexpr StyleChords more_folk = {
    {{{"I vi I IV", "I IV vi V", "I V vi IV", "I I vi V", "I V IV V"},
      {"IV I vi V", "vi vi IV V", "IV V I V", "ii V I V"},
      {"vi IV V I", "I vi V I", "IV IV V I", "I V vi/V I", "I IV I/V I"}}},
    {{{"i VII VI V", "i III VII V", "i VI iv V", "i i VI VII"},
      {"VI III iv V", "III VII VI V", "iv VII i V"},
      {"i VI V i", "iv VII V i", "VI VII i i", "i VII VI/V i"}}},
};

/// For a bass that knows only its open strings. They are the roots of more than I, IV and V.
constexpr StyleChords open_songs = {
    {{{"I ii IV V", "I IV ii V", "I vi ii V", "I vi I V", "vi ii I V", "I V vi ii", "I ii I V", "I bVII IV V", "I V bVII IV"},
      {"IV I ii V", "IV IV I V", "vi V ii V", "ii V I V", "bVII IV I V"},
      {"vi ii V I", "I vi V I", "ii V I I", "IV ii V I", "bVII IV I I", "IV bVII V I"}}},
    {{{"i VII i VII", "i iv VII III", "III i iv VII", "i III iv VII", "i IV i IV", "i VII iv V", "i i iv V", "i v iv V", "i i VII VII"},
      {"III VII i VII", "iv i iv V", "iv iv VII VII", "iv i VII v", "III VII iv VII"},
      {"iv VII i i", "III VII iv i", "i VII iv i", "iv V i i", "VII IV i i", "i iv V i"}}},
};
// Taken for a bass that plays rock. goes_with looks at roots alone there: in E minor "i III IV i"
// asks for E, G and A, three open strings.
constexpr StyleChords open_riffs = {
    {{{"I I bIII IV", "I bIII IV I", "I bVII IV I", "I bVII IV IV", "I IV bVII IV", "I I IV V", "I IV V IV"},
      {"IV IV I I", "bVII IV bVII IV", "IV IV V V"},
      {"bVII IV I I", "bIII IV I I", "I bVII IV I", "IV V I I"}}},
    {{{"i i III IV", "i III IV i", "i VII i VII", "i i VII IV", "i III VII IV", "i IV i IV", "i i iv VII"},
      {"iv iv i i", "VII VII IV IV", "III III VII VII"},
      {"III IV i i", "i VII IV i", "iv VII i i", "iv V i i"}}},
};
// clang-format on

void each_chord(std::string_view progression, auto use) {
    // A space and a slash part chords alike, so "I IV/V I" gives I, IV, V and I, and the caller
    // can't tell where a bar ends. After the last chord `end` is the size of the text and `i`
    // passes it, which ends the loop. An empty text calls nothing.
    for (std::size_t i = 0; i < progression.size();) {
        const std::size_t end = std::min(progression.find_first_of(" /", i), progression.size());
        use(progression.substr(i, end - i));
        i = end + 1;
    }
}

/// A bass has the roots of its chords. A tune needs one note of each, and none that it would have to bend.
bool goes_with(std::string_view text, Key key, PitchClasses notes, bool is_bass) {
    // The root is counted up from the tonic and wrapped into one octave: V in A minor is 9 + 7 =
    // 16, which is 4, an E.
    const RomanChord chord = read_roman_chord(text, key.minor);
    const u8 tonic = tonic_of(key), root = (tonic + chord.above_tonic) % 12;
    if (is_bass) return holds(notes, root);
    const PitchClasses tones = pitch_classes(root, chord_tone_set(chord.quality));
    // Minor goes without its raised seventh here.
    const PitchClasses altered = tones & ~scale_of(key) & ~(key.minor ? pitch_classes(tonic, 1 << 11) : 0);
    // The neighbours a semitone above and below a tone that is foreign to the key. II7 in C major
    // holds F sharp, so whoever knows F or G is refused this chord: the note they know would rub
    // against it.
    const PitchClasses beside = pitch_classes(1, altered) | pitch_classes(11, altered);
    // At least one shared note is needed, so with no notes at all every chord is refused, and the
    // bass branch above ends the same way.
    return (tones & notes) && !(beside & notes);
}

/// What newcomers hear beside the usual progressions of a style.
const StyleChords& more_chords(PracticeStyle style, bool is_bass) {
    // Styles without a list of their own get their usual table back. any_first_progression then
    // walks it twice and offers each fitting text twice, which leaves their shares even.
    if (style == PracticeStyle::Folk || style == PracticeStyle::Pop) return is_bass ? open_songs : more_folk;
    return is_bass && style == PracticeStyle::Rock ? open_riffs : progressions[style];
}

/// Calls `use` with those of a style that a newcomer's few notes go with, until it returns true.
bool any_first_progression(PracticeStyle style, Key key, PhraseRole role, const PieceRequest& request,
                           auto use) {
    const bool is_bass = request.instrument == InstrumentKind::Bass;
    const StyleChords& more = more_chords(style, is_bass);
    const PitchClasses notes = first_notes(request);
    const auto is_playable = [&](std::string_view progression) {
        // The unused places of a row are walked too. Without this start an empty text would pass
        // as playable, as it has no chord that could fail.
        bool is = !progression.empty();
        each_chord(progression,
                   [&](std::string_view chord) { is = is && goes_with(chord, key, notes, is_bass); });
        return is;
    };
    for (const StyleChords* chords : {&more, &progressions[style]})
        for (const std::string_view text : (key.minor ? chords->minor : chords->major)[role])
            if (is_playable(text) && use(text)) return true;
    return false;
}

/// One of these for a phrase. Empty where there is none.
std::string_view pick_first_progression(PracticeStyle style, Key key, PhraseRole role,
                                        const PieceRequest& request, Dice& dice) {
    std::vector<std::string_view> known;
    // Returning false keeps the search going, so that it gathers the fitting texts instead of
    // stopping at the first.
    const auto collect = [&](std::string_view text) { return known.push_back(text), false; };
    any_first_progression(style, key, role, request, collect);
    // A role without a playable text borrows from the openings. That is why newcomers_keys need
    // not ask for more than an opening and a closing. If these fail as well, the empty result
    // sends choose_bars to the usual tables.
    if (known.empty()) any_first_progression(style, key, PhraseRole::Opening, request, collect);
    return known.empty() ? "" : dice.pick(known);
}

/// How often the notes to work in are at home in these chords.
std::size_t welcomes(std::string_view progression, Key key, std::span<const u8> focus_pitches) {
    std::size_t count = 0;
    if (focus_pitches.empty()) return count;
    // A pitch counts once for each chord that holds it. With E as the focus in C major, "vi IV I
    // V" scores 2, for A minor and C major, while "vi ii IV V" scores 1.
    each_chord(progression, [&](std::string_view text) {
        const RomanChord chord = read_roman_chord(text, key.minor);
        const auto root = static_cast<u8>((tonic_of(key) + chord.above_tonic) % 12);
        const PitchClasses tones = pitch_classes(root, chord_tone_set(chord.quality));
        for (const u8 pitch : focus_pitches) count += holds(tones, pitch);
    });
    return count;
}

/// The usual blues of twelve bars, or the short one of eight.
std::vector<std::string_view> blues_bars(std::size_t count, bool quick_change, bool strong_end) {
    // `quick_change` touches the second and the eleventh bar, `strong_end` the tenth. The short
    // form knows only `strong_end`, in its second bar.
    if (count >= 12)
        return {"I7",
                quick_change ? "IV7" : "I7",
                "I7",
                "I7",
                "IV7",
                "IV7",
                "I7",
                "I7",
                "V7",
                strong_end ? "V7" : "IV7",
                quick_change ? "I7/IV7" : "I7",
                "I7"};
    // Eight bars erase nothing, and four leave "I7 V7 I7/IV7 I7", where neither choice is heard
    // any more. The smaller of the two counts keeps the iterator inside the list.
    std::vector<std::string_view> bars = {"I7", strong_end ? "V7" : "I7", "IV7", "IV7", "I7", "V7", "I7/IV7",
                                          "I7"};
    // A still shorter one is its second half, which comes home.
    bars.erase(bars.begin(), bars.end() - static_cast<std::ptrdiff_t>(std::min(count, bars.size())));
    return bars;
}

} // namespace

RomanChord read_roman_chord(std::string_view text, bool minor) {
    constexpr std::string_view numerals[] = {"I", "II", "III", "IV", "V", "VI", "VII"};
    constexpr u8 major_steps[] = {0, 2, 4, 5, 7, 9, 11}, minor_steps[] = {0, 2, 3, 5, 7, 8, 10};
    const bool flat = text.starts_with('b');
    if (flat) text.remove_prefix(1);
    // The numeral runs as far as its letters do: "viio" parts into "vii" and "o", "IVmaj7" into
    // "IV" and "maj7". With no suffix the search finds nothing, and the size of the text stands
    // in.
    const std::size_t length = std::min(text.find_first_not_of("IViv"), text.size());
    const std::string_view numeral = text.substr(0, length), suffix = text.substr(length);
    const bool is_major = numeral.starts_with('I') || numeral.starts_with('V');
    // Clearing bit 0x20 turns an ASCII small letter into its capital, so "vi" matches "VI". The
    // lengths have to agree too, or "V" would match "VI".
    const auto same = [&](std::string_view known) {
        return std::ranges::equal(known, numeral, [](char a, char b) { return a == (b & ~0x20); });
    };
    // A numeral that is not in the list gives 7, which wraps to 0 and is read as the first degree,
    // so the step tables are not overrun.
    const auto degree = (std::ranges::find_if(numerals, same) - numerals) % 7;

    RomanChord chord;
    // A flat is counted from the major steps in both modes: "bVII" is 11 - 1 = 10 even in minor,
    // where a plain "VII" is 10 already. Counting it from the minor steps would lower it twice.
    if (!minor || flat)
        chord.above_tonic = static_cast<u8>(major_steps[degree] - flat);
    else
        chord.above_tonic = degree == 6 && !is_major ? 11 : minor_steps[degree]; // vii is the leading tone
    // "o" and "h7" settle the quality whatever the case; a bare "7" needs it, so "V7" is dominant
    // and "ii7" minor. An unknown suffix falls through to a plain triad.
    if (suffix == "o")
        chord.quality = ChordQuality::Diminished;
    else if (suffix == "7")
        chord.quality = is_major ? ChordQuality::Dominant7 : ChordQuality::Minor7;
    else if (suffix == "h7")
        chord.quality = ChordQuality::HalfDiminished7;
    else if (suffix == "maj7")
        chord.quality = ChordQuality::Major7;
    else
        chord.quality = is_major ? ChordQuality::Major : ChordQuality::Minor;
    return chord;
}

std::vector<Key> newcomers_keys(PracticeStyle style, const PieceRequest& request) {
    const PitchClasses notes = first_notes(request);
    const bool is_bass = request.instrument == InstrumentKind::Bass, is_blues = style == PracticeStyle::Blues;
    std::vector<Key> keys;
    // Twelve signatures cover the circle once. Six sharps would sound like six flats and offer the
    // same keys again.
    for (i8 fifths = -6; fifths < 6; ++fifths)
        for (const bool minor : {false, true}) {
            if (minor && is_blues) continue; // it stands on major chords
            const Key key{fifths, minor};
            const auto has_some = [&](PhraseRole role) {
                return any_first_progression(style, key, role, request,
                                             [](std::string_view) { return true; });
            };
            // A tune may know no note outside the scale. A bass is spared this, as only the roots
            // of its chords count.
            const bool has_notes = is_bass || !(notes & ~scale_of(key));
            const bool is_blue = is_blues && !(notes & ~blues_scale_of(key));
            // The tonic has to be known in any case, so that the piece can come home; no notes
            // therefore mean no keys. For blues, notes within its scale are enough, without a look
            // at the progressions.
            if (holds(notes, tonic_of(key)) &&
                (is_blue || (has_notes && has_some(PhraseRole::Opening) && has_some(PhraseRole::Closing))))
                keys.push_back(key);
        }
    return keys;
}

std::vector<std::string_view> choose_bars(std::span<const PhrasePlan> phrases, PracticeStyle style, Key key,
                                          const PieceRequest& request, Dice& dice) {
    if (style == PracticeStyle::Blues && phrases.size() < 4) {
        // Drawn one after the other here, because C++ leaves the order open in which the arguments
        // of a call are evaluated, and the same seed has to give the same bars.
        const bool quick_change = dice.chance(0.5), strong_end = dice.chance(0.4);
        return blues_bars(4 * phrases.size(), quick_change, strong_end);
    }
    const bool knows_more = style == PracticeStyle::Folk && !request.frozen;
    std::vector<std::string_view> bars;
    bars.reserve(4 * phrases.size());
    const auto add = [&](std::string_view progression) {
        // Only spaces part the bars, so "IV/V" stays one text for one bar. The views point into
        // string literals and outlive the call.
        for (const std::string_view bar : words(progression)) bars.push_back(bar);
    };
    for (const PhrasePlan& phrase : phrases) {
        if (const auto song = pick_first_progression(style, key, phrase.role, request, dice); !song.empty()) {
            add(song);
            continue;
        }
        // The dice are thrown only where there is something to decide. A frozen request draws
        // nothing here, so its later draws stay where they were.
        const StyleChords& chords = knows_more && dice.chance(0.5) ? more_folk : progressions[style];
        const auto& known = (key.minor ? chords.minor : chords.major)[phrase.role];
        // Ends before the first empty place, or at the end of a full row, so that no empty text
        // can be picked.
        const std::span usable(known.begin(), std::ranges::find(known, ""));
        // Both are drawn even without focus pitches. The second wins only if it scores higher, as
        // "vi IV I V" does over "vi ii IV V" for an E in C major; a tie keeps the first.
        const std::string_view first = dice.pick(usable), second = dice.pick(usable);
        const bool better =
            welcomes(second, key, request.focus_pitches) > welcomes(first, key, request.focus_pitches);
        add(better ? second : first);
    }
    return bars;
}

} // namespace zorv

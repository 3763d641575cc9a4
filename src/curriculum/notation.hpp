#pragma once
// The words of lesson text: note names, chords, keys, metres and sounds, and the tokens of a voice line.
// A reader that can say what is wrong returns a plain message; the parser adds the file and the line.

#include "base/numbers.hpp"
#include "base/result.hpp"
#include "core/chords.hpp"
#include "core/instrument.hpp"
#include "curriculum/design.hpp"

#include <fmt/ranges.h>
#include <map>
#include <ranges>
#include <string_view>

namespace zorv {

template <class T = void> using Parsed = Result<T, std::string>;

template <class... Args> auto refuse(fmt::format_string<Args...> format, Args&&... args) {
    return fail(fmt::format(format, std::forward<Args>(args)...));
}

/// The end of a message about an unknown name: all that is known, be it names or rows that have one.
template <class Rows, class Name = std::identity> std::string known(const Rows& rows, Name name = {}) {
    return fmt::format(" (known: {})", fmt::join(std::views::transform(rows, name), " "));
}

inline constexpr u64 ticks_per_quarter = 480;
inline constexpr u64 ticks_per_whole = 4 * ticks_per_quarter;

struct Metre {
    u8 numerator = 4, denominator = 4;
    bool operator==(const Metre&) const = default;
};
constexpr u64 beat_ticks(Metre metre) { return ticks_per_whole / metre.denominator; }
constexpr u64 bar_ticks(Metre metre) { return ticks_per_whole * metre.numerator / metre.denominator; }

struct Key {
    i8 fifths{}; // sharps positive, flats negative
    bool minor{};
    bool operator==(const Key&) const = default;
};

/// Bars a to b of a section, counted from 1, b included.
struct BarSpan {
    std::size_t first{}, last{};
};

struct NoteName {
    int semitone{}; // from C, not wrapped: "Cb" is -1
    std::string_view rest;
};
/// A capital letter and at most `accidentals` sharps or flats from the front of the text.
std::optional<NoteName> read_note_name(std::string_view text, std::size_t accidentals = ~std::size_t{0});
std::optional<u8> parse_pitch_class(std::string_view text); // "Bb"
std::optional<u8> parse_midi_note(std::string_view text);   // "Bb4"

struct ChordSymbol {
    std::string text; // as written, with its "/" bass
    u8 root_pc{};
    std::optional<u8> bass_pc;
    ChordQuality quality{};

    bool has_tone(u8 pitch) const { return chord_tone_set(quality) >> ((pitch + 12 - root_pc) % 12) & 1; }
    PlanQuality family() const; // what a plan without symbols would say
};
std::optional<ChordSymbol> parse_chord(std::string_view text);
ChordSymbol transposed(const ChordSymbol& chord, int semitones);

std::optional<Key> parse_key(std::string_view text);      // "Eb minor"; "pent" is read as major
std::optional<Metre> parse_metre(std::string_view text);  // "6/8"
std::optional<BarSpan> parse_span(std::string_view text); // "3" or "2-4"
std::optional<u8> tone_program(std::string_view tone);    // the General MIDI program of "grand", or of "40"
std::string known_tone_names();                           // for messages

/// A decimal number, a leading "+" allowed. What is not finite is no number.
template <class T> std::optional<T> read_number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(text.starts_with("+-") ? text.size() : 1);
    const auto value = parse_number<T>(text);
    if constexpr (std::floating_point<T>)
        if (value && !std::isfinite(*value)) return {};
    return value;
}

struct Pitch {
    u8 midi{};
    std::optional<u8> finger;
    std::optional<u8> string, fret; // string 1 is the thinnest
    bool operator==(const Pitch&) const = default;
};

/// One token of a voice line.
struct Item {
    enum Kind : u8 { Rest, Stop, Notes, Level, Hairpin } kind = Rest;
    u8 velocity{}; // of a Level
    bool grace{}, tie{};
    std::optional<design::StrumDirection> strum;
    u64 duration = ticks_per_quarter; // in the bar: 0 for dynamics and grace notes
    std::vector<Pitch> pitches;       // of Notes: several for a chord or a strum
    std::vector<std::string_view>
        marks; // from fixed lists of names, in the order written; "mf" of a Level, "<" of a Hairpin
};

/// The older courses and songs are written in the same notation, with other header lines. There "(88)" is a
/// velocity, and "(mf)" only stands in the sheet.
enum class Edition : u8 { Current, Older };

/// What the lines above have told about instrument and hands.
struct PlayingState {
    struct ShapeString {
        u8 string{}, fret{};
        std::optional<u8> finger;
    };

    InstrumentKind instrument{};
    GuitarTuning tuning;
    u8 capo{};
    std::optional<u8> position;                                          // the fret under the first finger
    std::map<std::string, std::map<u8, u8>, std::less<>> fingers;        // voice, key: finger
    std::map<std::string, std::vector<ShapeString>, std::less<>> shapes; // chord shapes by name
    Edition edition{};
};

/// The finger that `hand` or `pos` puts on a note.
std::optional<u8> usual_finger(const PlayingState& state, std::string_view voice, const Pitch& pitch);

inline constexpr u8 last_fret = 22;

/// The last octave written on the line: a note name without one takes it over.
using Octave = std::optional<int>;

/// Takes one note off the front of `text`.
Parsed<Pitch> read_pitch(const PlayingState& state, std::string_view voice, std::string_view& text,
                         Octave& octave);
Parsed<Item> read_item(const PlayingState& state, std::string_view voice, std::string_view token,
                       Octave& octave);

} // namespace zorv

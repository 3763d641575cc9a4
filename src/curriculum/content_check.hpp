#pragma once
// What the parser cannot see in a single line and a teacher would: notes out of reach or not yet taught, a
// success rule that the music gives no chance to meet, a tune that was there before. For authors and for the
// tests.

#include "curriculum/lesson_compiler.hpp"

#include <map>
#include <span>

namespace zorv {

struct ContentFault {
    std::size_t line{};
    std::string text;
};
/// Numbers of the header that nobody can mean, in either edition.
std::vector<ContentFault> check_numbers(const LessonSrc& lesson);
/// `bands` are the styles that the band can play.
std::vector<ContentFault> check_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                       const CompiledLesson& compiled, std::span<const std::string> bands);

/// Of the notes on strong beats: how many there are, and how many belong to the chord.
struct ChordFit {
    int notes{}, on_chord{};
    int pct() const { return notes == 0 ? 100 : 100 * on_chord / notes; }
};

/// The tune of a set in figures.
struct TuneFacts {
    u32 bars{};
    std::size_t notes{};
    u8 lowest{}, highest{};
    ChordFit fit;
    std::map<std::string, ChordFit> section_fits;
    int tune_notes{}, in_key{};
    int largest_leap{};           // in semitones, within one hand
    std::string_view last_degree; // of the last note in the lesson's key, such as "1" or "b3"
    // Rhythm and contour of each phrase, four bars at most: by these one knows a tune again in any key.
    std::vector<std::string> phrases;
};
TuneFacts tune_facts(const SongScore& score, const design::Variant& set);

} // namespace zorv

#pragma once
// What the parser cannot see in a single line and a teacher would: notes out of reach or not yet taught, a
// success rule that the music gives no chance to meet, a tune that was there before. For authors and for the
// tests.

#include "curriculum/lesson_compiler.hpp"

#include <span>

namespace zorv {

struct ContentFault {
    std::size_t line{};
    std::string text;
};
/// `bands` are the styles that the band can play.
std::vector<ContentFault> check_lesson(const UnitSrc& unit, const LessonSrc& lesson,
                                       const CompiledLesson& compiled, std::span<const std::string> bands);

/// The tune of a set in figures.
struct TuneFacts {
    u32 bars{};
    std::size_t notes{};
    u8 lowest{}, highest{};
    int strong_beats{}, on_chord{}; // notes on strong beats, and how many of them are chord tones
    int tune_notes{}, in_key{};
    int largest_leap{};           // in semitones, within one hand
    std::string_view last_degree; // of the last note in the lesson's key, such as "1" or "b3"
    // Rhythm and contour of each phrase, four bars at most: by these one knows a tune again in any key.
    std::vector<std::string> phrases;
};
TuneFacts tune_facts(const SongScore& score, const design::Variant& set);

} // namespace zorv

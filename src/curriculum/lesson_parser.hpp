#pragma once
// The state that the readers of one lesson text share. They return plain messages: whoever began the reading
// adds the file and `line`, which every reader sets before it looks at a line.

#include "curriculum/lesson_text.hpp"

#include <span>

namespace zorv {

/// A line without comment, blanks and continuation.
struct TextLine {
    std::size_t number{}; // of its first physical line
    std::string text;
};
using TextLines = std::span<const TextLine>;

/// A slip such as "*44444444" is to be a message, not the end of the memory.
inline constexpr std::size_t most_bars = 10'000;

struct LessonParser {
    std::size_t line = 1;
    PlayingState playing; // starts anew with each block

    Parsed<LessonSrc> read_block(TextLines block, bool is_song);
    /// The music of a block: fills the lesson's form and sets.
    Parsed<> read_music(TextLines body, LessonSrc& lesson);
};

/// One line inside a section. `line_number` goes into the bars it writes.
Parsed<> read_section_line(const PlayingState& playing, std::size_t line_number, Metre metre,
                           std::string_view key, std::string_view value, Section& section);

/// Bass parts are kept under the guitar's names.
std::string_view voice_name(InstrumentKind instrument, std::string_view written);
/// Riff had another name once.
std::string_view speaker_name(std::string_view written);

} // namespace zorv

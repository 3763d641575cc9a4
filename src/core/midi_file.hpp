#pragma once
// Standard MIDI files.

#include "base/result.hpp"
#include "core/score.hpp"

#include <string_view>

namespace zorv {

/// Formats 0 and 1. The title is the file's own, else `fallback_title`, else "Untitled". Hands other than
/// accompaniment, strings and frets are left open.
Result<SongScore, ScoreError> read_midi_bytes(std::string_view bytes, std::string_view fallback_title);

/// Format 1: a conductor track, then one for each part.
Result<std::string, ScoreError> write_midi_bytes(const SongScore& score);

} // namespace zorv

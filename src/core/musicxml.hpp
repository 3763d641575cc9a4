#pragma once
// MusicXML, the exchange format of notation programs, plain and compressed.

#include "base/result.hpp"
#include "core/score.hpp"

#include <string>
#include <string_view>

namespace zorv {

/// Reads a partwise document. The title is its own, else `fallback_title`, else "Untitled". Repeats are read
/// once.
Result<SongScore, ScoreError> read_musicxml_str(std::string_view text, std::string_view fallback_title);
/// The same from a compressed file (.mxl).
Result<SongScore, ScoreError> read_mxl_bytes(std::string_view bytes, std::string_view fallback_title);

std::string write_musicxml_str(const SongScore& score);

} // namespace zorv

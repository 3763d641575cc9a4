#pragma once
// Puts a bass part on the shelf behind every song that takes one. Its line is worked out from the song's own
// chords, so it never disagrees with them; what it does follows the song's level.

#include "curriculum/song_compiler.hpp"

namespace zorv {

/// Bands without drums, each with the one that plays for a bass player instead.
std::span<const std::pair<std::string_view, std::string_view>> bands_with_drums();

/// None for solo pieces, for other versions of a song, and for music without chords.
std::optional<Song> bass_part(const Song& song);

/// The songs, then their bass parts.
std::vector<Song> with_bass_parts(std::vector<Song> songs);

} // namespace zorv

#pragma once
// Turns the songs of a songs file into entries of the library with their scores.

#include "curriculum/error.hpp"
#include "curriculum/records.hpp"

namespace zorv {

struct Song {
    SongEntry entry;
    SongScore score; // of the first set: the library holds no others
};

Result<std::vector<Song>, CurriculumError> compile_songs(std::string_view file, std::string_view text);

/// What became of the songs of the older library: lines of old id, decision, new id or "-", and reason,
/// parted by tabs.
Result<std::vector<IdMapping>, CurriculumError> parse_id_map(std::string_view text);

/// Coins for a song of this level; none for a free one.
std::optional<u32> price_for_level(u8 level);

/// Gives a song its id and the files that go with it.
void set_song_id(std::string id, SongEntry& entry);

} // namespace zorv

#pragma once
// The song library on disk: compiled anew at a start that finds it outdated.

#include "curriculum/content_files.hpp"
#include "curriculum/song_compiler.hpp"

namespace zorv {

/// True when the library was compiled and written, false when the one in `data_dir` was up to date.
/// `anew` writes it in any case: for files that were damaged since.
Result<bool, CurriculumError> ensure_library_files(const Path& data_dir, bool anew = false);

/// Writes the library with these songs and their bass parts, and removes the files of all others.
Result<void, CurriculumError> write_library(const Path& data_dir, std::vector<Song> songs,
                                            const std::vector<IdMapping>& map);

Result<SongScore, CurriculumError> load_song_score(const Path& data_dir, const SongEntry& song);

} // namespace zorv

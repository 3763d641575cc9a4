#pragma once
// The scores of library songs, ready to practise.

#include "core/score.hpp"
#include "db/records.hpp"
#include "desktop/api/errors.hpp"
#include "progress/state.hpp"

namespace zorv {

/// With the hands that the song's row wishes.
Result<SongScore, ApiError> load_song(ProgressState& state, const LibrarySong& song);

/// `format` is "midi", "musicxml" or "mxl"; the title is for a file that names none.
Result<SongScore, ApiError> read_score(std::string_view format, std::string_view bytes,
                                       std::string_view title);
/// Gives a score from a file the hands or the strings of the instrument it is played on.
void arrange_for(SongScore& score, InstrumentKind instrument, const HandAssignmentConfig& hands);

/// Without a single note: the learner plays what they like.
SongScore free_play_score(InstrumentKind instrument);

} // namespace zorv

#pragma once
// The older courses and the older song list on disk, and the way back from their files to a score that a
// learner can play.

#include "curriculum/content_files.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/records.hpp"

namespace zorv {

/// All their files, the manifests last.
Result<std::vector<ContentFile>, CurriculumError>
compile_older_content(std::span<const embedded::File> sources);

/// True when the files were compiled and written, false when those in `data_dir` were up to date. `anew`
/// writes them in any case: for files that were damaged since.
Result<bool, CurriculumError> ensure_older_files(const Path& data_dir, bool anew = false);

/// Of piano and guitar: there is no older course for the bass.
Result<CourseManifest, CurriculumError> load_older_course(const Path& data_dir, InstrumentKind instrument);

/// The score that a learner gets: as its author wrote it, or from the files when the program does not know
/// the lesson.
Result<SongScore, CurriculumError> load_older_score(const Path& data_dir, const LessonDef& lesson);

/// Marks what is played for the learner, and gives fingers where they lack or no hand could play them.
SongScore make_playable(const LessonDef& lesson, SongScore score);

/// From the MusicXML text, if there is one, else from the MIDI file.
Result<SongScore, CurriculumError> read_older_score(const LessonDef& lesson, std::string_view midi,
                                                    const std::optional<std::string>& musicxml);

} // namespace zorv

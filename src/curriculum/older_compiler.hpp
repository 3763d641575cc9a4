#pragma once
// The older courses and songs. They came as MIDI and MusicXML files before lessons had designs, and are kept
// in that form: a lesson is one score, its accompaniment written out.

#include "curriculum/lesson_text.hpp"

namespace zorv {

struct OlderUnit {
    UnitDef def;                   // each lesson but the first requires the one before it
    std::vector<SongScore> scores; // one for each lesson
};
Result<OlderUnit, CurriculumError> compile_older_unit(std::string_view file, std::string_view text);
/// Of a single lesson; NotFound when the unit has none of this name.
Result<SongScore, CurriculumError> compile_older_score(std::string_view file, std::string_view text,
                                                       std::string_view lesson_id);

struct OlderSong {
    LibraryEntryDef entry;
    SongScore score;
};
Result<std::vector<OlderSong>, CurriculumError> compile_older_songs(std::string_view file,
                                                                    std::string_view text);

} // namespace zorv

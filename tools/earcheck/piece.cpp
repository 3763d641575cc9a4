/*
 * Gathers the material for the course run into one list of Piece, from the embedded files and from
 * planned waves. course_pieces sorts the files by path and name and hands each to the function for
 * its format, which compiles it and appends what it finds. A file that doesn't compile adds
 * nothing and stops nothing. The pieces own copies of their scores, since the compiled units end
 * with each function.
 */
#include "piece.hpp"

#include "compose/wave.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "curriculum/bass_parts.hpp"
#include "curriculum/embedded.hpp"
#include "curriculum/lesson_compiler.hpp"
#include "curriculum/older_compiler.hpp"
#include "curriculum/older_content.hpp"

#include <fmt/format.h>

namespace zorv::earcheck {

namespace {

void add_lessons(const embedded::File& file, std::vector<Piece>& pieces) {
    const auto unit = compile_unit(std::string(file.name()), file.text);
    if (!unit) return; // qvcheck tells why
    for (std::size_t i = 0; i < unit->scores.size(); ++i) {
        const LessonDef& lesson = unit->def.lessons[i];
        // The first set keeps the lesson's plain id, and later ones count from two: set 1 becomes
        // "/2". Each set is a piece of its own, with the lesson's design.
        for (u64 set = 0; set < unit->scores[i].size(); ++set)
            pieces.push_back({.id = set ? fmt::format("{}/{}", lesson.id, set + 1) : lesson.id,
                              .score = std::make_shared<SongScore>(unit->scores[i][set]),
                              .design = std::make_shared<LessonDesign>(*lesson.design),
                              .set = set,
                              .has_rules = true});
    }
}

void add_songs(const embedded::File& file, std::vector<Piece>& pieces) {
    auto songs = compile_songs(std::string(file.name()), file.text);
    if (!songs) return;
    // The instrument is checked after the bass parts are added, so it is that of each resulting
    // song which decides.
    for (const Song& song : with_bass_parts(std::move(*songs)))
        if (song.entry.base.instrument != InstrumentKind::Piano)
            pieces.push_back({.id = song.entry.base.id,
                              .score = std::make_shared<SongScore>(song.score),
                              .design = std::make_shared<LessonDesign>(song.entry.design)});
}

void add_older_lessons(const embedded::File& file, std::vector<Piece>& pieces) {
    const auto unit = compile_older_unit(std::string(file.name()), file.text);
    if (!unit) return;
    for (std::size_t i = 0; i < unit->scores.size(); ++i) {
        const LessonDef& lesson = unit->def.lessons[i];
        // The score goes through MIDI, and through MusicXML if the lesson names such a file, and
        // is read back, so what gets played is the score as read from these formats. If writing or
        // reading fails, the lesson is left out.
        const auto midi = write_midi_bytes(unit->scores[i]);
        const auto sheet =
            lesson.musicxml_rel_path ? std::optional(write_musicxml_str(unit->scores[i])) : std::nullopt;
        if (auto score = midi ? read_older_score(lesson, *midi, sheet) : tl::unexpected(CurriculumError{}))
            pieces.push_back({.id = lesson.id,
                              .score = std::make_shared<SongScore>(*std::move(score)),
                              .pass_pct = lesson.pass_threshold_pct});
    }
}

void add_waves(std::vector<Piece>& pieces) {
    // Every third wave is for bass, so 20 are for guitar and 10 for bass. The integer division
    // lifts the rating by 45 after each three, from 820 to 1225. For i = 7 that is guitar, rating
    // 910, seed 8, number 3.
    for (u32 i = 0; i < 30; ++i) {
        const auto instrument = i % 3 == 2 ? InstrumentKind::Bass : InstrumentKind::Guitar;
        Wave wave = plan_wave({.instrument = instrument,
                               .tuning = default_tuning(instrument),
                               .rating = 820.0 + 45 * (i / 3),
                               .seed = i + 1,
                               .number = 1 + i % 5});
        wave.piece.score.instrument = instrument;
        pieces.push_back({.id = fmt::format("wave_{}", i + 1),
                          .score = std::make_shared<SongScore>(std::move(wave.piece.score)),
                          .pass_pct = wave.info.recommended_pass_pct});
    }
}

} // namespace

std::vector<Piece> course_pieces() {
    std::vector<Piece> pieces;
    for (const embedded::File& file : embedded::files) {
        // Looks at the first letter only, and only for lessons; songs are sorted by their
        // instrument in add_songs.
        const bool of_strings = file.name().starts_with('g') || file.name().starts_with('b');
        if (file.path.starts_with("lessons/") && of_strings) add_lessons(file, pieces);
        if (file.path.starts_with("songs/") && file.path.ends_with(".qv")) add_songs(file, pieces);
        if (file.path.starts_with("older/g_")) add_older_lessons(file, pieces);
    }
    // The waves come last, behind the files in their embedded order. play_course hands out
    // instruments by position in this list.
    add_waves(pieces);
    return pieces;
}

} // namespace zorv::earcheck

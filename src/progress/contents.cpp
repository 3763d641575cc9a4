/*
 * Opens everything the program works with, in an order where each step needs the ones before. The
 * database comes first, then course files are written and loaded, then the library files and the
 * shelf made from them, and at last the shelf is copied into the database. Errors of different
 * types become one kind of text on the way, and nearly all of them end the start.
 */
#include "progress/contents.hpp"

#include "band/catalogue.hpp"
#include "base/log.hpp"
#include "curriculum/course.hpp"
#include "curriculum/library.hpp"
#include "curriculum/older_content.hpp"
#include "progress/leftovers.hpp"

#include <fmt/format.h>

namespace zorv {

namespace {

std::string text_of(const DbError& error) { return fmt::format("Database error: {}", error.message()); }
std::string text_of(const CurriculumError& error) {
    return fmt::format("Curriculum error: {}", error.message());
}

// The type of the error picks the text_of overload, and with it the prefix that tells where the
// trouble arose.
template <class T, class E> Result<T, std::string> or_text(Result<T, E> result) {
    if (!result) return fail(text_of(result.error()));
    return take_value(std::move(result));
}
// A result without a value needs its own overload, since there is nothing to move out.
template <class E> Result<void, std::string> or_text(Result<void, E> result) {
    if (!result) return fail(text_of(result.error()));
    return {};
}

LibrarySong library_row(const SongEntry& entry, Instant time) {
    const LibraryEntryDef& base = entry.base;
    LibrarySong song;
    song.id = base.id;
    song.title = base.title;
    song.composer = base.composer;
    song.instrument = id(base.instrument);
    song.difficulty = base.difficulty_tier;
    song.duration_secs = base.duration_ms / 1000;
    song.bpm = entry.tempo_bpm;
    // Names the richer source when there is one, although file_path below holds the MIDI path in
    // both cases.
    song.source_format = base.musicxml_rel_path ? "musicxml" : "midi";
    song.file_path = base.midi_rel_path;
    song.hand_config_json = {{"split_midi", 60}, {"track_overrides", json::Object{}}};
    song.metadata_json = {
        {"genre", base.genre},
        {"difficulty_mu", base.difficulty_mu},
        {"license_notice", base.license_notice},
        {"musicxml_rel_path", base.musicxml_rel_path},
        {"tags", json::to_value(base.tags)},
        {"unlock_lesson_id", base.unlock_lesson_id},
        {"shop_cost_coins", base.shop_cost_coins},
        {"skill_level", base.skill_level},
    };
    song.created_at = song.updated_at = time;
    return song;
}

} // namespace

Result<void, DbError> seed_library(Repository& store, const SongShelf& shelf) {
    std::vector<LibrarySong> songs;
    for (const SongEntry& entry : shelf.entries()) songs.push_back(library_row(entry, now()));
    // The rows go in before the references move, and if seeding fails nothing is moved.
    TRY(store.seed_songs(songs));
    std::vector<Repository::SongMove> moves;
    for (auto& [from, to] : shelf.successors()) moves.push_back({from, to});
    return store.move_song_references(moves, carried_hand_config);
}

Result<Contents, std::string> open_contents(const DataPaths& paths) {
    auto store = TRY(or_text(Repository::open(paths.db_path())));
    clear_leftovers(paths);
    TRY(or_text(ensure_older_files(paths.data_root)));
    // The lessons of an older version are better than none.
    if (const auto written = ensure_course_files(paths.data_root); !written)
        log::warn(log::program, "Could not write the v8 lessons below {}: {}", paths.data_root.string(),
                  written.error().message());
    auto courses = TRY(or_text(Courses::load(paths.data_root)));
    TRY(or_text(ensure_library_files(paths.data_root)));
    auto shelf = TRY(or_text(SongShelf::load(paths.data_root)));
    // Works through the pointer, so it has to come before the store is moved into the result.
    TRY(or_text(seed_library(*store, shelf)));
    // Said here, a mistyped recipe of a band is found at the start and not by the learner of each lesson.
    if (const auto& bands = band::built_in_catalogue(); !bands) return fail(bands.error());
    return Contents{std::move(store), std::move(courses), std::move(shelf)};
}

} // namespace zorv

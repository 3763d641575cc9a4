#include "curriculum/library.hpp"

#include "base/threads.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "curriculum/bass_parts.hpp"
#include "curriculum/build_stamp.hpp"
#include "curriculum/embedded.hpp"

#include <algorithm>
#include <set>

namespace zorv {

namespace {

constexpr std::string_view manifest_path = "library_v8/manifest.json";
constexpr std::string_view id_map_path = "library_v8/id_map.json";

Result<std::vector<Song>, CurriculumError> compile_embedded_songs() {
    std::vector<embedded::File> sources;
    for (const embedded::File& file : embedded::files)
        if (file.path.starts_with("songs/") && file.path.ends_with(".qv")) sources.push_back(file);
    std::vector<Result<std::vector<Song>, CurriculumError>> compiled(sources.size());
    parallel_for(sources.size(),
                 [&](std::size_t i) { compiled[i] = compile_songs(sources[i].name(), sources[i].text); });
    std::vector<Song> songs;
    for (auto& file : compiled) std::ranges::move(TRY(std::move(file)), std::back_inserter(songs));
    return songs;
}

/// A file whose name stands for no song is left over from an older library. One that is half written belongs
/// to a program that has started at the same time.
void remove_others(const Path& folder, const std::set<std::string>& ids) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (entry.is_regular_file(error) && entry.path().extension() != ".part" &&
            !ids.contains(entry.path().stem().string()))
            std::filesystem::remove(entry.path(), error);
}

} // namespace

Result<void, CurriculumError> write_library(const Path& data_dir, std::vector<Song> songs,
                                            const std::vector<IdMapping>& map) {
    songs = with_bass_parts(std::move(songs));
    std::vector<ContentFile> files(3 * songs.size());
    std::vector<Result<std::string, ScoreError>> midi(songs.size());
    parallel_for(songs.size(), [&](std::size_t i) {
        const auto& [entry, score] = songs[i];
        midi[i] = write_midi_bytes(score);
        files[3 * i] = {entry.score_rel_path, json::compact(score)};
        files[3 * i + 1] = {entry.base.midi_rel_path, midi[i].value_or("")};
        files[3 * i + 2] = {*entry.base.musicxml_rel_path, write_musicxml_str(score)};
    });
    for (const auto& bytes : midi)
        if (!bytes) return fail(score_error(bytes.error()));

    SongManifest manifest{"quillomere.library/8", 8, {}};
    std::set<std::string> ids;
    for (Song& song : songs) {
        ids.insert(song.entry.base.id);
        manifest.entries.push_back(std::move(song.entry));
    }
    files.push_back({std::string(manifest_path), json::pretty(manifest)});
    files.push_back({std::string(id_map_path), json::pretty(map)});
    TRY(write_content(data_dir, files));
    for (const std::string_view folder : {"scores", "midi", "musicxml"})
        remove_others(data_dir / "library_v8" / folder, ids);
    return {};
}

Result<bool, CurriculumError> ensure_library_files(const Path& data_dir, bool anew) {
    const BuildStamp stamp{data_dir / "library_v8/built_from.txt", embedded::library_stamp};
    const auto exists = [&](std::string_view path) {
        std::error_code ignored;
        return std::filesystem::is_regular_file(data_dir / path, ignored);
    };
    if (!anew && exists(manifest_path) && exists(id_map_path) && stamp.is_current()) return false;

    auto songs = TRY(compile_embedded_songs());
    const auto map = TRY(parse_id_map(embedded::text("songs/id_map.tsv")));
    if (const auto cleared = stamp.clear(); !cleared) return fail(io_error(cleared.error()));
    TRY(write_library(data_dir, std::move(songs), map));
    if (const auto written = stamp.write(); !written) return fail(io_error(written.error()));
    return true;
}

Result<SongScore, CurriculumError> load_song_score(const Path& data_dir, const SongEntry& song) {
    return read_or_renew(data_dir, ensure_library_files,
                         [&] { return load_score_file(data_dir, song.score_rel_path); });
}

} // namespace zorv

/*
 * Sweeps the data folders for what an interrupted write or import left behind. One recursive walk
 * serves both cases, and a test handed to it picks the files by ending or by asking the store.
 */
#include "desktop/app/leftovers.hpp"

namespace zorv {

namespace {

namespace fs = std::filesystem;

// A file whose time can't be read counts as new, so it stays.
bool is_old(const fs::directory_entry& file) {
    std::error_code error;
    const auto written = file.last_write_time(error);
    return !error && written < fs::file_time_type::clock::now() - std::chrono::hours(1);
}

/// Removes the old files below `folder` that `is_leftover(path)` names.
void clear(const Path& folder, const auto& is_leftover) {
    std::error_code error;
    for (auto file = fs::recursive_directory_iterator(folder, error); !error && file != fs::end(file);
         file.increment(error)) {
        std::error_code ignored;
        if (file->is_regular_file(ignored) && is_leftover(file->path()) && is_old(*file))
            fs::remove(file->path(), ignored);
    }
}

} // namespace

void clear_leftovers(const DataPaths& paths, Repository& store) {
    for (const Path& folder :
         {paths.soundfonts_dir(), paths.curriculum_dir(), paths.library_dir(), paths.recordings_dir()})
        clear(folder, [](const Path& file) { return file.extension() == ".part"; });
    clear(paths.imports_dir(), [&](const Path& file) {
        const auto song =
            store.get_song(file.stem().string()); // an import's file has the song's id as its name
        // A failed lookup keeps the file: only a store that answers "no such song" lets it go.
        return song && !*song;
    });
}

} // namespace zorv

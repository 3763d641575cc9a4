#include "progress/leftovers.hpp"

namespace zorv {

namespace {

namespace fs = std::filesystem;

bool is_old(const fs::directory_entry& file) {
    std::error_code error;
    const auto written = file.last_write_time(error);
    return !error && written < fs::file_time_type::clock::now() - std::chrono::hours(1);
}

} // namespace

void clear_leftovers(const DataPaths& paths) {
    for (const Path& folder :
         {paths.soundfonts_dir(), paths.curriculum_dir(), paths.data_root / "curriculum_v8",
          paths.library_dir(), paths.data_root / "library_v8", paths.recordings_dir()}) {
        std::error_code error;
        for (auto file = fs::recursive_directory_iterator(folder, error); !error && file != fs::end(file);
             file.increment(error)) {
            std::error_code ignored;
            if (file->path().extension() == ".part" && file->is_regular_file(ignored) && is_old(*file))
                fs::remove(file->path(), ignored);
        }
    }
}

} // namespace zorv

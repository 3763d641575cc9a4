#pragma once
// Compiled content on its way into the data folder and back.

#include "base/files.hpp"
#include "base/json/json.hpp"
#include "curriculum/error.hpp"

namespace zorv {

struct ContentFile {
    std::string path; // below the data folder
    std::string bytes;
};

/// Replaces each file whole, on all cores, and returns when they are safe on the disk.
Result<void, CurriculumError> write_content(const Path& data_dir, const std::vector<ContentFile>& files);

template <class T> Result<T, CurriculumError> read_content(const Path& file) {
    const auto text = read_file(file);
    if (!text) return fail(io_error(text.error()));
    auto value = json::parse<T>(*text);
    if (!value) return fail(json_error(value.error()));
    return std::move(*value);
}

/// All compiled content comes out of the program. When a file is damaged or gone, `ensure` writes all anew.
template <class Ensure, class Read>
auto read_or_renew(const Path& data_dir, Ensure ensure, Read read) -> decltype(read()) {
    auto content = read();
    return content || !ensure(data_dir, true) ? std::move(content) : read();
}

/// `rel_path` below `data_dir`. Paths come from files on disk, so one that leads out of the folder is
/// refused.
Result<Path, CurriculumError> resolve_content_path(const Path& data_dir, std::string_view rel_path);

Result<SongScore, CurriculumError> load_score_file(const Path& data_dir, std::string_view rel_path);

} // namespace zorv

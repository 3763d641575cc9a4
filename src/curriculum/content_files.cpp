#include "curriculum/content_files.hpp"

#include "base/threads.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace zorv {

Result<void, CurriculumError> write_content(const Path& data_dir, const std::vector<ContentFile>& files) {
    std::set<Path> folders;
    for (const ContentFile& file : files) folders.insert((data_dir / file.path).parent_path());
    for (const Path& folder : folders) {
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        if (error) return fail(io_error(error));
    }
    std::vector<std::error_code> errors(files.size());
    parallel_for(files.size(), [&](std::size_t i) {
        const auto written = write_file(data_dir / files[i].path, files[i].bytes, Flush::later);
        if (!written) errors[i] = written.error();
    });
    flush_to_disk(data_dir);
    for (const std::error_code& error : errors)
        if (error) return fail(io_error(error));
    return {};
}

Result<Path, CurriculumError> resolve_content_path(const Path& data_dir, std::string_view rel_path) {
    const auto path = join_relative(data_dir, rel_path);
    if (path) return *path;
    const std::string_view fault = path.error() == PathFault::invalid ? "invalid" : "unsafe";
    return fail(CurriculumError{CurriculumError::Kind::Validation,
                                fmt::format("{} relative asset path '{}'", fault, rel_path)});
}

Result<SongScore, CurriculumError> load_score_file(const Path& data_dir, std::string_view rel_path) {
    return read_content<SongScore>(TRY(resolve_content_path(data_dir, rel_path)));
}

} // namespace zorv

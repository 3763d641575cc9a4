#include "desktop/api/parameters.hpp"

namespace zorv {

Result<InstrumentKind, ApiError> instrument_param(std::string_view text) {
    if (const auto instrument = parse_instrument(text)) return *instrument;
    return fail(bad_request(
        fmt::format("unknown instrument '{}'; expected one of 'piano', 'guitar', 'bass'", trim(text))));
}

Result<Path, ApiError> stored_file(const Path& folder, std::string_view relative_path) {
    const auto path = join_relative(folder, relative_path);
    if (path) return *path;
    return fail(bad_request(path.error() == PathFault::invalid ? "invalid relative file path"
                                                               : "unsafe relative file path"));
}

void remove_stored_file(const Path& folder, std::string_view relative_path) {
    std::error_code ignored;
    if (const auto path = stored_file(folder, relative_path)) std::filesystem::remove(*path, ignored);
}

} // namespace zorv

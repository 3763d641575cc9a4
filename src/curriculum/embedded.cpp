#include "curriculum/embedded.hpp"

#include <algorithm>

namespace zorv::embedded {

std::string_view text(std::string_view path) {
    const auto found = std::ranges::find(files, path, &File::path);
    return found == files.end() ? std::string_view{} : found->text;
}

} // namespace zorv::embedded

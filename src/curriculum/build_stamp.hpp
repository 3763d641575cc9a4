#pragma once
// Compiled files carry a stamp that tells what they were made from. One that differs from the program's own
// means that they must be made anew.

#include "base/files.hpp"
#include "base/random.hpp"
#include "base/text.hpp"

#include <span>

namespace zorv {

inline constexpr u32 course_schema_version = 6;

/// Of all texts as one; how their lines end does not matter.
inline std::string fingerprint(std::span<const std::string> texts) {
    u64 hash = fnv1a_start;
    for (const std::string& text : texts)
        for (const std::string_view piece : split(text, '\r')) hash = fnv1a(piece, hash);
    return std::to_string(course_schema_version) + "-" + hex16(hash);
}

struct BuildStamp {
    Path file;
    std::string_view wanted;

    bool is_current() const {
        const auto found = read_file(file);
        return found && trim(*found) == wanted;
    }
    /// Before the first file is written: an interrupted build must not pass for a whole one, nor, without a
    /// stamp, for one of a version that wrote none.
    Result<void, std::error_code> clear() const {
        std::error_code error;
        std::filesystem::create_directories(file.parent_path(), error);
        if (error) return fail(error);
        return write_file(file, "unfinished");
    }
    Result<void, std::error_code> write() const { return write_file(file, wanted); }
};

} // namespace zorv

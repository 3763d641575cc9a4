#pragma once
// The files below content/, as the program carries them. Written at build time by tools/embed.cpp.

#include <span>
#include <string_view>

namespace zorv::embedded {

struct File {
    std::string_view path; // below content/
    std::string_view text;

    std::string_view name() const { return path.substr(path.rfind('/') + 1); }
};

extern const std::span<const File> files; // by path

/// Fingerprints of what courses and library are compiled from, and of all code that shapes the result.
extern const std::string_view course_stamp, library_stamp, older_stamp;

/// The text of a file, or nothing when there is no such file.
std::string_view text(std::string_view path);

} // namespace zorv::embedded

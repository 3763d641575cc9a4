/*
 * Reads and replaces whole files and checks stored relative paths. Writing goes to a temporary
 * file first and then through rename_file, so the target's name never stands for half the bytes.
 * Failures come back as error codes, for reading taken from errno, which is why both readers clear
 * it before they open anything.
 */
#include "base/files.hpp"

#include "base/platform.hpp"
#include "base/random.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <cerrno>
#include <fstream>

namespace zorv {

namespace fs = std::filesystem;

Result<std::string, std::error_code> read_file(const Path& path) {
    errno = 0;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const auto size = file ? static_cast<std::streamoff>(file.tellg()) : -1;
    std::error_code code;
    // A folder may open like a file on some systems, so it is asked for by itself. EISDIR stands
    // in when errno says nothing.
    if (size < 0 || fs::is_directory(path, code))
        return fail(std::error_code(errno ? errno : EISDIR, std::generic_category()));
    std::string bytes(static_cast<std::size_t>(size), '\0');
    file.seekg(0);
    file.read(bytes.data(), size);
    // A file that shrank since its size was taken is a failure, not a shorter result.
    if (file.gcount() != size) return fail(std::error_code(errno ? errno : EIO, std::generic_category()));
    return bytes;
}

Result<std::string, std::error_code> read_start(const Path& path, std::size_t count) {
    errno = 0;
    std::ifstream file;
    // Without a buffer the stream does not read ahead. This must come before open() to take
    // effect.
    file.rdbuf()->pubsetbuf(nullptr, 0);
    file.open(path, std::ios::binary);
    std::string bytes(count, '\0');
    file.read(bytes.data(), static_cast<std::streamsize>(count));
    // A file shorter than `count` also sets the stream's fail bits, so errno alone decides, and
    // the text is cut to what came.
    if (errno) return fail(std::error_code(errno, std::generic_category()));
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    return bytes;
}

Result<void, std::error_code> write_file(const Path& path, std::string_view bytes, Flush flush) {
    // A random name: two writers of one file never share their half-written ones.
    Path temporary = path;
    temporary += "." + hex16(random_u64()) + ".part";
    std::error_code error = platform::write_new_file(temporary, bytes, flush == Flush::now);
    // The rename waits for a complete write. If either step fails, the temporary file is removed
    // and the first error is kept.
    if (!error)
        if (const auto renamed = rename_file(temporary, path, flush); !renamed) error = renamed.error();
    if (!error) return {};
    std::error_code ignored;
    fs::remove(temporary, ignored);
    return fail(error);
}

Result<void, std::error_code> rename_file(const Path& from, const Path& to, Flush flush) {
    std::error_code error;
    fs::rename(from, to, error);
    if (error) return fail(error);
    // The new name is an entry in the folder, which needs its own flush. A bare file name has no
    // parent, so "." is used.
    if (flush == Flush::now) platform::flush_folder(to.has_parent_path() ? to.parent_path() : ".");
    return {};
}

void flush_to_disk(const Path& folder) { platform::flush_disk(folder); }

Result<Path, PathFault> join_relative(const Path& base, std::string_view relative) {
    const auto is_letter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    std::string path(relative);
    std::ranges::replace(path, '\\', '/');
    const bool drive = path.size() >= 2 && is_letter(path[0]) && path[1] == ':';
    // "C:\songs" and "//host/songs" are absolute and so invalid; "C:songs" and "/songs" go on to
    // the next test and are unsafe.
    const bool absolute = path.starts_with("//") || (drive && path.size() > 2 && path[2] == '/');
    if (is_blank(relative) || absolute || relative.find('\0') != relative.npos)
        return fail(PathFault::invalid);
    // Only a whole part counts: "a/../b" is refused, "a..b" is not.
    const auto parts = split(path, '/');
    if (drive || path.starts_with('/') || std::ranges::find(parts, "..") != parts.end())
        return fail(PathFault::unsafe);
    return base / path;
}

} // namespace zorv

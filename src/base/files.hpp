#pragma once
// Files are read and written whole. A file that is being replaced is either the old one or the new one,
// also after a power cut.

#include "base/result.hpp"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

namespace zorv {

using Path = std::filesystem::path;

Result<std::string, std::error_code> read_file(const Path& path);
/// At most so many bytes, and not one more from the disk.
Result<std::string, std::error_code> read_start(const Path& path, std::size_t count);

/// Later: the caller writes many files and calls flush_to_disk once.
enum class Flush { now, later };
/// Through a temporary file beside it, which takes the name at the end.
Result<void, std::error_code> write_file(const Path& path, std::string_view bytes, Flush flush = Flush::now);
/// Replaces what has the name already.
Result<void, std::error_code> rename_file(const Path& from, const Path& to, Flush flush = Flush::now);
/// Brings everything written to this folder's disk into safety.
void flush_to_disk(const Path& folder);

enum class PathFault { invalid, unsafe };
/// `relative` below `base`. Stored paths may come from another system, so a backslash separates and a drive
/// letter counts everywhere. Empty and absolute paths are invalid; a root, a drive or ".." is unsafe.
Result<Path, PathFault> join_relative(const Path& base, std::string_view relative);

} // namespace zorv

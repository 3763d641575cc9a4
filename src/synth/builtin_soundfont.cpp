#include "synth/builtin_soundfont.hpp"

#include "synth/bank/soundfont.hpp"

#include <algorithm>
#include <cstring>
#include <thread>

namespace zorv {

namespace fs = std::filesystem;

namespace {

/// Whether the file is there, whole, and of this version.
Result<bool, std::error_code> is_current(const Path& file) {
    const auto start = read_start(file, 4096);
    if (!start && start.error() == std::errc::no_such_file_or_directory) return false;
    const std::string head = TRY(start);
    u32 size = 0;
    if (head.size() >= 8) std::memcpy(&size, head.data() + 4, sizeof size);
    std::error_code error;
    return head.starts_with("RIFF") && head.find(bank::soundfont_marker) != head.npos &&
           fs::file_size(file, error) == u64{size} + 8;
}

/// Rendered at most once in the life of the program.
const std::string& image() {
    static const std::string bytes = bank::write_soundfont(
        bank::all_instruments(), std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, 6));
    return bytes;
}

Result<Path, std::error_code> write(const Path& file) {
    TRY(write_file(file, image()));
    return file;
}

Result<Path, std::error_code> target(const Path& path) {
    std::error_code ignored, error;
    if (fs::is_directory(path, ignored)) return path / "quillomere_gm.sf2";
    if (path.has_parent_path()) fs::create_directories(path.parent_path(), error);
    if (error) return fail(error);
    return path;
}

} // namespace

Result<Path, std::error_code> ensure_builtin_soundfont(const Path& path) {
    const Path file = TRY(target(path));
    if (TRY(is_current(file))) return file;
    return write(file);
}

Result<Path, std::error_code> rebuild_builtin_soundfont(const Path& path) { return write(TRY(target(path))); }

} // namespace zorv

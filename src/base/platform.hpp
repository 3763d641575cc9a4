#pragma once
// All that the base library asks of the operating system. Another system gets another platform.cpp.

#include "base/types.hpp"

#include <chrono>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <system_error>

namespace zorv::platform {

/// Files created from now on can be read by this user only.
void keep_files_private();
/// Memory goes back to the system when it is freed. Else each thread keeps its own for later: half a gigabyte
/// after a day of pages, or a few changes of the SoundFont.
void return_freed_memory();
/// Lets the system give this memory, which is still untouched, in large pages: to fill it first costs far
/// less.
void use_large_pages(void* begin, std::size_t size);
/// Whether nobody but this user or the administrator could have written the file.
bool is_trusted_file(const std::filesystem::path& path);

/// Shown by debuggers and system monitors; cut to what the system can hold.
void name_thread(const std::string& name);
/// For work that may take longer, but must not hold up what is heard and seen. Holds for the calling thread.
void give_way();
/// Unguessable bytes.
void fill_random(std::span<u8> bytes);
/// What to add to UTC for this machine's time at that moment.
std::chrono::seconds local_offset(std::chrono::sys_seconds moment);

/// Fails when the file exists.
std::error_code write_new_file(const std::filesystem::path& path, std::string_view bytes, bool flush);
/// Waits until nobody else holds the file, which it creates when missing, and holds it as long as the result
/// lives. On a disk that knows no locks it does nothing.
std::shared_ptr<void> lock_file(const std::filesystem::path& path);
/// Makes the names in a folder safe, after a rename.
void flush_folder(const std::filesystem::path& folder);
/// Makes everything on the folder's disk safe.
void flush_disk(const std::filesystem::path& folder);

/// The running program's own file; empty when the system does not tell.
std::filesystem::path executable();

} // namespace zorv::platform

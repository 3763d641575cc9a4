/*
 * Carries out the base library's requests to the system with Linux and glibc calls. Most functions
 * stand alone and wrap one task; what they change, such as the file mask or the allocator's
 * settings, often holds for the whole process. Calls that a signal can interrupt are repeated.
 * Failures come back as an error code, an empty result or false where the caller can act on them,
 * and are ignored where the call is only a help.
 */
#include "base/platform.hpp"

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <malloc.h>
#include <mutex>
#include <pthread.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

namespace zorv::platform {

namespace {

// Call it directly after the failure, before another call can change errno.
std::error_code last_error() { return {errno, std::generic_category()}; }

} // namespace

// Takes all rights from group and others: a file opened with 0666 below ends up as 0600.
void keep_files_private() { ::umask(0077); }

// Blocks from 4 MiB up get a mapping of their own, which goes back to the system as soon as they
// are freed. Setting the threshold by hand also stops glibc from raising it by itself.
void return_freed_memory() {
    ::mallopt(M_ARENA_MAX, 4); // each keeps some; with fewer, the threads that answer wait for each other
    ::mallopt(M_MMAP_THRESHOLD, 4 << 20);
    ::mallopt(M_TRIM_THRESHOLD, 16 << 20); // an answer of a megabyte would fault in page by page each time
}

void use_large_pages(void* begin, std::size_t size) {
    constexpr std::size_t page = 4096;
    // madvise wants a start on a page boundary. An address that ends in 0x010 skips 0xFF0 bytes,
    // one on the boundary none.
    const std::size_t skipped = -reinterpret_cast<std::uintptr_t>(begin) % page;
    if (size > skipped) ::madvise(static_cast<char*>(begin) + skipped, size - skipped, MADV_HUGEPAGE);
}

bool is_trusted_file(const std::filesystem::path& path) {
    struct stat info {};
    // Follows links, so the file at the end counts. A missing file gives false.
    if (::stat(path.c_str(), &info) != 0) return false;
    return (info.st_uid == ::geteuid() || info.st_uid == 0) && (info.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

void name_thread(const std::string& name) {
    ::pthread_setname_np(::pthread_self(), name.substr(0, 15).c_str()); // longer names are refused, not cut
}

void give_way() { (void)::nice(10); } // of this thread only, on Linux

void fill_random(std::span<u8> bytes) {
    while (!bytes.empty()) {
        // May deliver fewer bytes than asked for, so the loop goes on with the remainder.
        const ssize_t got = ::getrandom(bytes.data(), bytes.size(), 0);
        if (got > 0)
            bytes = bytes.subspan(static_cast<std::size_t>(got));
        else if (errno != EINTR)
            std::abort(); // never go on with bytes that somebody could guess
    }
}

std::chrono::seconds local_offset(std::chrono::sys_seconds moment) {
    const std::time_t time = moment.time_since_epoch().count();
    std::tm local{};
    static std::mutex zone; // of the whole process
    // tzset changes data that the whole process shares, so it and the conversion have to stay
    // together under the lock.
    std::lock_guard lock(zone);
    ::tzset(); // the learner may have travelled since the last time
    ::localtime_r(&time, &local);
    // Seconds east of UTC, with summer time if it holds at that moment: 3600 for one hour ahead.
    return std::chrono::seconds(local.tm_gmtoff);
}

std::error_code write_new_file(const std::filesystem::path& path, std::string_view bytes, bool flush) {
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file < 0) return last_error();
    std::error_code error;
    while (!bytes.empty() && !error) {
        // A write may take only a part; the loop continues behind it.
        const ssize_t written = ::write(file, bytes.data(), bytes.size());
        if (written >= 0)
            bytes.remove_prefix(static_cast<std::size_t>(written));
        else if (errno != EINTR)
            error = last_error();
    }
    if (!error && flush && ::fsync(file) != 0) error = last_error();
    // Closes in every case, but an earlier error is the one reported.
    if (::close(file) != 0 && !error) error = last_error();
    return error;
}

std::shared_ptr<void> lock_file(const std::filesystem::path& path) {
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (file < 0) return nullptr;
    while (::flock(file, LOCK_EX) != 0 && errno == EINTR) {
    }
    // The pointer is null even when the lock is held; only the deleter matters, and closing the
    // file releases the lock. So a test of the result for null tells nothing.
    return {nullptr, [file](void*) { ::close(file); }};
}

void flush_folder(const std::filesystem::path& folder) {
    // A folder can only be opened for reading, which is enough for fsync.
    const int handle = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (handle < 0) return;
    ::fsync(handle);
    ::close(handle);
}

void flush_disk(const std::filesystem::path& folder) {
    const int handle = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (handle < 0) return;
    ::syncfs(handle);
    ::close(handle);
}

std::filesystem::path executable() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

} // namespace zorv::platform

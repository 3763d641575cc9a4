#pragma once
// The built-in SoundFont takes a second to make: all tests share one.

#include "base/files.hpp"

namespace zorv::test {

inline Path soundfonts() {
    const Path folder = std::filesystem::temp_directory_path() / "quillomere-test-soundfonts";
    std::filesystem::create_directories(folder);
    return folder;
}

/// A new data folder that has it.
inline Path data_folder(const Path& folder) {
    std::filesystem::create_directories(folder);
    std::filesystem::create_directory_symlink(soundfonts(), folder / "soundfonts");
    return folder;
}

} // namespace zorv::test

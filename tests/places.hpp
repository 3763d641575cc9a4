#pragma once
// Where a test finds the program and the project's files. A path on the compiler's command line would keep
// the worktrees from sharing what is compiled.

#include <filesystem>

namespace zorv::test {

inline const std::filesystem::path build_folder =
    std::filesystem::read_symlink("/proc/self/exe").parent_path();
inline const std::filesystem::path project = build_folder.parent_path();
inline const std::filesystem::path program = build_folder / "quillomere";

} // namespace zorv::test

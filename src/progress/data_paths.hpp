#pragma once
// What lies where below the folder that the program writes to.

#include "base/files.hpp"

#include <optional>

namespace zorv {

struct DataPaths {
    Path project_root; // the program's home: relative settings start here
    Path data_root;    // everything the program writes lies below
    std::optional<Path> scratch_root;

    Path db_path() const { return data_root / "quillomere.db"; }
    Path soundfonts_dir() const { return data_root / "soundfonts"; }
    Path builtin_soundfont() const { return soundfonts_dir() / "quillomere_gm.sf2"; }
    Path curriculum_dir() const { return data_root / "curriculum"; }
    Path library_dir() const { return data_root / "library"; }
    Path imports_dir() const { return library_dir() / "imports"; }
    Path recordings_dir() const { return data_root / "recordings"; }
};

} // namespace zorv

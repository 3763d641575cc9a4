#pragma once
// The program's own General MIDI SoundFont: 110 presets, synthesised on the first start and kept as
// quillomere_gm.sf2. A later start reads 4 KB to know that the file is whole and of this version.

#include "base/files.hpp"

namespace zorv {

/// Makes sure that the file stands, and returns its path. `path` is an existing folder or the file itself.
Result<Path, std::error_code> ensure_builtin_soundfont(const Path& path);

/// The same, but writes the file anew whatever stands there: for one that looked whole and could not be
/// loaded.
Result<Path, std::error_code> rebuild_builtin_soundfont(const Path& path);

} // namespace zorv

#pragma once
// Writes instruments as a SoundFont 2.01 file. Sounds are rendered here, in parallel; the bytes do not depend
// on the number of threads.

#include "synth/bank/instrument.hpp"

#include <string_view>

namespace zorv::bank {

/// Stands in the file's comment. Any change to the sounds changes it, so that old files are made anew.
extern const std::string_view soundfont_marker;

std::string write_soundfont(const std::vector<Instrument>& instruments, std::size_t threads);

} // namespace zorv::bank

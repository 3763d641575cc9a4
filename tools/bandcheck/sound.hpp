#pragma once
// Makes the band audible: as a sound file, as MIDI, or as a measured loudness.

#include "piece.hpp"

#include "base/files.hpp"

namespace zorv::bandcheck {

/// Returns what went wrong, if anything.
std::optional<std::string> write_wav(const Path& file, const TestPiece& piece,
                                     const band::BandRequest& request);
std::optional<std::string> write_midi(const Path& file, const TestPiece& piece,
                                      const band::BandRequest& request);

/// The level table: what brings every band to one place below the learner.
std::string level_table();

} // namespace zorv::bandcheck

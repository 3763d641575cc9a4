#pragma once
// What the analysis finds out of every 256 samples of a guitar or bass.

#include "base/types.hpp"

#include <array>
#include <optional>
#include <string_view>

namespace zorv {

constexpr f64 string_rate = 48000; // samples a second, from any input
constexpr std::size_t string_hop = 256;
constexpr f64 hop_ms = 1000 * string_hop / string_rate;

struct PitchEstimate {
    f64 freq_hz{};
    u8 midi_note{};
    f64 cents_offset{};
    f64 confidence{}; // 0 to 1

    static PitchEstimate of(f64 freq_hz, f64 confidence);
};

struct ExperimentalChord {
    std::string_view name;
    f64 confidence{};
};

struct GuitarDetection {
    f64 time_ms{};                          // of the last sample, since the analysis began
    std::array<f64, string_hop> raw{};      // only without the constant part of cheap interfaces
    std::array<f64, string_hop> filtered{}; // only what the guitar's strings can sound
    f64 rms_db = -120;                      // of the last 21 ms
    f64 hop_db = -120;
    std::optional<PitchEstimate> pitch;
    std::optional<ExperimentalChord> experimental_chord;
    bool is_onset{};
};

} // namespace zorv

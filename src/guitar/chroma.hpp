#pragma once
// A finely resolved spectrum of the last 85 ms: a second opinion on the pitch, and a guess at the chord.

#include "base/fft.hpp"
#include "guitar/detection.hpp"

#include <array>

namespace zorv {

using Chroma = std::array<f64, 12>; // how strongly each pitch class sounds, from C on

class ChromaAnalyzer {
public:
    static constexpr std::size_t frame = 4096;

    ChromaAnalyzer();

    /// Everything below is about these samples. The transform waits until somebody asks.
    void listen(std::span<const f64> samples);

    /// The frequency whose first three partials are strongest together.
    std::optional<PitchEstimate> spectral_pitch(f64 lowest_hz, f64 highest_hz);
    Chroma harmonic_chroma();

private:
    struct Peak {
        f64 hz, magnitude;
    };
    const std::vector<f64>& spectrum();
    f64 find_peaks(); // returns the loudest magnitude

    RealFft transform_;
    std::vector<f64> window_, windowed_, spectrum_, product_;
    std::vector<Peak> peaks_;
    bool is_fresh_ = false;
};

/// The open chord that fits best.
std::optional<ExperimentalChord> estimate_chord(const Chroma& chroma);

} // namespace zorv

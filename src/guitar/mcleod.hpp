#pragma once
// McLeod's pitch method: the period at which a frame of sound resembles itself most.

#include "base/fft.hpp"
#include "guitar/detection.hpp"

namespace zorv {

class MpmPitch {
public:
    MpmPitch(std::size_t frame, f64 lowest_hz, f64 highest_hz);

    /// Of the last samples, a frame long. The confidence is the method's clarity.
    std::optional<PitchEstimate> detect(std::span<const f64> samples);

private:
    void compare(std::span<const f64> frame); // fills likeness_
    std::optional<std::size_t> pick_period() const;

    const std::size_t frame_;
    const f64 lowest_hz_, highest_hz_;
    const std::size_t shortest_, longest_; // periods in samples
    RealFft transform_;
    std::vector<f64> centred_, power_, energy_before_;
    std::vector<f64> likeness_; // by period, -1 to 1
};

} // namespace zorv

#include "guitar/mcleod.hpp"

#include "core/note_names.hpp"
#include "guitar/peak.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zorv {

PitchEstimate PitchEstimate::of(f64 freq_hz, f64 confidence) {
    const auto [pitch, cents] = frequency_to_midi(freq_hz);
    return {freq_hz, pitch, cents, confidence};
}

MpmPitch::MpmPitch(std::size_t frame, f64 lowest_hz, f64 highest_hz)
    : frame_(frame), lowest_hz_(lowest_hz), highest_hz_(highest_hz),
      shortest_(std::max(static_cast<std::size_t>(string_rate / highest_hz), std::size_t{4}) - 2),
      longest_(std::min(static_cast<std::size_t>(std::ceil(string_rate / lowest_hz)) + 2, frame - 2)),
      transform_(2 * frame), centred_(frame), power_(2 * frame), energy_before_(frame + 1),
      likeness_(longest_ + 2) {}

void MpmPitch::compare(std::span<const f64> frame) {
    const f64 mean = std::accumulate(frame.begin(), frame.end(), 0.0) / static_cast<f64>(frame_);
    for (std::size_t i = 0; i < frame_; ++i) {
        centred_[i] = frame[i] - mean;
        energy_before_[i + 1] = energy_before_[i] + centred_[i] * centred_[i];
    }
    // The power spectrum is even, so transforming it once more gives the autocorrelation.
    const auto bins = transform_(centred_);
    for (std::size_t k = 0; k <= frame_; ++k) power_[k] = std::norm(bins[k]);
    for (std::size_t k = 1; k < frame_; ++k) power_[2 * frame_ - k] = power_[k];
    const auto correlation = transform_(power_);
    for (std::size_t lag = 0; lag < likeness_.size(); ++lag) {
        const f64 energy = energy_before_[frame_] - energy_before_[lag] + energy_before_[frame_ - lag];
        const f64 product = correlation[lag].real() / static_cast<f64>(frame_);
        likeness_[lag] = energy > 1e-15 ? std::clamp(product / energy, -1.0, 1.0) : 0;
    }
}

/// The shortest period that is nearly as good as the best one.
std::optional<std::size_t> MpmPitch::pick_period() const {
    constexpr f64 least = 0.45, nearly = 0.88;
    std::array<std::size_t, 512> peaks; // the best period of each stretch above zero
    std::size_t found = 0;
    const auto end = likeness_.begin() + static_cast<std::ptrdiff_t>(longest_) + 1;
    auto at = std::find_if(likeness_.begin(), end, [](f64 v) { return v <= 0; });
    while (found < peaks.size()) {
        at = std::find_if(at, end, [](f64 v) { return v > 0; });
        if (at == end) break;
        const auto stretch_end = std::find_if(at, end, [](f64 v) { return v <= 0; });
        const auto peak = std::max_element(at, stretch_end);
        const auto lag = static_cast<std::size_t>(peak - likeness_.begin());
        if (lag >= shortest_ && *peak >= least) peaks[found++] = lag;
        at = stretch_end;
    }
    f64 best = 0;
    for (std::size_t i = 0; i < found; ++i) best = std::max(best, likeness_[peaks[i]]);
    for (std::size_t i = 0; i < found; ++i)
        if (likeness_[peaks[i]] >= nearly * best) return peaks[i];
    return {};
}

std::optional<PitchEstimate> MpmPitch::detect(std::span<const f64> samples) {
    compare(samples.last(frame_));
    if (energy_before_[frame_] <= 1e-12) return {};
    const auto lag = pick_period();
    if (!lag) return {};
    const f64 hz = string_rate / (static_cast<f64>(*lag) + peak_offset(&likeness_[*lag]));
    if (hz < lowest_hz_ || hz > highest_hz_) return {};
    return PitchEstimate::of(hz, likeness_[*lag]);
}

} // namespace zorv

#pragma once
// What a pluck on a guitar changed in the spectrum.

#include "base/fft.hpp"
#include "guitar/onsets.hpp"

namespace zorv {

/// The spectra after and before a pluck.
class PluckSpectra {
public:
    struct Peak {
        f64 hz, magnitude, novelty, before;
    };

    PluckSpectra()
        : transform_(size), now_(size / 2 + 1), then_(now_), earlier_(now_), after(now_.size()),
          before(now_.size()), fresh(now_.size()) {
        peaks.reserve(256);
    }

    /// False when there is too little sound yet.
    bool measure(const ThinnedSignal& sound, const PluckRecord& pluck);

    /// The notes that explain best what is new.
    std::array<u8, 2> likely_notes(u8 lowest, u8 highest) const;

    /// The strongest of the bins around a frequency.
    static f64 around(const std::vector<f64>& spectrum, f64 bin);

    static constexpr std::size_t size = 4096;

private:
    void transform(std::span<const f64> samples, std::vector<std::complex<f64>>& spectrum);
    void find_peaks();

    RealFft transform_;
    std::vector<f64> windowed_;
    std::vector<std::complex<f64>> now_, then_, earlier_;

public:
    f64 bin_hz = 0, duration_ms = 0;
    bool foresees = false; // how the old notes ring on
    std::vector<f64> after, before;
    std::vector<f64> fresh; // what is neither from before nor goes on as it did
    std::vector<Peak> peaks;
    std::vector<f64> samples; // since the pluck
    f64 rate = 0;
};

} // namespace zorv

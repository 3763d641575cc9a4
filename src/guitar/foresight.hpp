#pragma once
// Strings that were struck before go on ringing, and how they will can be foreseen: two stretches of sound
// before a pluck give the turn and the decay of every frequency. What is left is the pluck's own, even on a
// string that sounded the same note already.

#include "guitar/onsets.hpp"

#include <complex>

namespace zorv {

/// Three stretches of a signal, equally long and equally far apart: now, then and earlier.
struct Stretches {
    u64 now = 0, length = 0, step = 0;
    bool foresees = false; // else it is too soon after the last pluck, and `earlier` means nothing

    /// None when there is too little sound yet. `resolving` values at least are needed to tell notes apart.
    static std::optional<Stretches> around(const PluckRecord& pluck, const ThinnedSignal& signal, u64 least,
                                           u64 resolving, u64 most);
    std::span<const f64> sound(const ThinnedSignal& signal, u64 steps_back) const {
        return signal.between(now - steps_back * step, now - steps_back * step + length);
    }
};

/// Of one frequency: what does not go on as it did. An old note may fade, also at once, but neither turn nor
/// grow.
inline std::complex<f64> unforeseen(std::complex<f64> now, std::complex<f64> then,
                                    std::complex<f64> earlier) {
    const f64 old = std::norm(earlier), before = std::norm(then);
    if (old == 0 || before == 0) return now;
    const std::complex<f64> expected =
        then * (then * std::conj(earlier)) / std::max(old, std::sqrt(old * before));
    const f64 left = std::clamp((now * std::conj(expected)).real() / std::norm(expected), 0.0, 1.0);
    return now - left * expected;
}

} // namespace zorv

#include "guitar/foresight.hpp"

namespace zorv {

std::optional<Stretches> Stretches::around(const PluckRecord& pluck, const ThinnedSignal& signal, u64 least,
                                           u64 resolving, u64 most) {
    const auto samples = [&](f64 ms) { return static_cast<u64>(ms * signal.rate() / 1000); };
    const u64 touched = signal.position_of(pluck.touched);
    const u64 begin = signal.position_of(pluck.released) + samples(1);
    const u64 quiet = signal.position_of(pluck.undisturbed_since) + samples(5);
    const u64 pause = begin - touched + samples(3.3);
    if (signal.end() < begin + least) return {};
    const u64 calm = begin > quiet + pause ? begin - quiet - pause : 0; // room for one stretch
    const u64 half = calm > pause ? (calm - pause) / 2 : 0;             // for two
    const bool foresees = half >= resolving;
    const u64 length = std::min({signal.end() - begin, most, foresees ? half : std::max(calm, resolving)});
    if (begin < 2 * (length + pause)) return {};
    return Stretches{begin, length, length + pause, foresees};
}

} // namespace zorv

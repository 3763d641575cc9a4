#include "perform/bars.hpp"

#include <algorithm>

namespace zorv {

PlanMetre metre_at(const BackingSpec& backing, u64 tick) {
    const auto next = std::ranges::upper_bound(backing.metres, tick, {}, &PlanMetre::tick);
    return next == backing.metres.begin() ? PlanMetre{0, backing.numerator, backing.denominator}
                                          : *std::prev(next);
}

u64 bar_end(const BackingSpec& backing, u64 start) {
    const PlanMetre metre = metre_at(backing, start);
    const u64 whole = std::max<u64>(metre.numerator, 1) * beat_ticks(metre, backing.ppqn);
    const u64 end = start + std::max<u64>(whole, 1);
    const auto change = std::ranges::upper_bound(backing.metres, start, {}, &PlanMetre::tick);
    return change == backing.metres.end() ? end : std::min(end, change->tick);
}

} // namespace zorv

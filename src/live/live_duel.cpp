#include "live/live_duel.hpp"

#include "base/numbers.hpp"

namespace zorv {

u32 Duel::rival_points(const PracticeSession& session) const {
    const f64 share = session.finished() ? 1 : run->progress(session.playhead_ms());
    return round_to<u32>(share * duel_points(kind, run->measures).total);
}

} // namespace zorv

#include "engine/session_config.hpp"

#include "base/numbers.hpp"
#include "engine/session_rules.hpp"

namespace zorv {

LoopRange valid_loop(LoopRange loop) {
    if (!loop) return {};
    const auto [start, end] = *loop;
    if (!std::isfinite(start) || !std::isfinite(end) || end <= start + rules::least_loop_ms) return {};
    return std::pair{std::max(start, 0.0), end};
}

SessionConfig normalised(SessionConfig config) {
    config.tempo_factor = clamp_finite(config.tempo_factor, rules::slowest, rules::fastest, 1.0);
    config.pass_threshold_pct = clamp_finite(config.pass_threshold_pct, 0.0, 100.0, 75.0);
    config.wait_leeway_ms =
        std::isfinite(config.wait_leeway_ms) ? std::max(config.wait_leeway_ms, 0.0) : 300.0;
    config.loop_range_ms = valid_loop(config.loop_range_ms);
    return config;
}

} // namespace zorv

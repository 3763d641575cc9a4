#pragma once
// What the stored takes of an account tell.

#include "db/records.hpp"
#include "engine/session_config.hpp"

namespace zorv {

/// The keys of a take's breakdown that `Keys` names: a record of json::Values, which take whatever is there.
/// All else is passed over, for breakdowns hold large lists.
template <class Keys> Keys read_breakdown(const PerformanceAttempt& attempt) {
    return json::parse<Keys>(attempt.breakdown_json).value_or(Keys{});
}

/// The program played and the learner listened: that is no result. Takes the breakdown's "practice_mode".
inline bool is_demo(const json::Value& practice_mode) {
    return practice_mode.text() == json::name(PracticeMode::DemoListen);
}

} // namespace zorv

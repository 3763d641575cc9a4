#pragma once
// What the weekly race has to know about a player.

#include "compose/weekly.hpp"
#include "db/error.hpp"
#include "progress/state.hpp"

namespace zorv {

/// As it is today.
DbResult<WeeklyContext> weekly_context(ProgressState& state, std::string_view account_id,
                                       InstrumentKind instrument);

} // namespace zorv

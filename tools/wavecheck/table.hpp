#pragma once
// What endless practice is like, in numbers.

#include "learners.hpp"

namespace zorv::wavecheck {

/// Prints how learners with these habits fare. False when one of them fails too often, or pieces miss.
bool show_fates(std::span<const Habit> habits, u64 seed);
/// Prints how near pieces come to what is asked of them.
bool show_aims();

} // namespace zorv::wavecheck

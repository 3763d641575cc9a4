#pragma once
// What endless practice is like, in numbers.

#include "base/types.hpp"

namespace zorv::wavecheck {

/// Prints how all learners fare, and how near pieces come to what is asked of them. False when who plays at
/// their own level fails too often, or pieces miss.
bool show_table(u64 seed);

} // namespace zorv::wavecheck

#pragma once
// What endless practice is like, in numbers.

#include "base/types.hpp"

namespace zorv::wavecheck {

/// Prints how all learners fare, and how near pieces come to what is asked of them.
void show_table(u64 seed);

} // namespace zorv::wavecheck

#pragma once
// What a program that was killed while it wrote has left in the data folder.

#include "progress/data_paths.hpp"

namespace zorv {

/// Removes half-written files. Those of the last hour stay: another program may be at it. A file that is
/// whole is never removed, known or not: the database may have been set aside, and come back.
void clear_leftovers(const DataPaths& paths);

} // namespace zorv

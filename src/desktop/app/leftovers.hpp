#pragma once
// What a program that was killed while it wrote has left in the data folder.

#include "db/repository.hpp"
#include "desktop/app/paths.hpp"

namespace zorv {

/// Removes half-written files, and imported scores whose song was never stored. Those of the last hour stay:
/// another program may be at it.
void clear_leftovers(const DataPaths& paths, Repository& store);

} // namespace zorv

#pragma once
// Brings the tables of a new or older file up to date, one recorded step after the other.

#include "db/database.hpp"

namespace zorv {

void migrate(Connection& db);

} // namespace zorv

#pragma once

#include "piece.hpp"

#include <string>
#include <vector>

namespace zorv::bandcheck {

/// What a musician would stop the band for that a lesson or song asks for: a line each, with what to do.
std::vector<std::string> faults_under(const TestPiece& piece);

} // namespace zorv::bandcheck

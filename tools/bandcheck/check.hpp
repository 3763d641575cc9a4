#pragma once

#include <string>
#include <vector>

namespace zorv::bandcheck {

/// Everything that is wrong with the band's texts and with how they sound under a learner, a line each.
std::vector<std::string> check_all();

} // namespace zorv::bandcheck

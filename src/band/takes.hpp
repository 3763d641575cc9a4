#pragma once
// A piece is played many times, and no two takes should sound the same: other kits and instruments may stand
// in for those that a style is written for. content/band/takes.txt says which.

#include "band/style.hpp"
#include "base/result.hpp"

namespace zorv::band {

/// A line of the table: what holds for a style ("surf") or a whole family ("@rock").
struct TakeRules {
    std::string key;
    std::vector<u8> kits; // programs; none: the line names no kits
    std::vector<StandInRule> stand_ins;
};

Result<std::vector<TakeRules>, std::string> parse_takes(std::string_view text);

/// Adds the rules of the family, then those of the style itself, which go before.
void apply_take_rules(std::span<const TakeRules> table, Style& style);

/// Chooses the kit and the instruments of one take.
void apply_take_variation(Style& style, u64 seed);

} // namespace zorv::band

#pragma once
// What a performance is composed from, whatever the piece brings: a designed set, a band plan, or its notes
// alone.

#include "perform/arrange.hpp"
#include "perform/compose_backing.hpp"

namespace zorv {

/// Everything that differs between the sources of a piece.
struct BackingPlan {
    design::Variant set{};
    u64 upbeat{};
    std::optional<band::BandKey> key{}; // else the written one
    std::optional<u8> tone{};
    std::optional<u32> unit{};
    band::BandParts parts{};
    bool beginner{};
    std::optional<band::KeyRange> tune{};

    u8 count_in_bars = 1;
    std::optional<Activity> activity{};
    WaitPolicy wait_policy = WaitPolicy::Learn;
    bool is_match{};
};

/// `plain` is for pieces without a plan, as in `arrange_piece`.
Result<BackingPlan, std::string> plan_backing(const BackingRequest& request, bool plain);

} // namespace zorv

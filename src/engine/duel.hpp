#pragma once
// Two play the same piece: who, how, and what is compared.

#include "base/json/json.hpp"
#include "base/types.hpp"

#include <string>
#include <variant>

namespace zorv {

struct MatchPoints {
    u32 pitch{};
    u32 timing{};
    u32 flow{};
    u32 total{}; // the sum of the other three
};
JSON_RECORD(MatchPoints, KEY(pitch), KEY(timing), KEY(flow), KEY(total))

enum class DuelKind : u8 { SightReading, RhythmBlitz, MemoryDuel };
JSON_ENUM(DuelKind, "sight_reading", "rhythm_blitz", "memory_duel")

enum class Stakes : u8 { Practice, Ranked };
JSON_ENUM(Stakes, "practice", "ranked")

/// Whom to play against: someone as good as the player, better or worse by some rating points, of a given
/// rating, or a certain opponent.
struct MatchedOpponent {};
JSON_RECORD(MatchedOpponent)
struct RelativeOpponent {
    f64 offset{};
};
JSON_RECORD(RelativeOpponent, KEY(offset))
struct RatedOpponent {
    f64 rating_mu{};
};
JSON_RECORD(RatedOpponent, KEY(rating_mu))
struct NamedOpponent {
    std::string id;
};
JSON_RECORD(NamedOpponent, KEY(id))

struct OpponentChoice : std::variant<MatchedOpponent, RelativeOpponent, RatedOpponent, NamedOpponent> {
    using variant::variant;
};
JSON_TAGGED(OpponentChoice, "kind", "matched", "relative", "bramble", "profile")

} // namespace zorv

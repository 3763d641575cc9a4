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

enum class MatchOutcome : u8 { Win, Draw, Loss, NoContest };
JSON_ENUM(MatchOutcome, "win", "draw", "loss", "no_contest")

/// How a match ended for the player.
struct MatchVerdict {
    MatchOutcome outcome{};
    MatchPoints player, rival;
};
JSON_RECORD(MatchVerdict, KEY(outcome), KEY(player), KEY(rival))

enum class DuelKind : u8 { SightReading, RhythmBlitz, MemoryDuel };
JSON_ENUM(DuelKind, "sight_reading", "rhythm_blitz", "memory_duel")

enum class Stakes : u8 { Practice, Ranked };
JSON_ENUM(Stakes, "practice", "ranked")

namespace opponent {
struct Matched {}; // as good as the player
JSON_RECORD(Matched)
struct Relative {
    f64 offset{}; // rating points above the player
};
JSON_RECORD(Relative, KEY(offset))
struct Bramble {
    f64 rating_mu{};
};
JSON_RECORD(Bramble, KEY(rating_mu))
struct Profile {
    std::string id;
};
JSON_RECORD(Profile, KEY(id))
} // namespace opponent

struct OpponentChoice
    : std::variant<opponent::Matched, opponent::Relative, opponent::Bramble, opponent::Profile> {
    using variant::variant;
};
JSON_TAGGED(OpponentChoice, "kind", "matched", "relative", "bramble", "profile")

} // namespace zorv

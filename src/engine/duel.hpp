#pragma once
// Two play the same piece: who, by which rules, and how it ends.

#include "base/json/json.hpp"
#include "base/types.hpp"

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace zorv {

struct DuelMeasures;

struct MatchPoints {
    u32 pitch{};
    u32 timing{};
    u32 flow{};
    u32 total{}; // the sum of the other three
};
JSON_RECORD(MatchPoints, KEY(pitch), KEY(timing), KEY(flow), KEY(total))

enum class MatchOutcome : u8 { Win, Draw, Loss, NoContest };
JSON_ENUM(MatchOutcome, "win", "draw", "loss", "no_contest")

inline constexpr u32 match_draw_margin = 8; // totals no further apart are a draw
MatchOutcome outcome_of(const MatchPoints& player, const MatchPoints& rival);

/// How a match ended for the player.
struct MatchVerdict {
    MatchOutcome outcome{};
    MatchPoints player, rival;
};
JSON_RECORD(MatchVerdict, KEY(outcome), KEY(player), KEY(rival))

enum class DuelKind : u8 { SightReading, RhythmBlitz, MemoryDuel };
JSON_ENUM(DuelKind, "sight_reading", "rhythm_blitz", "memory_duel")
/// Forgives blanks around the name, and knows an older one.
std::optional<DuelKind> parse_duel_kind(std::string_view text);

/// The points add up to 1000.
struct DuelRules {
    DuelKind mode{};
    std::string title, how_to_win;
    u32 pitch_points{}, timing_points{}, flow_points{};
    std::string flow_label;
    bool hide_answer_bars{}, call_must_sound{};
    u32 draw_margin = match_draw_margin;
};
JSON_RECORD(DuelRules, KEY(mode), KEY(title), KEY(how_to_win), KEY(pitch_points), KEY(timing_points),
            KEY(flow_points), KEY(flow_label), KEY(hide_answer_bars), KEY(call_must_sound), KEY(draw_margin))
const DuelRules& rules_of(DuelKind kind);

MatchPoints duel_points(DuelKind kind, const DuelMeasures& run);

enum class DuelEnding : u8 {
    Played,
    Abandoned, // with notes already due: lost, whatever the points say
    Unplayed,  // before the first note: nobody has won or lost
};
MatchVerdict duel_verdict(DuelKind kind, const DuelMeasures& player, const DuelMeasures& rival,
                          DuelEnding ending);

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

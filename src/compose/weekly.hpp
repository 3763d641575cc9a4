#pragma once
// The weekly race: one piece for everybody of the same level, three ghosts of Bramble and one's own last
// week. Who comes in first or second moves up a camp. Nothing of it is stored but the learner's own row:
// piece and ghosts come anew from the week's date.

#include "compose/duel_setup.hpp"
#include "db/records.hpp"

namespace zorv {

struct WeeklyContext {
    Day today; // the learner's own
    InstrumentKind instrument{};
    GuitarTuning tuning{};
    f64 player_mu{};
    std::vector<WeeklyChallengeRow> weeks{}; // of this player and instrument, oldest first
};

enum class RacerKind : u8 { You, Ghost, YourLastWeek };
JSON_ENUM(RacerKind, "you", "ghost", "your_last_week")

struct RacerDto {
    std::string id, name, note;
    RacerKind kind{};
    u32 points{};
    bool racing{}; // some ghosts start later in the week
    u64 place{};
};
JSON_RECORD(RacerDto, KEY(id), KEY(name), KEY(note), KEY(kind), KEY(points), KEY(racing), KEY(place))

struct LastWeekDto {
    u32 week_number{};
    u64 place{};
    bool moved_up{};
    std::string camp_name;
};
JSON_RECORD(LastWeekDto, KEY(week_number), KEY(place), KEY(moved_up), KEY(camp_name))

struct WeeklyRowDto {
    std::string week;
    u8 camp{};
    f64 player_mu{};
    u32 best{}, runs{};
};
JSON_RECORD(WeeklyRowDto, KEY(week), KEY(camp), KEY(player_mu), KEY(best), KEY(runs))

struct WeeklyDto {
    std::string week;
    u32 week_number{}, days_left{};
    DuelKind mode{};
    std::string mode_title, piece_title;
    u32 bpm{};
    u8 camp{};
    std::string camp_name;
    std::optional<std::string> next_camp{};
    u64 move_up_places{};
    std::vector<RacerDto> racers{}; // by place
    u32 your_best{}, runs{};
    u64 place{};
    std::optional<LastWeekDto> last_week{};
    WeeklyRowDto row;
};
JSON_RECORD(WeeklyDto, KEY(week), KEY(week_number), KEY(days_left), KEY(mode), KEY(mode_title),
            KEY(piece_title), KEY(bpm), KEY(camp), KEY(camp_name), KEY(next_camp), KEY(move_up_places),
            KEY(racers), KEY(your_best), KEY(runs), KEY(place), KEY(last_week), KEY(row))

/// This week's row: as it is stored, or as it begins.
WeeklyChallengeRow this_week(const WeeklyContext& context);

/// How the race stands.
WeeklyDto weekly_race(const WeeklyContext& context);

/// A run of one's own in that week, against the first of its ghosts.
DuelSetup weekly_duel(const WeeklyContext& context, const WeeklyChallengeRow& week);

} // namespace zorv

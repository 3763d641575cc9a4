/*
 * Builds a week's race from its Monday, the learner's instrument and tuning, and a row that is
 * stored or newly begun. Calendar finds or begins the row, which settles camp and rating; Race
 * turns row and date into a piece and simulated ghost runs; racers_on ranks those with the player.
 * Beginning a row may replay the race before it, because the place reached there decides the camp.
 * Week and Race only refer to rows, so the rows must outlive them.
 */
#include "compose/weekly.hpp"

#include "base/dice.hpp"
#include "base/numbers.hpp"
#include "compose/duel_piece.hpp"
#include "core/streak.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr std::string_view camps[] = {"Pine Camp", "Maple Camp", "Birch Camp", "Cedar Camp", "Summit Camp"};
constexpr u8 top_camp = std::size(camps) - 1;
constexpr f64 harder_by_camp = 45; // rating points
constexpr u64 places_that_move_up = 2;
constexpr int sunday = 6;

struct GhostMood {
    std::string_view id, name;
    f64 above_player; // rating points
    int starts_on;    // weekday, from Monday 0
};
// The position in this table matters too: run_of mixes it into the seed and weekly_duel takes
// entry 0, so a new order gives other runs and another duel opponent.
constexpr GhostMood moods[] = {
    {"grumbling", "Grumbling Bramble", 20, 0},
    {"half_asleep", "Half-Asleep Bramble", -200, 0},
    {"scheming", "Scheming Bramble", -90, 3},
};

// A number past the end of the list gets the last name, which keeps the index inside the array.
std::string camp_name(u8 camp) { return std::string(camps[std::min(camp, top_camp)]); }

struct Week {
    const WeeklyChallengeRow* row{};
    Day monday;
};

/// The latest one before that day.
std::optional<Week> latest_before(Day day, const std::vector<WeeklyChallengeRow>& weeks, bool with_runs) {
    // Rows may come in any order, and one whose date cannot be read is passed over. The result
    // points into weeks.
    std::optional<Week> latest;
    for (const WeeklyChallengeRow& row : weeks) {
        const auto monday = parse_day(row.week_start);
        if (monday && *monday < day && (row.runs > 0 || !with_runs) && (!latest || latest->monday < *monday))
            latest = {&row, *monday};
    }
    return latest;
}

/// What a week looks like for one player.
class Race {
public:
    Race(const WeeklyContext& player, const Week& week) : row_(*week.row) {
        const i64 days = week.monday.time_since_epoch().count();
        const auto instrument = static_cast<u64>(player.instrument);
        // Mondays lie seven days apart, so days / 7 grows by one each week and the kind repeats
        // every third week: day 4 gives 0, day 11 gives 1, day 18 gives 2, day 25 gives 0 again.
        kind = static_cast<DuelKind>(days / 7 % 3);
        seed_ = mix_seeds({static_cast<u64>(days), instrument + 1, 0xb7a3b1});
        // Asks for the row's rating without the camp, which raises only the ghosts. kind and seed_
        // have to be set by now, as the piece's seed mixes both.
        piece = compose_duel_piece({.instrument = player.instrument,
                                    .kind = kind,
                                    .tuning = player.tuning,
                                    .target_mu = row_.player_mu,
                                    .seed = mix_seeds({seed_, static_cast<u64>(kind), 0})});
    }

    Opponent ghost(std::size_t mood) const {
        const auto& [id, name, above_player, starts_on] = moods[mood];
        // With a rating of 1200 in camp 2, the scheming ghost plays at 2 * 45 + 1200 - 90 = 1200.
        Opponent ghost = opponent_at(row_.camp * harder_by_camp + row_.player_mu + above_player);
        ghost.id = fmt::format("weekly_{}", id);
        ghost.display_name = name;
        return ghost;
    }
    RivalRun run_of(std::size_t mood) const {
        return simulate_run(piece.score, ghost(mood), mix_seeds({seed_, mood + 1}));
    }

    DuelKind kind{};
    ComposedPiece piece;

private:
    const WeeklyChallengeRow& row_;
    u64 seed_{};
};

RacerDto the_player(const WeeklyChallengeRow& row) {
    return {.id = "you",
            .name = "You",
            .note = row.runs > 0 ? fmt::format("Best this week: {}", row.best_points) : "No run yet",
            .kind = RacerKind::You,
            .points = row.best_points,
            .racing = true};
}

RacerDto ghost_racer(const Race& race, std::size_t mood, const Week& week, int weekday) {
    const Opponent ghost = race.ghost(mood);
    RacerDto racer{
        .id = ghost.id, .name = ghost.display_name, .note = "Ghost, recorded run", .kind = RacerKind::Ghost};
    const int starts_on = moods[mood].starts_on;
    racer.racing = weekday >= starts_on;
    // Until its day comes a ghost keeps zero points, and no run is simulated for it.
    if (racer.racing)
        racer.points = duel_points(race.kind, race.run_of(mood).measures).total;
    else
        racer.note =
            fmt::format("Starts racing {}", weekday_name(week.monday + std::chrono::days(starts_on)));
    return racer;
}

/// By place, as it is on that day of the week.
std::vector<RacerDto> racers_on(int weekday, const Race& race, const Week& week,
                                const std::vector<WeeklyChallengeRow>& weeks) {
    std::vector<RacerDto> racers{the_player(*week.row)};
    for (std::size_t mood = 0; mood < std::size(moods); ++mood)
        racers.push_back(ghost_racer(race, mood, week, weekday));
    // Takes the latest earlier week with runs, however long ago: if week 11 was skipped, week 12
    // races against week 10.
    if (const auto last = latest_before(week.monday, weeks, true))
        racers.push_back({.id = "your_last_week",
                          .name = "Your last week",
                          .note = fmt::format("Ghost of you, week {}", iso_week(last->monday).week),
                          .kind = RacerKind::YourLastWeek,
                          .points = last->row->best_points,
                          .racing = true});
    // Descending: those racing come before those still waiting, then more points win, and a tie
    // goes to the player. Other ties keep the order in which the racers were added.
    std::ranges::stable_sort(racers, std::greater{}, [](const RacerDto& racer) {
        return std::tuple(racer.racing, racer.points, racer.kind == RacerKind::You);
    });
    for (std::size_t i = 0; i < racers.size(); ++i) racers[i].place = i + 1;
    return racers;
}

// The list must hold the player, since the search result is used unchecked; racers_on puts the
// player in first.
u64 players_place(const std::vector<RacerDto>& racers) {
    return std::ranges::find(racers, RacerKind::You, &RacerDto::kind)->place;
}

/// The weeks of a player. How the last one ended takes a piece and three runs: it is worked out once, if at
/// all.
class Calendar {
public:
    explicit Calendar(const WeeklyContext& player)
        : monday(monday_of(player.today)), player_(player),
          before_(latest_before(monday, player.weeks, false)) {}

    WeeklyChallengeRow this_week() {
        const std::string week = day_text(monday);
        const auto stored = std::ranges::find(player_.weeks, week, &WeeklyChallengeRow::week_start);
        // An existing row is returned untouched, so its rating and camp hold even if the player's
        // rating has changed since.
        if (stored != player_.weeks.end()) return *stored;
        WeeklyChallengeRow row{.week_start = week,
                               .player_mu =
                                   std::round(clamp_finite(player_.player_mu, 800.0, 2100.0, 1200.0))};
        // The camp carries over from the latest row, even across missing weeks or one without
        // runs. moved_up is false in the top camp, so the sum cannot pass it.
        if (before_) row.camp = std::min<u8>(before_->row->camp, top_camp) + moved_up();
        return row;
    }

    /// None when it was skipped.
    std::optional<LastWeekDto> last_week() {
        // Only the week directly before counts here, unlike the ghost of oneself in racers_on,
        // which may be older.
        if (!before_ || before_->row->runs == 0 || before_->monday != monday - std::chrono::days(7))
            return {};
        return LastWeekDto{.week_number = static_cast<u32>(iso_week(before_->monday).week),
                           .place = last_place(),
                           .moved_up = moved_up(),
                           .camp_name = camp_name(before_->row->camp)};
    }

    const Day monday;

private:
    // Call only when before_ holds a week. The cheap conditions stand first, so that last_place is
    // not worked out for a week without runs or in the top camp.
    bool moved_up() {
        return before_->row->runs > 0 && before_->row->camp < top_camp && last_place() <= places_that_move_up;
    }
    u64 last_place() {
        // Ranked as of Sunday, when each ghost has started, so the result is the final one.
        if (!last_place_)
            last_place_ = players_place(racers_on(sunday, Race(player_, *before_), *before_, player_.weeks));
        return *last_place_;
    }

    const WeeklyContext& player_;
    const std::optional<Week> before_; // the latest that has a row
    std::optional<u64> last_place_;
};

} // namespace

WeeklyChallengeRow this_week(const WeeklyContext& context) { return Calendar(context).this_week(); }

WeeklyDto weekly_race(const WeeklyContext& context) {
    Calendar calendar(context);
    const WeeklyChallengeRow row = calendar.this_week();
    // Both week and race refer to this local row, so it has to live as long as they do.
    const Week week{&row, calendar.monday};
    const Race race(context, week);
    const int weekday = weekday_from_monday(context.today);
    const u8 camp = std::min(row.camp, top_camp);
    // Today counts among the days left: 7 on Monday, 1 on Sunday. Place and next camp are filled
    // in below, the latter only under the top camp.
    WeeklyDto view{
        .week = row.week_start,
        .week_number = static_cast<u32>(iso_week(context.today).week),
        .days_left = static_cast<u32>(7 - weekday),
        .mode = race.kind,
        .mode_title = std::string(rules_of(race.kind).title),
        .piece_title = race.piece.score.title,
        .bpm = round_to<u32>(race.piece.score.tempo_map.bpm_at_ms(0)),
        .camp = camp,
        .camp_name = camp_name(camp),
        .move_up_places = places_that_move_up,
        .racers = racers_on(weekday, race, week, context.weeks),
        .your_best = row.best_points,
        .runs = row.runs,
        .last_week = calendar.last_week(),
        .row = {row.week_start, row.camp, row.player_mu, row.best_points, row.runs},
    };
    if (camp < top_camp) view.next_camp = camp_name(camp + 1);
    view.place = players_place(view.racers);
    return view;
}

DuelSetup weekly_duel(const WeeklyContext& context, const WeeklyChallengeRow& week) {
    // The week's date must be readable, as the parsed day is taken unchecked. Race keeps a
    // reference to the row and not to the temporary Week.
    Race race(context, {&week, *parse_day(week.week_start)});
    // Has to come before the piece is moved out, because the run is simulated on its score.
    RivalRun run = race.run_of(0);
    return {race.kind, std::move(race.piece), race.ghost(0), std::move(run)};
}

} // namespace zorv

/*
 * Adds the runs of an account to running totals and compares these with a fixed table of
 * milestones. Each row of the table points to a small function that reads one value from the
 * totals, and gives the value at which the milestone is earned. A run has to be added first, since
 * the comparison sees the totals alone and not the run. The public catalogue is built from the
 * same table in the same order, so a row and its catalogue entry share an index. What has been
 * unlocked before comes from the caller, and nothing here remembers it.
 */
#include "engine/achievements.hpp"

#include "base/numbers.hpp"

#include <algorithm>

namespace zorv {

namespace {

using Stats = AchievementStats;
using Measure = f64 (*)(const Stats&);

// Lambdas without captures convert to plain function pointers, so the whole table can be
// constexpr. Counts become f64 to share one type with tempo and rating. Whole numbers up to 2^53
// stay exact, so a threshold such as 10000 is met at exactly that count.
constexpr Measure notes = [](const Stats& s) { return f64(s.accurate_notes); };
constexpr Measure lessons = [](const Stats& s) { return f64(s.lessons_passed); };
constexpr Measure three_stars = [](const Stats& s) { return f64(s.three_star_passes); };
// The best of the runs, not their sum: two runs with 60 each leave this at 60, short of 100.
constexpr Measure combo = [](const Stats& s) { return f64(s.best_combo); };
constexpr Measure pedal = [](const Stats& s) { return f64(s.pedal_passes); };
constexpr Measure both_hands = [](const Stats& s) { return f64(s.both_hands_passes); };
constexpr Measure guitar = [](const Stats& s) { return f64(s.guitar_passes); };
// The smaller count decides, so both must reach the threshold: 12 and 0 give 0, 12 and 1 give 1.
constexpr Measure both_instruments = [](const Stats& s) { return std::min(both_hands(s), guitar(s)); };
constexpr Measure performances = [](const Stats& s) { return f64(s.continuous_passes); };
constexpr Measure flawless = [](const Stats& s) { return f64(s.flawless_passes); };
// Only passed runs raise this in add_run, so a failed one at 1.5 does not count towards 1.25.
constexpr Measure tempo = [](const Stats& s) { return s.fastest_tempo; };
constexpr Measure rating = [](const Stats& s) { return s.best_rating; };
constexpr Measure wins = [](const Stats& s) { return f64(s.ranked_wins); };
// A streak that has ended still counts: 2 days now and 7 at best give 7, which earns the rows for
// 3 and 7. Taking the larger also covers a current streak that is ahead of the stored longest one.
constexpr Measure streak = [](const Stats& s) { return f64(std::max(s.current_streak, s.longest_streak)); };
constexpr Measure imports = [](const Stats& s) { return f64(s.imported_songs); };

// Rows fill these fields by position. Several neighbours have the same type, so swapped titles and
// icons, or xp and coins, would still compile.
struct Milestone {
    // The id is what newly_earned looks up among the unlocked ones. A changed id would no longer
    // match, and the milestone would be earned a second time.
    const char *id, *title, *icon;
    u32 xp, coins;
    Measure measure;
    // Inclusive: a measure equal to this value earns the milestone.
    f64 at_least;
    // The text repeats the threshold in words and is not derived from it, so the two have to be
    // changed together.
    const char* description;
};

// clang-format off
constexpr Milestone milestones[] = {
    {"first_note",            "First Resonance",       "music_note",      25,  15, notes,            1,
     "Hit your very first note in a live practice session."},
    {"first_lesson_pass",     "First Step Complete",   "school",          50,  25, lessons,          1,
     "Pass your first structured curriculum lesson."},
    {"three_star_maestro",    "Three-Star Maestro",    "stars",          100,  50, three_stars,      1,
     "Earn a 3-star rating (>= 96% accuracy) on any piece."},
    {"combo_25",              "In the Pocket",         "bolt",            75,  35, combo,            25,
     "Reach a 25-note streak without missing or playing wrong notes."},
    {"combo_100",             "Unbroken Flow",         "flame",          200, 100, combo,            100,
     "Reach a 100-note streak in a single session."},
    {"pedal_poet",            "Pedal Poet",            "pedal",           80,  40, pedal,            1,
     "Pass a piece using sustain pedal control with >= 80% duration score."},
    {"both_hands_hero",       "Both-Hands Hero",       "piano",           90,  45, both_hands,       1,
     "Pass a piano piece practicing Left and Right hands together."},
    {"guitar_starter",        "Six-String Explorer",   "guitar",          75,  40, guitar,           1,
     "Pass your first guitar session using MIDI or pitch detection."},
    {"sight_read_victor",     "Sight-Read Victor",     "trophy",         120,  60, wins,             1,
     "Win your first ranked competitive sight-reading duel."},
    {"rating_1300",           "Rising Contender",      "medal_silver",   150,  75, rating,           1300,
     "Reach a Glicko-2 competitive rating of 1300+."},
    {"rating_1500",           "Conservatory Tier",     "medal_gold",     250, 125, rating,           1500,
     "Reach a Glicko-2 competitive rating of 1500+."},
    {"rating_1750",           "Grand Concertmaster",   "crown",          400, 200, rating,           1750,
     "Reach a Glicko-2 competitive rating of 1750+."},
    {"streak_3",              "Three-Day Rhythm",      "calendar_3",      75,  40, streak,           3,
     "Practice on 3 consecutive calendar days."},
    {"streak_7",              "Weekly Virtuoso",       "calendar_7",     200, 100, streak,           7,
     "Maintain a 7-day daily practice streak."},
    {"custom_importer",       "Score Curator",         "folder_music",    60,  30, imports,          1,
     "Import a custom MIDI or MusicXML sheet into your library."},
    {"concert_performer",     "Concert Performer",     "stage",          160,  80, performances,     5,
     "Pass 5 full Continuous-mode performances."},
    {"speed_demon",           "Speed Demon",           "metronome_fast", 140,  70, tempo,            1.25,
     "Pass a piece at 1.25x tempo or faster."},
    {"perfectionist",         "Flawless Take",         "diamond",        300,  65, flawless,         1,
     "Complete a piece with 100% accuracy, zero misses, and zero wrong notes."},
    {"lessons_5",             "Trailblazer",           "school",          80,  15, lessons,          5,
     "Pass 5 structured curriculum lessons."},
    {"lessons_15",            "Dedicated Scholar",     "school",         140,  25, lessons,          15,
     "Pass 15 structured curriculum lessons."},
    {"lessons_30",            "Conservatory Regular",  "school",         220,  40, lessons,          30,
     "Pass 30 structured curriculum lessons."},
    {"lessons_75",            "Master Apprentice",     "crown",          350,  65, lessons,          75,
     "Pass 75 structured curriculum lessons."},
    {"lessons_150",           "Curriculum Legend",     "crown",          600, 110, lessons,          150,
     "Pass 150 structured curriculum lessons."},
    {"notes_500",             "Warmup Fingers",        "music_note",      70,  12, notes,            500,
     "Hit 500 accurate notes across your sessions."},
    {"notes_2500",            "Fluent Performer",      "music_note",     160,  30, notes,            2500,
     "Hit 2,500 accurate notes across your sessions."},
    {"notes_10000",           "Ten Thousand Notes",    "diamond",        350,  65, notes,            10000,
     "Hit 10,000 accurate notes across your sessions."},
    {"combo_50",              "Locked In",             "bolt",           120,  22, combo,            50,
     "Reach a 50-note streak without missing or playing wrong notes."},
    {"combo_200",             "Virtuoso Flow",         "flame",          320,  60, combo,            200,
     "Reach a 200-note unbroken streak in a single session."},
    {"three_star_5",          "Gold Collector",        "stars",          140,  25, three_stars,      5,
     "Earn 5 three-star ratings (>= 96% accuracy)."},
    {"three_star_20",         "Starlight Virtuoso",    "stars",          280,  50, three_stars,      20,
     "Earn 20 three-star ratings (>= 96% accuracy)."},
    {"three_star_50",         "Golden Hall of Fame",   "crown",          480,  90, three_stars,      50,
     "Earn 50 three-star ratings across lessons and songs."},
    {"flawless_5",            "Studio Perfectionist",  "diamond",        400,  75, flawless,         5,
     "Complete 5 pieces with 100% accuracy and zero mistakes."},
    {"pedal_master_10",       "Sustain Artisan",       "pedal",          200,  35, pedal,            10,
     "Pass 10 pieces with clean sustain pedal duration control."},
    {"both_hands_10",         "Grand Staff Commander", "piano",          220,  40, both_hands,       10,
     "Pass 10 piano pieces playing Left and Right hands together."},
    {"guitar_10",             "Fretboard Ranger",      "guitar",         200,  38, guitar,           10,
     "Pass 10 guitar sessions with clean pitch and timing."},
    {"multi_instrumentalist", "Multi-Instrumentalist", "stage",          180,  35, both_instruments, 1,
     "Pass sessions on both Piano and Guitar."},
    {"ranked_wins_5",         "Stage Challenger",      "trophy",         220,  40, wins,             5,
     "Win 5 ranked competitive duels."},
    {"ranked_wins_15",        "Badger Tamer",          "trophy",         380,  70, wins,             15,
     "Win 15 ranked competitive duels."},
    {"streak_14",             "Fortnight Focus",       "calendar_7",     320,  55, streak,           14,
     "Maintain a 14-day daily practice streak."},
    {"streak_30",             "Monthly Maestro",       "crown",          550, 100, streak,           30,
     "Maintain a 30-day unbroken daily practice streak."},
};
// clang-format on

void count(u32& counter) { counter = add_saturating(counter, 1u); }

} // namespace

// The order of the checks decides what a run is worth: a demo adds nothing, a failed run adds its
// notes and perhaps a better combo, and a passed one goes on to the counters below.
void AchievementStats::add_run(const AchievementRun& run) {
    if (run.mode == PracticeMode::DemoListen) return;
    const SessionSummary& summary = run.summary;
    accurate_notes = add_saturating(accurate_notes, summary.hits());
    best_combo = std::max(best_combo, summary.max_combo);
    // Everything after this line requires a pass.
    if (!summary.passed) return;

    // These checks are independent, so one run can raise several counters. A passed piano lesson
    // with both hands and three stars raises three of them.
    if (run.is_lesson) count(lessons_passed);
    if (summary.stars >= 3) count(three_star_passes);
    // Using the pedal is not enough; the duration score must be 80 or more as well.
    if (run.used_sustain_pedal && summary.duration_score_pct >= 80) count(pedal_passes);
    if (run.instrument == InstrumentKind::Piano && run.hand_filter == HandFilter::Both)
        count(both_hands_passes);
    // The hand filter plays no part for the guitar.
    if (run.instrument == InstrumentKind::Guitar) count(guitar_passes);
    if (run.mode == PracticeMode::Continuous) count(continuous_passes);
    // Keeps a maximum. A slower pass later on leaves it as it was.
    if (run.tempo_factor > fastest_tempo) fastest_tempo = run.tempo_factor;
    // The small tolerance admits an accuracy that rounding left just under 100, and the two zero
    // counts still rule out a run with a single mistake.
    if (summary.accuracy_pct >= 99.99 && summary.notes_wrong == 0 && summary.notes_missed == 0)
        count(flawless_passes);
}

// The strings are copied from the table on the first call only. Later calls return the same
// vector, so references to it stay valid until the program ends.
const std::vector<Achievement>& achievement_catalogue() {
    static const std::vector<Achievement> catalogue = [] {
        std::vector<Achievement> all;
        // Keeps the order of the rows and skips none, because newly_earned uses a row's index to
        // find its entry here.
        for (const Milestone& m : milestones)
            all.push_back({m.id, m.title, m.icon, m.xp, m.coins, m.description});
        return all;
    }();
    return catalogue;
}

// Changes neither the totals nor the set. Until the caller adds the returned ids to the set, the
// same totals return the same achievements again.
std::vector<Achievement> newly_earned(const AchievementStats& stats,
                                      const std::set<std::string>& unlocked_ids) {
    std::vector<Achievement> earned;
    // One call can return several steps of a ladder: 2600 accurate notes and an empty set give the
    // rows for 1, 500 and 2500 notes together.
    for (std::size_t i = 0; i < std::size(milestones); ++i)
        if (milestones[i].measure(stats) >= milestones[i].at_least &&
            !unlocked_ids.contains(milestones[i].id))
            earned.push_back(achievement_catalogue()[i]);
    return earned;
}

} // namespace zorv

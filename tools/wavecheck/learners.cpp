#include "learners.hpp"

#include "base/random.hpp"
#include "curriculum/course.hpp"
#include "curriculum/older_content.hpp"
#include "curriculum/skills.hpp"
#include "curriculum/trail.hpp"
#include "engine/simulated_player.hpp"

#include <algorithm>
#include <cmath>
#include <random>

namespace zorv::wavecheck {

namespace {

using enum InstrumentKind;

/// The courses as learners have them.
using Trails = EnumTable<InstrumentKind, CourseManifest>;
Trails load_trails() {
    const Path folder = std::filesystem::temp_directory_path() / ("wavecheck-" + new_uuid());
    Trails trails;
    for (const InstrumentKind instrument : {Piano, Guitar}) {
        const CourseManifest older = load_older_course(folder, instrument).value();
        trails[instrument] = order_units_by_trail(load_course(folder, instrument).value(), &older);
    }
    trails[Bass] = order_units_by_trail(load_course(folder, Bass).value());
    std::filesystem::remove_all(folder);
    return trails;
}

const CourseManifest& trail(InstrumentKind instrument) {
    static const Trails trails = load_trails();
    return trails[instrument];
}

struct Standing {
    f64 rating{};
    std::optional<std::vector<std::string>> skills;
};
Standing standing_after(std::size_t lessons, InstrumentKind instrument) {
    const CourseManifest& course = trail(instrument);
    std::set<std::string> done;
    for (const UnitDef& unit : course.units)
        for (const LessonDef& lesson : unit.lessons)
            if (!unit.optional && done.size() < lessons) done.insert(lesson.id);
    const TrailPosition position = trail_position(course, done, "beginner");
    return {std::round(std::clamp(position.rating, 850.0, 1900.0)),
            learned_skills(course, course.units[position.unit].order, done, "beginner")};
}

/// What somebody can play, on the scale of `piece_difficulty`.
class Hands {
public:
    Hands(f64 level, u64 seed) : level_(level), random_(seed) {}

    /// Of a piece at their level they hit 85 % of the notes, most of these in time.
    void play(PracticeSession& session) {
        const PieceDifficulty piece = piece_difficulty(*session.score());
        const f64 right = 1 / (1 + std::exp(-((level_ - piece.pitch) / 150 + std::log(0.85 / 0.15))));
        const f64 spread_ms = 62 * std::clamp(std::exp2((piece.rhythm - level_) / 377), 0.12, 3.5);
        std::vector<PlayedInputEvent> events;
        std::optional<u32> step;
        f64 late_ms = 0;
        for (const Strike& strike : strikes(session.note_results())) {
            if (step != strike.step) late_ms = spread_ms * normal_(random_);
            step = strike.step;
            u8 key = strike.pitch;
            if (!chance(right)) {
                if (chance(0.5)) continue;
                key += chance(0.5) ? -1 : 1;
            }
            const f64 on_ms = std::max(strike.time_ms + late_ms, -170.0);
            events.push_back({on_ms, key, strike.velocity, true});
            events.push_back({on_ms + 0.9 * strike.duration_ms, key});
        }
        zorv::play(session, std::move(events));
    }

private:
    bool chance(f64 probability) { return std::bernoulli_distribution(probability)(random_); }

    f64 level_;
    std::mt19937_64 random_;
    std::normal_distribution<f64> normal_;
};

} // namespace

std::vector<Learner> all_learners() {
    struct Level {
        std::string_view since;
        EnumTable<InstrumentKind, std::size_t> lessons;
    };
    constexpr Level levels[] = {
        {"today", {{0, 0, 0}}}, {"2 months", {{48, 32, 24}}}, {"a year", {{168, 120, 64}}}};
    std::vector<Learner> learners;
    for (const InstrumentKind instrument : all_instruments)
        for (const auto& [since, lessons] : levels)
            for (const Mood mood : {Mood::Steady, Mood::Moody, Mood::Improving})
                learners.push_back({instrument, since, lessons[instrument], mood});
    return learners;
}

Learner learner_at(InstrumentKind instrument, f64 rating) {
    std::size_t most = 0, lessons = 0;
    for (const UnitDef& unit : trail(instrument).units) most += unit.optional ? 0 : unit.lessons.size();
    while (lessons < most && standing_after(lessons, instrument).rating < rating) ++lessons;
    return {instrument, "", lessons, Mood::Steady};
}

std::vector<PlayedWave> practise(const Learner& learner, u32 waves, u64 seed) {
    std::mt19937_64 random(seed);
    std::normal_distribution<f64> normal;
    const f64 first_level = standing_after(learner.lessons, learner.instrument).rating;
    LearnerState state;
    f64 form = 0;
    std::vector<PlayedWave> played;
    for (u32 number = 1; number <= waves; ++number) {
        const bool improves = learner.mood == Mood::Improving; // faster than a lesson for every four waves
        const Standing standing =
            standing_after(learner.lessons + (improves ? number / 4 : 0), learner.instrument);
        if (learner.mood == Mood::Moody) form = 0.6 * form + 70 * normal(random);
        const f64 level = improves ? first_level + 3 * number : standing.rating + form;

        Wave wave = plan_wave({.instrument = learner.instrument,
                               .tuning = default_tuning(learner.instrument),
                               .rating = standing.rating,
                               .seed = random(),
                               .number = number,
                               .learned_skills = standing.skills,
                               .learner = state});
        PracticeSession session(wave.piece.score,
                                {.count_in_bars = 0, .pass_threshold_pct = wave.info.recommended_pass_pct});
        Hands(level, random()).play(session);
        const SessionSummary summary = session.summary();
        state.record(standing.rating, piece_difficulty(*session.score()), evidence_of(session));
        state.remember(wave.piece.fingerprints, wave.piece.style, wave.info.is_stretch_challenge);
        played.push_back({std::move(wave.info), std::move(wave.piece), summary.accuracy_pct, summary.passed});
    }
    return played;
}

} // namespace zorv::wavecheck

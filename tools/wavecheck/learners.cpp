/*
 * Plays waves as a learner would and keeps what came of them. In practise(), Life gives the form
 * of the day, standing_after() turns the lessons done into the rating and skills that the planner
 * is told, and Hands plays the planned piece with mistakes. The result goes into the LearnerState
 * from which the next wave is planned, so waves must run in order. What a learner can really do is
 * kept apart from the rating, and the habits drive the two apart.
 */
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
    // A fresh name keeps runs at the same time out of each other's folder.
    const Path folder = std::filesystem::temp_directory_path() / ("wavecheck-" + new_uuid());
    Trails trails;
    for (const InstrumentKind instrument : {Piano, Guitar}) {
        const CourseManifest older = load_older_course(folder, instrument).value();
        trails[instrument] = order_units_by_trail(load_course(folder, instrument).value(), &older);
    }
    // Bass is ordered without an older course.
    trails[Bass] = order_units_by_trail(load_course(folder, Bass).value());
    std::filesystem::remove_all(folder);
    return trails;
}

const CourseManifest& trail(InstrumentKind instrument) {
    // Loaded at the first call and shared from then on. The language lets one thread initialise a
    // static local while others wait, which matters because table.cpp calls practise() from
    // parallel tasks.
    static const Trails trails = load_trails();
    return trails[instrument];
}

struct Standing {
    f64 rating{};
    std::optional<std::vector<std::string>> skills;
};
// Takes the first lessons of the trail as done, passing over optional units. The rating is held
// between 850 and 1900 and rounded to a whole number.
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

/// Each D and each B.
bool is_weak_spot(u8 pitch) { return pitch % 12 == 2 || pitch % 12 == 11; }

/// What a learner can do in one wave.
struct Form {
    std::size_t lessons{};   // done by now
    PieceDifficulty level{}; // of pieces of which they hit 85 % of the notes, most of these in time
    bool has_weak_spots{};   // notes of which they miss half
    f64 endurance = 1;       // the share of the piece after which they give up
};

class Hands {
public:
    Hands(const Form& form, u64 seed) : form_(form), random_(seed) {}

    // Turns the strikes of the score into key events, some late, wrong or left out, and gives them
    // to the session in one go.
    void play(PracticeSession& session) {
        const PieceDifficulty piece = piece_difficulty(*session.score());
        // A logistic curve through 0.85 where the learner's level equals the piece's. A learner
        // 150 above it hits about 94 %, one 150 below about 68 %.
        const f64 right =
            1 / (1 + std::exp(-((form_.level.pitch - piece.pitch) / 150 + std::log(0.85 / 0.15))));
        // 62 ms at equal level, doubled for every 377 that the rhythm is harder, within about 7
        // and 217 ms. A rhythm 300 too hard gives about 108 ms.
        const f64 spread_ms =
            62 * std::clamp(std::exp2((piece.rhythm - form_.level.rhythm) / 377), 0.12, 3.5);
        // With an endurance of 0 the end lies at 0 ms, so a strike at the start already stops the
        // loop and no key is pressed.
        const f64 end_ms = form_.endurance * session.score()->duration_ms;
        std::vector<PlayedInputEvent> events;
        std::optional<u32> step;
        f64 late_ms = 0;
        for (const Strike& strike : strikes(session.note_results())) {
            if (strike.time_ms >= end_ms) break;
            // Drawn once for a step, so that the notes of a chord come late, or early, together.
            // The optional starts empty, which makes step 0 count as new.
            if (step != strike.step) late_ms = spread_ms * normal_(random_);
            step = strike.step;
            const bool is_weak = form_.has_weak_spots && is_weak_spot(strike.pitch);
            u8 key = strike.pitch;
            // Half of the misses are left out and half land a semitone beside. At 0.85 that is 7.5
            // % each; a weak spot is hit with 0.425.
            if (!chance(is_weak ? right / 2 : right)) {
                if (chance(0.5)) continue;
                key += chance(0.5) ? -1 : 1;
            }
            const f64 on_ms = std::max(strike.time_ms + late_ms, -170.0);
            events.push_back({on_ms, key, strike.velocity, true});
            events.push_back({on_ms + 0.9 * strike.duration_ms, key});
        }
        // The namespace is needed, as the member of the same name hides the free function.
        zorv::play(session, std::move(events));
    }

private:
    bool chance(f64 probability) { return std::bernoulli_distribution(probability)(random_); }

    Form form_;
    std::mt19937_64 random_;
    std::normal_distribution<f64> normal_;
};

/// How a learner is from wave to wave.
class Life {
public:
    Life(const Learner& learner, u64 seed)
        : learner_(learner), random_(seed),
          first_(standing_after(learner.lessons, learner.instrument).rating) {}

    // Call it once for each wave, in order: it advances the number and the mood.
    Form next() {
        const u32 number = ++number_;
        Form form{.lessons = learner_.lessons};
        const bool improves = learner_.habit == Habit::Improving || learner_.habit == Habit::Leaping;
        if (improves) form.lessons += number / 4; // slower than they get better
        // Those who improve start from their first rating and climb by the habit alone. Taking the
        // rating of the added lessons would count their progress twice.
        f64 level = improves ? first_ : standing_after(form.lessons, learner_.instrument).rating;
        switch (learner_.habit) {
        case Habit::Steady:
        case Habit::OffBeat: break;
        // Six tenths of the last mood remain, so good and bad days come in rows: a mood of 100
        // fades to 60 and 36 if nothing new is drawn.
        case Habit::Moody: level += mood_ = 0.6 * mood_ + 70 * normal_(random_); break;
        case Habit::Improving: level += 3 * number; break;
        // The integer division makes the steps: nothing up to wave 29, 90 from wave 30, 180 from
        // wave 60.
        case Habit::Leaping: level += 3 * (number / 30 * 30); break;
        case Habit::Returning:
            // 200 are lost at wave 50, about 74 are still missing at wave 70, and at wave 100 it
            // begins again.
            if (number >= 50) level -= 200 * std::exp((number % 50) / -20.0);
            break;
        case Habit::WeakSpots: form.has_weak_spots = true; break;
        // Nothing is played in waves 10, 22, 34 and so on, and three tenths of the piece in the
        // wave after each.
        case Habit::AbsentMinded: form.endurance = number % 12 == 10 ? 0 : number % 12 == 11 ? 0.3 : 1; break;
        }
        form.level = {level, level - (learner_.habit == Habit::OffBeat ? 300 : 0)};
        return form;
    }

private:
    Learner learner_;
    std::mt19937_64 random_;
    std::normal_distribution<f64> normal_;
    f64 first_, mood_ = 0;
    u32 number_ = 0;
};

} // namespace

std::vector<Learner> learners_with(std::span<const Habit> habits) {
    struct Level {
        std::string_view since;
        EnumTable<InstrumentKind, std::size_t> lessons;
    };
    constexpr Level levels[] = {
        {"today", {{0, 0, 0}}}, {"2 months", {{48, 32, 24}}}, {"a year", {{168, 120, 64}}}};
    std::vector<Learner> learners;
    for (const InstrumentKind instrument : all_instruments)
        for (const auto& [since, lessons] : levels)
            for (const Habit habit : habits)
                learners.push_back({instrument, since, lessons[instrument], habit});
    return learners;
}

// Finds the fewest lessons that reach the rating. When the trail ends before that, the learner has
// done all its required lessons.
Learner learner_at(InstrumentKind instrument, f64 rating) {
    std::size_t most = 0, lessons = 0;
    for (const UnitDef& unit : trail(instrument).units) most += unit.optional ? 0 : unit.lessons.size();
    while (lessons < most && standing_after(lessons, instrument).rating < rating) ++lessons;
    return {instrument, "", lessons, Habit::Steady};
}

std::vector<PlayedWave> practise(const Learner& learner, u32 waves, u64 seed) {
    // One generator seeds the life, the plans and the hands in turn, so one more draw anywhere
    // changes all that follows.
    std::mt19937_64 random(seed);
    Life life(learner, random());
    LearnerState state;
    std::vector<PlayedWave> played;
    for (u32 number = 1; number <= waves; ++number) {
        const Form form = life.next();
        const Standing standing = standing_after(form.lessons, learner.instrument);
        Wave wave =
            plan_wave({.instrument = learner.instrument,
                       .tuning = default_tuning(learner.instrument),
                       .rating = standing.rating,
                       .seed = random(),
                       .number = number,
                       .focus = form.has_weak_spots ? WaveFocus::WeakSpotRepair : WaveFocus::BalancedFlow,
                       .learned_skills = standing.skills,
                       .learner = state});
        PracticeSession session(wave.piece.score,
                                {.count_in_bars = 0, .pass_threshold_pct = wave.info.recommended_pass_pct});
        Hands(form, random()).play(session);
        const SessionSummary summary = session.summary();
        // Summary and evidence are taken while the wave is whole.
        if (!session.input_log().empty()) // else the program, too, learns nothing from it
            state.record(standing.rating, piece_difficulty(*session.score()), evidence_of(session));
        // Done for unplayed waves too, and before the piece is moved away below.
        state.remember(wave.piece.fingerprints, wave.piece.style, wave.info.is_stretch_challenge);
        played.push_back({std::move(wave.info), std::move(wave.piece), summary.accuracy_pct, summary.passed,
                          form.endurance == 1});
    }
    return played;
}

} // namespace zorv::wavecheck

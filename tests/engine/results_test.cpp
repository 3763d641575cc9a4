#include "engine/live_score.hpp"
#include "engine/session_summary.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum NoteGrade;

/// A second-long note played as the grade says, at its written velocity and held as long as written.
NoteResult played(NoteGrade grade, f64 time_ms = 0, f64 offset_ms = 0) {
    NoteResult note{.time_ms = time_ms, .duration_ms = 1000, .grade = grade, .velocity = 80};
    if (!is_hit(grade)) return note;
    note.offset_ms = offset_ms;
    note.played_at_ms = time_ms + offset_ms;
    note.released_at_ms = time_ms + offset_ms + 1000;
    note.hit_velocity = 80;
    return note;
}

std::vector<NoteResult> run_of(u64 count, NoteGrade grade) { return std::vector(count, played(grade)); }

std::vector<MeasureMarker> bars(u32 count) {
    std::vector<MeasureMarker> bars;
    for (u32 i = 0; i < count; ++i)
        bars.push_back({.number = i + 1, .start_ms = 2000.0 * i, .duration_ms = 2000});
    return bars;
}

TEST(SessionSummary, RewardsByAccuracy) {
    struct Case {
        u64 perfect, missed, wrong;
        PracticeMode mode;
        f64 tempo;
        u8 stars;
        u32 xp, coins;
    };
    const auto continuous = PracticeMode::Continuous, waits = PracticeMode::WaitForNotes;
    for (const Case& run : {Case{10, 0, 0, continuous, 1, 3, 95, 9},
                            {10, 0, 0, waits, 1, 3, 71, 9},
                            {10, 0, 0, continuous, 1.5, 3, 110, 9},
                            {10, 0, 0, continuous, 0.5, 3, 95, 9},
                            {97, 3, 0, continuous, 1, 3, 305, 7},
                            {10, 0, 2, continuous, 1, 2, 78, 5}, // 90.9 percent
                            {8, 2, 0, continuous, 1, 1, 56, 3},
                            {3, 1, 0, continuous, 1, 1, 46, 3}, // just what is needed
                            {6, 6, 0, continuous, 1, 0, 8, 1},
                            {5, 5, 0, continuous, 1, 0, 6, 0},
                            {19, 81, 0, continuous, 1, 0, 0, 0},
                            {1, 4, 0, waits, 1, 0, 1, 0}}) {
        std::vector<NoteResult> notes = run_of(run.perfect, Perfect);
        notes.resize(run.perfect + run.missed, played(Missed));
        const SessionSummary summary =
            summarise(notes, {}, {.mode = run.mode, .tempo_factor = run.tempo, .wrong_notes = run.wrong});
        SCOPED_TRACE(testing::Message() << run.perfect << " of " << notes.size());
        EXPECT_EQ(summary.stars, run.stars);
        EXPECT_EQ(summary.passed, run.stars > 0);
        EXPECT_EQ(summary.xp_earned, run.xp);
        EXPECT_EQ(summary.coins_earned, run.coins);
        EXPECT_EQ(summary.total_score, 100 * run.perfect - 25 * run.wrong);
    }
}

TEST(SessionSummary, JudgesTimingLengthAndLoudness) {
    const auto summary_of = [](NoteResult note) {
        return summarise({&note, 1}, {}, {.wrong_notes = 0, .now_ms = 5000});
    };
    for (const auto& [grade, offset_ms, pct] :
         {std::tuple{Perfect, 45.0, 88.0}, {Good, -110.0, 68.0}, {Late, 145.0, 54.0}, {Early, -900.0, 40.0}})
        EXPECT_NEAR(summary_of(played(grade, 0, offset_ms)).timing_score_pct, pct, 1e-9) << offset_ms;

    for (const auto& [held_ms, pct] :
         {std::pair{1500.0, 93.25}, {500.0, 200 / 3.0}, {750.0, 100.0}, {9000.0, 70.75}}) {
        NoteResult note = played(Perfect);
        note.released_at_ms = held_ms;
        EXPECT_NEAR(summary_of(note).duration_score_pct, pct, 1e-9) << held_ms;
        note.duration_ms = 349;
        EXPECT_EQ(summary_of(note).duration_score_pct, 100) << "too short to hold";
    }
    NoteResult held = played(Perfect, 4000);
    held.released_at_ms.reset();
    EXPECT_EQ(summary_of(held).duration_score_pct, 100) << "still held, and not yet too long";

    NoteResult loud = played(Perfect);
    loud.hit_velocity = 100;
    EXPECT_NEAR(summary_of(loud).dynamics_score_pct, 100 * (1 - 5 / 85.0), 1e-9);
    loud.combo_at_hit = 60;
    EXPECT_EQ(summary_of(loud).total_score, 200u);
}

TEST(SessionSummary, ListsTheBarsToPractiseAgain) {
    // Just before a bar line is on it; the last bar also has what lies on its end.
    const std::vector<NoteResult> notes{played(Perfect, 0), played(Missed, 1999.5), played(Late, 2500),
                                        played(Perfect, 4000), played(Missed, 8000)};
    const std::vector<MeasureStat> weak{{2, 2000, 4000, 37.5}, {4, 6000, 8000, 0}};
    EXPECT_EQ(weak_measures(notes, bars(4)), weak);
    EXPECT_EQ(summarise(notes, bars(4), {}).weak_measures, weak);

    const SessionSummary listened =
        summarise(notes, bars(4), {.mode = PracticeMode::DemoListen, .wrong_notes = 3});
    EXPECT_EQ(listened, SessionSummary{.total_target_notes = 5});
}

TEST(DuelMeasures, CompareRuns) {
    const std::vector<NoteResult> notes{played(Perfect, 0), played(Good, 500), played(Late, 2000),
                                        played(Missed, 2500), played(Perfect, 5999.6)};
    const SessionSummary summary = summarise(notes, bars(4), {.wrong_notes = 2, .max_combo = 3});
    const DuelMeasures measures = duel_measures(summary, notes, bars(4));
    EXPECT_DOUBLE_EQ(measures.accuracy, 3.5 / 5);
    EXPECT_DOUBLE_EQ(measures.timing, 3.65 / 4);
    EXPECT_DOUBLE_EQ(measures.streak, 3.0 / 5);
    EXPECT_DOUBLE_EQ(measures.clean_bars, 2.0 / 3);
    EXPECT_EQ(duel_measures({}, {}, {}), DuelMeasures{});
}

LiveScore points(const std::vector<NoteResult>& notes,
                 const PointRules& rules = {.leniency = leniency(InstrumentKind::Piano)}) {
    return live_score(judge(notes, rules), 0);
}

TEST(LiveScore, MultipliesByTheCombo) {
    for (const auto& [hits, score] : {std::pair{10, 3000u}, {11, 3600u}, {31, 3000u + 6000 + 9000 + 1200}})
        EXPECT_EQ(points(run_of(hits, Perfect)).score, score) << hits;

    std::vector<NoteResult> notes = run_of(25, Perfect);
    for (const NoteGrade grade : {Missed, Perfect, Pending}) notes.push_back(played(grade));
    for (u32 i = 0; i < notes.size(); ++i) notes[i].note_id = i;
    const LiveScore score = points(notes);
    EXPECT_EQ(score.score, 3000u + 6000 + 5 * 900 + 300);
    EXPECT_EQ(std::tuple(score.combo, score.best_combo, score.multiplier, score.perfect, score.miss),
              std::tuple(1u, 25u, 1u, 26u, 1u));
}

TEST(LiveScore, JudgesByInstrumentAndMode) {
    const PointRules keys{.leniency = leniency(InstrumentKind::Piano)},
        strings{.leniency = leniency(InstrumentKind::Guitar)};
    const PointRules waits{.leniency = leniency(InstrumentKind::Piano), .waits = true},
        free{.leniency = leniency(InstrumentKind::Piano), .waits = true, .free_pace = true};
    struct Case {
        PointRules rules;
        f64 offset_ms;
        u32 wrong_attempts;
        Judgement judgement;
    };
    for (const auto& [rules, offset_ms, wrong_attempts, judgement] : {Case{keys, -45, 2, Judgement::Perfect},
                                                                      {keys, 45.5, 0, Judgement::Great},
                                                                      {keys, 111, 0, Judgement::Good},
                                                                      {strings, 80, 0, Judgement::Perfect},
                                                                      {strings, -160, 0, Judgement::Great},
                                                                      {strings, 161, 0, Judgement::Good},
                                                                      {waits, 10, 0, Judgement::Perfect},
                                                                      {waits, 10, 1, Judgement::Good},
                                                                      {free, 900, 1, Judgement::Perfect},
                                                                      {keys, NAN, 0, Judgement::Good}}) {
        NoteResult note = played(Late, 1000, offset_ms);
        note.wrong_attempts = wrong_attempts;
        EXPECT_EQ(judge({&note, 1}, rules)[0].judgement, judgement) << offset_ms;
    }
    const NoteResult missed = played(Missed, 1000);
    EXPECT_EQ(judge({&missed, 1}, keys)[0].at_ms, 1180);
    EXPECT_EQ(judge({&missed, 1}, strings)[0].at_ms, 1330);
}

TEST(LiveScore, ShowsWhatWasJudgedLately) {
    std::vector<JudgedNote> notes;
    for (const f64 at_ms : {7499.0, 10'001.0, 7500.0, 10'002.0}) notes.push_back({.at_ms = at_ms});
    EXPECT_THAT(live_score(notes, 10'000).recent, ElementsAre(notes[2], notes[1]));
    notes.assign(30, {.at_ms = 9000});
    notes.back().note_id = 7;
    const LiveScore score = live_score(notes, 10'000);
    EXPECT_EQ(score.recent.size(), 24u);
    EXPECT_EQ(score.recent.back().note_id, 7u);
}

// The curve must equal what a count over all notes heard so far gives at each of its steps, also when notes
// were played in another order than they are written.
TEST(ScoreTimeline, EqualsACountAtEveryStep) {
    std::mt19937 random(5);
    std::vector<JudgedNote> notes;
    for (u32 i = 0; i < 500; ++i)
        notes.push_back({i, 60, 100.0 * i + std::normal_distribution(0.0, 600.0)(random), 100.0 * i,
                         static_cast<Judgement>(std::discrete_distribution({9, 3, 2, 1})(random))});
    const ScoreTimeline timeline = score_timeline(notes, 51'200);
    ASSERT_EQ(timeline.scores.size(), 104u);
    for (u64 step = 0; step < 103; ++step) {
        std::vector<JudgedNote> heard;
        std::ranges::copy_if(notes, std::back_inserter(heard),
                             [&](const JudgedNote& note) { return note.at_ms <= 500.0 * step; });
        ASSERT_EQ(timeline.scores[step], live_score(heard, 0).score) << step;
    }
    EXPECT_EQ(timeline.scores.back(), timeline.total);
    EXPECT_EQ(timeline.total, live_score(notes, 0).score);

    EXPECT_THAT(score_timeline({}, 0).scores, ElementsAre(0, 0));
    EXPECT_EQ(score_timeline({}, 3 * 3'600'000).scores.size(), 4001u);
}

} // namespace
} // namespace zorv

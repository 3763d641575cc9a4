#include "perform/conductor.hpp"

#include "perform/compose_backing.hpp"
#include "perform/practice.hpp"
#include "perform/score_performance.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::IsEmpty;
using E = SessionEvent;

/// Eight bars of pop for a piece of the tests, which count 500 ticks.
BackingSpec band(const SongScore& score) {
    BackingSpec plan;
    plan.ppqn = score.ppqn;
    plan.numerator = plan.denominator = 4;
    plan.swing_ratio = 0.5;
    plan.tempo = {{0, 120}};
    const u32 bars = static_cast<u32>(score.measures.size());
    for (u32 bar = 0; bar < bars; ++bar)
        plan.chords.push_back({u64{2000} * bar, static_cast<u8>(bar % 2 * 7), PlanQuality::Major, {}, {}});
    plan.sections = {{PlanSectionKind::A, 0, bars, "A", 3}};
    plan.style_id = "popkit";
    plan.density = 3;
    return plan;
}

Performance perform(const SongScore& score) {
    const BackingSpec plan = band(score);
    auto performance = compose_backing({.score = score, .source = PracticePiece{plan}});
    EXPECT_TRUE(performance) << performance.error();
    return std::move(*performance);
}

struct Practice : test::Practice {
    Practice(const SongScore& piece, const SessionConfig& config)
        : test::Practice(piece, config, perform(piece)) {}
};

TEST(Conductor, SoundsWhatThePerformanceShows) {
    using enum TrackRole;
    struct Case {
        PracticeMode mode;
        HandFilter hands;
        bool band, others, left, right; // are heard
    };
    const Case cases[] = {
        {PracticeMode::Continuous, HandFilter::Both, true, true, false, false},
        {PracticeMode::Continuous, HandFilter::RightOnly, true, true, true, false},
        {PracticeMode::Continuous, HandFilter::LeftOnly, true, true, false, true},
        {PracticeMode::WaitForNotes, HandFilter::RightOnly, false, false, true, false},
        {PracticeMode::DemoListen, HandFilter::Both, true, true, true, true},
    };
    for (const Case& c : cases)
        for (const f64 step_ms : {1.7, 31.0}) {
            u64 seed = 0;
            while (test::random_piece(seed).instrument != InstrumentKind::Piano) ++seed;
            Practice practice(
                test::random_piece(seed),
                {.mode = c.mode, .hand_filter = c.hands, .tempo_factor = 1.25, .count_in_bars = 0});
            for (int i = 0; i < 200'000 && !practice.session.finished(); ++i) {
                practice.advance(step_ms);
                practice.play_awaited();
            }
            std::multiset<std::pair<int, int>> shown;
            const Performance& performance = practice.conductor.performance();
            for (const PerformanceNote& note : performance.notes) {
                const PerformanceTrack& track = performance.tracks[note.track];
                const bool is_heard = track.role == Player  ? (track.hand == Hand::Left ? c.left : c.right)
                                      : track.role >= Drums ? c.band
                                                            : c.others;
                if (is_heard) shown.emplace(track.channel, note.pitch);
            }
            if (c.mode == PracticeMode::WaitForNotes) // and the chord that is held for who needs time
                std::erase_if(practice.ears.struck,
                              [&](const auto& key) { return key.first == performance.wait.channel; });
            EXPECT_FALSE(shown.empty());
            EXPECT_EQ(practice.ears.struck, shown) << json::name(c.mode) << " in steps of " << step_ms;
            EXPECT_THAT(practice.ears.sounding, IsEmpty());
        }
}

TEST(Conductor, LeavesAKeyThatBothHandsStrikeToTheLearner) {
    Practice practice(test::piece({{0, 60}, {0, 60, 100, Hand::Left}, {0, 48, 100, Hand::Left}}),
                      {.hand_filter = HandFilter::RightOnly, .count_in_bars = 0});
    practice.advance(10);
    EXPECT_EQ(practice.ears.struck.count({0, 60}), 0U);
    EXPECT_EQ(practice.ears.struck.count({0, 48}), 1U);
}

TEST(Conductor, LeavesNoNoteHangingWhateverALearnerDoes) {
    for (u64 seed = 0; seed < 30; ++seed) {
        std::mt19937_64 random(seed);
        const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
        const SongScore piece = test::random_piece(seed, 30);
        test::Practice practice(piece, {}, seed % 2 ? perform(piece) : perform_score(piece));
        for (int i = 0; i < 4000; ++i) {
            SessionConfig config = practice.session.config();
            switch (pick(0, 120)) {
            case 0: practice.session.seek(pick(0, 20'000)); break;
            case 1: practice.running = !practice.running; break;
            case 2: practice.session.set_tempo_factor(pick(25, 150) / 100.0); break;
            case 3: practice.session.set_loop(std::pair(1000.0 * pick(0, 5), 1000.0 * pick(3, 9))); break;
            case 4: practice.session.set_loop({}); break;
            case 5: practice.session.set_accompaniment(pick(0, 1)); break;
            case 6: practice.conductor.set_levels({pick(0, 10) / 10.0, 1, 1}); break;
            case 7: practice.conductor.set_program(static_cast<u8>(pick(0, 127))); break;
            case 8: practice.session.restart(); break;
            case 9:
                config.mode = static_cast<PracticeMode>(pick(0, 2));
                config.hand_filter = static_cast<HandFilter>(pick(0, 2));
                config.free_pace = config.mode == PracticeMode::WaitForNotes && pick(0, 1);
                config.count_in_bars = static_cast<u8>(pick(0, 2));
                practice.rebuild(config);
                break;
            default: break;
            }
            practice.advance(0);
            practice.advance(pick(0, 20) ? pick(1, 20) : 250);
            if (pick(0, 3) == 0) practice.play_awaited();
        }
        practice.running = false;
        practice.advance(2);
        EXPECT_THAT(practice.ears.sounding, IsEmpty()) << seed;
        EXPECT_FALSE(practice.ears.sustained);
    }
}

TEST(Conductor, StrikesTogetherWithALearnerAtTheirOwnPace) {
    // The left hand has the low notes; the second one is long.
    const SongScore score = test::piece({{1000, 72},
                                         {2000, 74},
                                         {3000, 76},
                                         {1000, 48, 200, Hand::Left},
                                         {2000, 50, 900, Hand::Left},
                                         {3000, 52, 200, Hand::Left}});
    Practice practice(score, {.mode = PracticeMode::WaitForNotes,
                              .hand_filter = HandFilter::RightOnly,
                              .count_in_bars = 0,
                              .free_pace = true});
    const auto is_down = [&](int pitch) { return practice.ears.sounding.contains({0, pitch}); };
    for (int i = 0; i < 700; ++i) practice.advance(2);
    EXPECT_FALSE(is_down(48)) << "it waits for the learner";
    practice.play_awaited();
    practice.advance(2);
    EXPECT_TRUE(is_down(48));
    practice.advance(20);
    practice.play_awaited(); // long before its time
    practice.advance(2);
    EXPECT_TRUE(is_down(50));
    for (int i = 0; i < 400; ++i) practice.advance(2);
    EXPECT_TRUE(is_down(50)) << "neither the leap nor the waiting cuts it";
    for (int i = 0; i < 80; ++i) practice.advance(2);
    EXPECT_FALSE(is_down(50));
}

TEST(Conductor, LeavesTheMetronomeItsVolumeWhenTheBandIsSilent) {
    Practice practice(test::piece({{0, 60}, {4000, 62}}), {.count_in_bars = 0});
    const auto drums_volume = [&](bool band, f64 band_level) {
        practice.session.set_accompaniment(band);
        practice.conductor.set_levels({0.8, band_level, 1});
        const SessionEvents due = practice.advance(2);
        const auto is_volume = [](const SessionEvent& event) {
            return event.kind == E::Controller && event.channel == 9 && event.data1 == 7;
        };
        const auto last = std::ranges::find_if(due.rbegin(), due.rend(), is_volume);
        return last == due.rend() ? -1 : last->data2;
    };
    EXPECT_EQ(drums_volume(false, 0.8), 127);
    EXPECT_EQ(drums_volume(true, 0), 127);
    EXPECT_LT(drums_volume(true, 0.8), 100);
}

TEST(Conductor, CountsInWhereverAPracticeBegins) {
    std::vector<test::Note> notes;
    for (int i = 0; i < 16; ++i) notes.push_back({500.0 * i, 60 + i});
    Practice practice(test::piece(notes), {.count_in_bars = 2});
    const auto count = [&] {
        practice.ears = {};
        while (practice.session.counting_in()) practice.advance(2);
        constexpr int high_click = 76, low_click = 77;
        return practice.ears.struck.count({9, high_click}) + practice.ears.struck.count({9, low_click});
    };
    EXPECT_EQ(count(), 8U);
    practice.session.set_start_position(4000);
    EXPECT_EQ(practice.session.playhead_ms(), 0);
    EXPECT_EQ(count(), 8U) << "before a checkpoint, where the piece has begun long ago";
    practice.session.seek(1000);
    practice.advance(0);
    EXPECT_EQ(count(), 0U);
    practice.advance(600);
    EXPECT_THAT(practice.ears.struck, testing::Not(IsEmpty())) << "before the checkpoint the band plays, too";
}

// Heard by a learner who waits for the first note: a bar of the piece's own metre, evenly, at its own speed.
TEST(Conductor, CountsInABarAsThePieceGoesOn) {
    struct Case {
        u8 numerator, denominator;
        f64 bar_ms;
    };
    for (const auto& [numerator, denominator, bar_ms] : {Case{4, 4, 2000}, {3, 4, 1500}, {6, 8, 1500}}) {
        SongScore score = test::piece({{0, 60}, {bar_ms, 62}, {2 * bar_ms, 64}});
        score.tempo_map = make_tempo_map(500, {}, {{0, numerator, denominator}}, {});
        score.measures = score.tempo_map.measures(static_cast<u64>(3 * bar_ms));
        BackingSpec plan = band(score);
        plan.numerator = numerator;
        plan.denominator = denominator;
        plan.metres = {{0, numerator, denominator}};
        const auto with_band = compose_backing({.score = score, .source = PracticePiece{plan}});
        ASSERT_TRUE(with_band) << with_band.error();
        for (const Performance& performance : {perform_score(score), *with_band}) {
            const std::string metre = fmt::format("{}/{}", numerator, denominator);
            EXPECT_NEAR(performance.count_in.bar_ms, bar_ms, 1) << metre;
            const auto& clicks = performance.count_in.clicks;
            ASSERT_GE(clicks.size(), 2U) << metre;
            EXPECT_NEAR(clicks.front().at_ms, -bar_ms, 1) << metre;
            const f64 step_ms = clicks[1].at_ms - clicks[0].at_ms;
            EXPECT_NEAR(clicks.back().at_ms, -step_ms, 1) << metre;
        }
    }
}

} // namespace
} // namespace zorv

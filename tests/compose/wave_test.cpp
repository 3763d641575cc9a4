#include "compose/wave.hpp"

#include "engine/simulated_player.hpp"

#include <gmock/gmock.h>
#include <set>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

WaveRequest wave(u32 number, std::vector<f64> recent = {}) {
    return {.tuning = default_tuning(InstrumentKind::Guitar),
            .rating = 1200,
            .seed = 3,
            .number = number,
            .recent_accuracies = std::move(recent)};
}

TEST(Wave, AnswersToHowTheLastOnesWent) {
    struct Case {
        u32 number;
        std::vector<f64> recent;
        std::string_view zone;
        std::optional<StretchKind> stretch;
    };
    const Case cases[] = {
        {1, {}, "85% Flow Zone", {}},
        {4, {}, "Stretch Challenge", StretchKind::Reading},
        {8, {}, "Stretch Challenge", StretchKind::Rhythm},
        {4, {69}, "Confidence Recovery", {}},
        {2, {80, 80, 70}, "Confidence Recovery", {}},
        {6, {95, 93}, "Stretch Challenge", StretchKind::Reading},
        {6, {95, 91}, "85% Flow Zone", {}},
    };
    for (const Case& c : cases) {
        const WaveInfoDto info = plan_wave(wave(c.number, c.recent)).info;
        EXPECT_EQ(info.zone_label, c.zone) << c.number;
        EXPECT_EQ(info.stretch, c.stretch) << c.number;
        EXPECT_EQ(info.xp_multiplier, c.stretch ? 1.5 : 1) << c.number;
    }
}

TEST(Wave, AsksWhatTheLearnerCanReach) {
    const auto passes = [](f64 offset, std::vector<f64> recent, f64 rating = 900) {
        WaveRequest request = wave(2);
        request.rating = rating;
        if (rating < 1000) request.learned_skills.emplace();
        request.learner = {.pitch_offset = offset, .rhythm_offset = offset, .recent = std::move(recent)};
        return plan_wave(request).info.recommended_pass_pct;
    };
    EXPECT_EQ(passes(0, {85, 85}, 1500), 75);
    EXPECT_EQ(passes(250, {85, 85}), 75);
    const f64 newcomer = passes(0, {85, 85});
    EXPECT_GT(newcomer, 60);
    EXPECT_LT(newcomer, 70) << "the easiest piece is short, and hard enough";
    EXPECT_EQ(passes(0, {85, 20}), 60) << "one bad wave gives nothing away";
    EXPECT_EQ(passes(0, {85, 20, 20}), 50);
    EXPECT_EQ(passes(0, {20, 20, 20}), 30) << "whoever tries gets through";
}

TEST(Wave, GrowsEasierWithEachMissDownToOpenStrings) {
    const auto info = [](std::vector<f64> recent, std::vector<std::string> skills) {
        WaveRequest request = wave(2);
        request.instrument = InstrumentKind::Guitar;
        request.learned_skills = std::move(skills);
        request.learner = {.recent = std::move(recent)};
        request.rating = request.learned_skills->size() > 2 ? 1300 : 1040;
        return plan_wave(request);
    };
    const std::vector<std::string> many{"treble", "eighth", "em", "g", "bassnotes", "three4"};
    EXPECT_LT(info({80, 60, 60}, many).info.effective_mu, info({80, 80, 60}, many).info.effective_mu - 50);
    const auto has_frets = [](const Wave& wave) {
        return std::ranges::any_of(wave.piece.score.notes,
                                   [](const NoteEvent& note) { return note.fret > 0; });
    };
    EXPECT_TRUE(has_frets(info({85, 85}, {"treble", "eighth"})));
    EXPECT_FALSE(has_frets(info({85, 60}, {"treble", "eighth"})));
}

TEST(Wave, WantsNothingThatIsStillToBeTaught) {
    WaveRequest request = wave(2);
    request.learned_skills.emplace();
    request.learner = {.pitch_offset = 300, .rhythm_offset = 300};
    const WaveInfoDto info = plan_wave(request).info;
    EXPECT_NEAR(info.pitch_demand, info.pitch_mu, 75);
    EXPECT_NEAR(info.rhythm_demand, info.rhythm_mu, 75);
}

TEST(Wave, TakesFirstNotesThroughManyKeysAndStyles) {
    struct Case {
        InstrumentKind instrument;
        std::vector<std::string> skills;
        std::set<int> notes;
        std::size_t keys;
    };
    const Case cases[] = {
        {InstrumentKind::Piano, {}, {0, 2, 4, 5, 7}, 3},
        {InstrumentKind::Piano, {"black", "fingers"}, {1, 3, 6, 8, 10}, 4},
        {InstrumentKind::Guitar, {}, {2, 4, 7, 11}, 4},
    };
    for (const auto& [instrument, skills, notes, least_keys] : cases) {
        std::set<int> met;
        std::set<std::string> keys;
        std::set<PracticeStyle> styles;
        for (u32 number = 1; number <= 60; ++number) {
            WaveRequest request = wave(number);
            request.instrument = instrument;
            request.rating = 900;
            request.learned_skills = skills;
            const Wave wave = plan_wave(request);
            keys.insert(wave.info.key_label);
            styles.insert(wave.info.style);
            for (const NoteEvent& note : wave.piece.score.notes) met.insert(note.pitch_midi % 12);
        }
        EXPECT_EQ(met, notes) << label(instrument);
        EXPECT_GE(keys.size(), least_keys) << label(instrument);
        EXPECT_GE(styles.size(), 5u) << label(instrument);
    }
}

TEST(Wave, WorksInNotesThatTheLearnerCanReach) {
    WaveRequest request = wave(1);
    request.learned_skills = {{"cpos_rh", "skips"}};
    request.weak_pitches = {48, 64, 90, 67, 65};
    EXPECT_THAT(plan_wave(request).info.targeted_pitches, ElementsAre(64, 67));
    request.focus = WaveFocus::RhythmGroove;
    EXPECT_THAT(plan_wave(request).info.targeted_pitches, IsEmpty());
}

/// One bar of quarters on C, D, E and F, twice.
std::shared_ptr<const SongScore> scale() {
    SongScore score;
    score.ppqn = 480;
    score.tempo_map = make_tempo_map(480, {}, {}, {});
    for (u32 i = 0; i < 8; ++i) {
        NoteEvent& note = score.notes.emplace_back();
        note.id = i + 1;
        note.pitch_midi = std::array{60, 62, 64, 65}[i % 4];
        note.start_tick = 480 * i;
        note.duration_ticks = 480;
        note.start_ms = 500 * i;
        note.duration_ms = 500;
        note.hand = Hand::Right;
    }
    score.duration_ms = 4000;
    score.measures = score.tempo_map.measures(3840);
    return std::make_shared<const SongScore>(std::move(score));
}

TEST(LearnerState, RemembersTheNoteThatIsLeftOut) {
    PracticeSession session(scale(), SessionConfig{.count_in_bars = 0});
    for (int i = 0; i < 8; ++i) {
        const u8 pitch = session.score()->notes[static_cast<std::size_t>(i)].pitch_midi;
        if (pitch != 64) session.handle_input({session.playhead_ms(), pitch, 80, true});
        session.advance(500);
    }
    session.advance(3000);
    const WaveEvidence evidence = evidence_of(session);
    EXPECT_EQ(evidence.pitch_accuracy, 75);
    EXPECT_NEAR(evidence.rhythm_accuracy.value_or(0), 100, 1);

    LearnerState learner;
    learner.record(1000, {1000, 1000}, evidence);
    EXPECT_LT(learner.pitch_offset, 0);
    EXPECT_GT(learner.rhythm_offset, 0);
    EXPECT_THAT(learner.weak_pitches, ElementsAre(WeakPitch{64, 1}));
    for (int i = 0; i < 20; ++i) learner.record(1000, {1000, 1000}, {85, 85, 85});
    EXPECT_THAT(learner.weak_pitches, IsEmpty()) << "it fades";
    EXPECT_EQ(learner.recent.size(), 8u);
}

TEST(LearnerState, TellsLateNotesFromWrongOnes) {
    const auto evidence = [](PracticeMode mode, f64 late_ms, int extra = 0) {
        PracticeSession session(scale(), {.mode = mode, .count_in_bars = 0});
        for (const NoteEvent& note : session.score()->notes) {
            const bool is_late = note.id == 8;
            session.advance(note.start_ms + (is_late ? late_ms : 0) - session.playhead_ms() + 0.1);
            session.handle_input({session.playhead_ms(), note.pitch_midi, 80, true});
            session.handle_input({session.playhead_ms(), note.pitch_midi, 0, false});
        }
        while (extra-- > 0) session.handle_input({session.playhead_ms(), 30, 80, true});
        session.advance(9000);
        return evidence_of(session);
    };
    const WaveEvidence late = evidence(PracticeMode::Continuous, 190);
    EXPECT_EQ(late.pitch_accuracy, 100);
    EXPECT_NEAR(late.rhythm_accuracy.value_or(0), (700 + 30) / 8.0, 1e-9);
    EXPECT_EQ(evidence(PracticeMode::Continuous, 0, 4).pitch_accuracy, 87.5) << "four keys too many";
    EXPECT_FALSE(evidence(PracticeMode::WaitForNotes, 0).rhythm_accuracy) << "the clock waited";

    LearnerState once;
    once.record(1000, {1000, 1000}, {80, {}, 80, {{60, 2, 1}}});
    EXPECT_THAT(once.weak_pitches, IsEmpty()) << "one slip is no weakness";
    EXPECT_NEAR(once.pitch_offset, -10.5, 1e-9) << "half as much as with a beat";
}

TEST(LearnerState, StaysWhereNotesAndTimingMakeEightyFivePercent) {
    LearnerState learner;
    learner.record(1000, learner.at_ease(1000), evidence_of(85));
    EXPECT_NEAR(learner.pitch_offset, 0, 1e-9);
    EXPECT_NEAR(learner.rhythm_offset, 0, 1e-9);
    learner.record(1000, {1000, 1000}, {0, 0, 0});
    EXPECT_EQ(learner.pitch_offset, -110) << "one wave cannot tell more";
    EXPECT_EQ(learner.rhythm_evidence, 2u);
}

} // namespace
} // namespace zorv

#include "perform/compose_backing.hpp"

#include "core/finish.hpp"
#include "core/musicxml.hpp"
#include "core/upbeat.hpp"
#include "curriculum/lesson_sample.hpp"
#include "perform/arrange.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

Result<Performance, std::string> compose(const LessonDesign& design, const SongScore& score, u64 set = 0) {
    return compose_backing({.score = score, .source = DesignedSet{design, "p8_u05_l1", set}});
}

u64 notes_of(const Performance& performance, TrackRole role) {
    return std::ranges::count_if(performance.notes, [&](const PerformanceNote& note) {
        return performance.tracks[note.track].role == role;
    });
}

TEST(ComposeBacking, LaysALessonOutInTime) {
    const Sample lesson = compile_sample("[A] 4 echo=1\ncall C4 D E F | - | G A G F | -\nch C | C | G | G\n"
                                         "[B] 4 drop=2\nrh C4 D E F | - | - | -\nch F | . | . | C\n"
                                         "free 2-4: Land on C.\nidea - | E4h Fh | - | -\nsay 2: Yours!\n"
                                         "form A B",
                                         "free_notes C E F\n");
    const auto composed = compose(*lesson.def.design, lesson.score);
    ASSERT_TRUE(composed) << composed.error();
    const Performance& performance = *composed;
    ASSERT_EQ(performance.echoes.size(), 2U);
    EXPECT_EQ(performance.echoes[1].answer.start_ms, 6000);
    EXPECT_EQ(performance.echoes[1].answer_note_ids.size(), 4U);
    ASSERT_EQ(performance.free.size(), 1U);
    EXPECT_EQ(performance.free[0].start_ms, 10'000);
    EXPECT_DOUBLE_EQ(performance.free[0].end_ms, 16'000) << "behind the last note";
    EXPECT_EQ(performance.cues[0].at_ms, 10'000);
    EXPECT_EQ(performance.demo_policy, DemoPolicy::AfterAttempt);
    EXPECT_EQ(notes_of(performance, TrackRole::Call), 8U);
    EXPECT_EQ(notes_of(performance, TrackRole::Idea), 2U);
    const auto is_band = [&](const PerformanceNote& note) {
        return performance.tracks[note.track].role >= TrackRole::Drums;
    };
    EXPECT_TRUE(std::ranges::any_of(performance.notes, is_band));
    EXPECT_TRUE(std::ranges::none_of(performance.notes, [&](const PerformanceNote& note) {
        return is_band(note) && note.start_ms >= 10'000 && note.start_ms < 12'000;
    })) << "in a drop-out";
    std::set<u8> channels;
    for (const PerformanceTrack& track : performance.tracks) channels.insert(track.channel);
    EXPECT_EQ(channels.size(), performance.tracks.size());
    EXPECT_TRUE(std::ranges::is_sorted(performance.notes, {}, &PerformanceNote::start_ms));
}

TEST(ComposeBacking, IsHeardBelowFullChords) {
    const auto loudness = [](std::string_view hand, TrackRole role) {
        const Sample lesson =
            compile_sample(fmt::format("[A] 2\nrh {} | {}\ntune E5w | Ew\nch C | C", hand, hand));
        const Performance performance = compose(*lesson.def.design, lesson.score).value();
        return std::ranges::find(performance.tracks, role, &PerformanceTrack::role)->gain;
    };
    for (const TrackRole role : {TrackRole::Tune, TrackRole::Pad})
        EXPECT_GT(loudness("[C4_E_G_C5]w", role), 1.3 * loudness("C4w", role));
}

TEST(ComposeBacking, MakesRoomForTheTuneThatOthersPlay) {
    const Sample lesson = compile_sample("[A] 4\nrh C3w | F3w | G3w | C3w\n"
                                         "tune F4h Eh | Bb4h Ah | C5h B4h | F4h Eh\nch C | F | G | C");
    LessonDesign design = *lesson.def.design;
    BackingSpec& plan = design.variants[0].backing;
    plan.style_id = "campfolk";
    plan.density = plan.sections[0].density = 3;
    const Performance performance = compose(design, lesson.score).value();
    const auto role = [&](const PerformanceNote& note) { return performance.tracks[note.track].role; };
    for (const PerformanceNote& tune : performance.notes)
        for (const PerformanceNote& note : performance.notes)
            EXPECT_FALSE(role(tune) == TrackRole::Tune && role(note) > TrackRole::Drums &&
                         note.start_ms < tune.end_ms() - 50 && tune.start_ms < note.end_ms() - 50 &&
                         std::abs(note.pitch - tune.pitch) % 12 == 1)
                << int{note.pitch} << " against " << int{tune.pitch} << " at " << tune.start_ms;
}

TEST(ComposeBacking, PlaysInTheWrittenKey) {
    // By its chords alone this could be in C.
    Sample lesson = compile_sample("[A] 4\nrh D4w | F4w | E4w | D4w\nch D5 | F5 | E5 | D5");
    lesson.score.tempo_map.key_sigs = {{.fifths = -1, .is_minor = true}};
    lesson.def.design->variants[0].backing.style_id = "dronepad";
    const Performance performance = compose(*lesson.def.design, lesson.score).value();
    const auto drone = std::ranges::find_if(performance.notes, [&](const PerformanceNote& note) {
        return performance.tracks[note.track].role == TrackRole::Drone;
    });
    ASSERT_NE(drone, performance.notes.end());
    EXPECT_EQ(drone->pitch % 12, 2);
}

TEST(ComposeBacking, RefusesBrokenPlansInWords) {
    const Sample lesson = compile_sample("[A] 1\nrh C4w\nch C");
    LessonDesign design = *lesson.def.design;
    BackingSpec& plan = design.variants[0].backing;
    const BackingSpec good = plan;
    EXPECT_EQ(compose(design, lesson.score, 1).error(), "p8_u05_l1 has no variant 1, only 1");
    plan.ppqn = 96;
    EXPECT_EQ(compose(design, lesson.score).error(), "the score has 480 ticks per beat, its backing 96");
    plan = good;
    plan.sections.clear();
    EXPECT_EQ(compose(design, lesson.score).error(), "the backing has no sections");
    plan = good;
    plan.sections.back().end_bar = ~0U;
    EXPECT_EQ(compose(design, lesson.score).error(), "invalid band request: the score is too long");
    plan = good;
    plan.chords[0].symbol = "H";
    EXPECT_EQ(compose(design, lesson.score).error(), "unknown chord symbol 'H'");
    plan = good;
    plan.style_id = "noise";
    EXPECT_EQ(compose(design, lesson.score).error(), "unknown backing style 'noise'");
    EXPECT_THAT(
        compose_backing({.score = compile_sample("[A] 1\nrh C4w\ntune E5w\nch C").score, .source = Piece{}})
            .error(),
        StartsWith("the piece brings its own accompaniment"));
}

TEST(ComposeBacking, AccompaniesASongOfWhichTheNeckLacksANote) {
    SongScore score = compile_sample("[A] 1\nrh C4 D4 E4 F4\nch C").score;
    score.notes[2].hand = Hand::Accompaniment;
    EXPECT_TRUE(compose_backing({.score = score, .source = Piece{}}));
}

/// Two notes to a quarter, as notation programs write it: an upbeat, then bars of full chords.
SongScore notated(std::string_view title, int beats, int beat_type, int bars) {
    std::string measures;
    const auto note = [](char step, int octave, int duration, bool chord) {
        return fmt::format(
            "<note>{}<pitch><step>{}</step><octave>{}</octave></pitch><duration>{}</duration></note>",
            chord ? "<chord/>" : "", step, octave, duration);
    };
    const auto stroke = [&](std::string_view steps) {
        std::string notes;
        for (const char step : steps)
            notes += note(step, notes.empty() ? 3 : 4, 8 / beat_type, !notes.empty());
        return notes;
    };
    measures = fmt::format(
        "<measure implicit=\"yes\"><attributes><divisions>2</divisions><time><beats>{}</beats><beat-type>{}"
        "</beat-type></time></attributes>{}</measure>",
        beats, beat_type, stroke("GDGB"));
    for (int bar = 0; bar < bars; ++bar) {
        measures += "<measure>";
        for (int beat = 0; beat < beats; ++beat)
            measures += stroke(bar + 1 == bars ? "CEGC"
                               : beat % 4 < 2  ? (bar % 2 ? "FACF" : "CEGC")
                                               : "GBDG");
        measures += "</measure>";
    }
    const auto score = read_musicxml_str(
        fmt::format("<score-partwise><part-list><score-part id=\"P\"><part-name>Piano"
                    "</part-name></score-part></part-list><part id=\"P\">{}</part></score-partwise>",
                    measures),
        title);
    EXPECT_TRUE(score) << score.error().text();
    return *score;
}

TEST(ComposeBacking, AccompaniesRealPiecesAsWritten) {
    struct Case {
        const char *title, *composer;
        int beats, beat_type;
        std::vector<std::string_view> styles; // of which one is to be chosen
    };
    const Case cases[] = {
        {"Chorale", "", 4, 4, {"continuo", "chamber", "windquintet", "baroquefull", "quartet"}},
        {"Rock of Ages",
         "J. S. Bach",
         4,
         4,
         {"continuo", "chamber", "windquintet", "baroquefull", "quartet"}},
        {"Kitchen Rag", "", 4, 4, {"ragtrio", "hotjazz", "musichall", "streetband", "jukebox"}},
        {"A Reel", "", 3, 8, {"ukewaltz", "waltzbrush"}},
    };
    for (const Case& c : cases) {
        const SongScore score = notated(c.title, c.beats, c.beat_type, 8);
        const auto composed =
            compose_backing({.score = score,
                             .source = Piece{.id = "mine", .title = c.title, .composer = c.composer},
                             .seed = 1});
        ASSERT_TRUE(composed) << c.title << composed.error();
        EXPECT_THAT(c.styles, testing::Contains(composed->style_id)) << c.title;
        const auto one = std::ranges::find(composed->beats, true, &Beat::accent);
        EXPECT_NEAR(one->at_ms, score.measures[1].start_ms, 1e-6) << "behind the upbeat";
        EXPECT_GT(composed->count_in.duration_ms, composed->count_in.bar_ms)
            << "the upbeat's bar is completed";
        EXPECT_EQ(notes_of(*composed, TrackRole::Player), score.notes.size());
        EXPECT_GT(composed->notes.size(), score.notes.size());
    }
}

/// Tunes that everybody knows, as a MIDI file has them: it begins with the first note.
TEST(ComposeBacking, HearsTheBarsAndTheHomeOfAnOwnFile) {
    const struct {
        const char *metre, *tune;
        u64 upbeat; // ticks
        u8 keynote;
    } cases[] = {
        {"3/4",
         "rh re D4e | Ge. Gs G A | Be. Bs B. Be | Ae Be C5 F#4 | A G re D5e | De B4e E5. De | De Ce C. Ce | "
         "Ce A4e D5. Ce | Ce B4e B D | Ge. Gs G A | Be. Bs B. Be | Ae Be C5 F#4 | A G r",
         240, 7},
        {"6/8",
         "rh re D4e | G Ge Ae Ae Be | D5 B4e A C5e | B4 Ge G Be | A F#e D De | G Ge Ae Ae Be | D5 B4e A C5e "
         "| "
         "B4 Ge Ge Ae Be | A. G re",
         240, 7},
        {"4/4",
         "C5. Bb4e A G | F G A F | Ge Ae Bbe Ge A. Ge | F E Fh | C5. Bb4e A G | F G A F | "
         "Ge Ae Bbe Ge A. Ge | F E Fh | G. Ae Bb G | A. Bbe C5 G4 | Ae Be C5 De Ee F | E D Ch | C. Bb4e A G "
         "| "
         "F G A F | D5e De De De C. Bb4e | A G Fh",
         0, 5},
        {"4/4", // its long notes are in the middle of the bars
         "C3 D Eh | E4 D Eh | E3 F Gh | F4 D Ch | F3h Dh | D4 E Fh | E3h Ch | G4 F Dh | C3 D Eh | E4 D Eh | "
         "E3 F Gh | F4 D Ch",
         0, 0},
    };
    for (const auto& [metre, tune, upbeat, keynote] : cases) {
        const auto bars = std::ranges::count(std::string_view(tune), '|') + 1;
        SongScore score =
            compile_sample(fmt::format("[A] {} metre={}\nrh {}\nch C *{}", bars, metre, tune, bars)).score;
        const u64 first = score.notes.front().start_tick;
        for (NoteEvent& note : score.notes) note.start_tick -= first;
        score.tempo_map.key_sigs.clear();
        finish_score(score);
        EXPECT_EQ(find_upbeat(score), upbeat) << tune;
        set_upbeat(score, upbeat);
        if (upbeat > 0) {
            EXPECT_EQ(score.measures[1].start_tick, upbeat);
        }
        const auto chords = arrange_piece(*Moods::built_in(), Piece{}, score, false).backing.chords;
        ASSERT_GT(chords.size(), 2U) << tune;
        EXPECT_EQ(chords.back().root_pc, keynote) << tune;
        EXPECT_EQ(chords[chords.size() - 2].root_pc, (keynote + 7) % 12) << "from the dominant: " << tune;
        if (upbeat == 0) continue;
        score.tempo_map.time_sigs.front() = {0, static_cast<u8>(upbeat / 240), 8};
        finish_score(score);
        EXPECT_EQ(find_upbeat(score), upbeat) << "in a metre of its own, as some programs write it";
        set_upbeat(score, upbeat);
        EXPECT_EQ(score.measures.front().numerator, score.measures.back().numerator);
    }
}

TEST(ComposeBacking, HearsAPieceThatBeginsAllAtOnceInItsUpbeat) {
    SongScore score = compile_sample("[A] 3\nrh [G3_B_F#4_A_D5] r r r | r r r r | r r r r\nch D *3").score;
    for (NoteEvent& note : score.notes) note.duration_ticks = note.pitch_midi < 60 ? 2400 : 4320;
    finish_score(score);
    set_upbeat(score, 480);
    EXPECT_EQ(arrange_piece(*Moods::built_in(), Piece{}, score, false).backing.chords.back().root_pc, 2);
}

TEST(ComposeBacking, FollowsPowerChordsBetweenMutedStrings) {
    const SongScore score = compile_sample("[A] 2\ngtr [6/0_5/2_4/2]e 6/0e 6/0 [6/3_5/5_4/5] [5/0_4/2_3/2] | "
                                           "[6/0_5/2_4/2] 6/0 [6/0_5/2_4/2]h\nch E5 | E5",
                                           "pos 2\n", "guitar")
                                .score;
    const auto chords = arrange_piece(*Moods::built_in(), Piece{}, score, false).backing.chords;
    std::vector<int> roots;
    for (const PlanChord& chord : chords) roots.push_back(chord.root_pc);
    EXPECT_THAT(roots, ElementsAre(4, 7, 9, 4));
}

TEST(ComposeBacking, GivesABluesItsSevenths) {
    SongScore score = compile_sample("[A] 4\nrh [A3_C#4_E]h C5 A4 | [D4_F#_A]h C5 A4 | [E4_G#_B]h G4 E4 | "
                                     "[A3_C#4_E]w\nch A *4")
                          .score;
    score.tempo_map.key_sigs = {{.is_minor = true}}; // as many write it, for the scale of its tune
    for (const PlanChord& chord :
         arrange_piece(*Moods::built_in(), Piece{.tags = {"blues"}}, score, false).backing.chords)
        EXPECT_EQ(chord.quality, PlanQuality::Dominant7) << int{chord.root_pc};
}

TEST(ComposeBacking, BelievesAWrittenMinorKey) {
    SongScore score = compile_sample("[A] 4\nrh A4h E5h | D5h B4h | E5h D5h | A4w\nch A | D | E | A").score;
    score.tempo_map.key_sigs = {{.tick = 0, .fifths = 0, .is_minor = true}};
    const auto composed = compose_backing({.score = score, .source = Piece{}, .seed = 1});
    ASSERT_TRUE(composed) << composed.error();
    for (const PerformanceNote& note : composed->notes)
        if (composed->tracks[note.track].channel != percussion_channel) {
            EXPECT_NE(note.pitch % 12, 1) << "C sharp, at " << note.start_ms;
        }
}

} // namespace
} // namespace zorv

#include "base/json/json.hpp"
#include "core/finish.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::HasSubstr;

SongScore sample() {
    SongScore score{.title = "Fl\u00F6te \"1\"\n", .instrument = InstrumentKind::Guitar, .ppqn = 480};
    score.tempo_map = make_tempo_map(480, {{0, 618'557, 0}, {3360, 618'557, 0}}, {}, {{0, -3, true}});
    score.tracks = {{.name = "Lead", .program = 25, .note_count = 2}};
    score.notes = {{.pitch_midi = 64,
                    .start_tick = 3466,
                    .duration_ticks = 7,
                    .velocity = 80,
                    .string_num = 1,
                    .fret = 0},
                   {.pitch_midi = 40,
                    .duration_ticks = 480,
                    .velocity = 80,
                    .finger = 2,
                    .dynamic_marking = "mf",
                    .lyric = "la"}};
    score.controls = {SustainPedal{960, 0, 0, 127, true}, ProgramChange{0, 0, 0, 25}};
    score.tuning = default_tuning(InstrumentKind::Guitar);
    finish_score(score);
    return score;
}

TEST(Score, IsFinishedInOrderAndTimed) {
    const SongScore score = sample();
    EXPECT_EQ(score.notes[1].id, 1u);
    EXPECT_EQ(score.notes[1].start_ms, 4466.4970041666675);
    EXPECT_EQ(score.controls[0].tick(), 0u);
    EXPECT_DOUBLE_EQ(score.controls[1].time_ms(), 960 * 618.557 / 480);
    EXPECT_EQ(score.duration_ms, score.tempo_map.tick_to_ms(3473));
    EXPECT_EQ(score.measures.size(), 2u);

    SongScore pedalled = score;
    pedalled.controls.push_back(SustainPedal{7680, 0, 0, 0, false});
    finish_score(pedalled, ScoreEnd::LastNoteOrControl);
    EXPECT_EQ(pedalled.measures.size(), 4u);
}

TEST(Score, ReadsBackFromItsJson) {
    const SongScore score = sample();
    const auto copy = json::parse<SongScore>(json::compact(score));
    ASSERT_TRUE(copy) << copy.error().text();
    EXPECT_EQ(*copy, score);
}

// Stored scores and every client depend on these very bytes.
TEST(Score, HasOneJsonForm) {
    SongScore score{.title = "A", .ppqn = 1, .tuning = {"x", "X", {40}}};
    score.tempo_map = {1, {{0, 500'000, 0}}, {{0, 4, 4}}, {}};
    score.notes = {{.pitch_midi = 60, .velocity = 1, .hand = Hand::Left, .fret = 3}};
    score.controls = {ProgramChange{0, 0, 0, 25}, SustainPedal{1, 0.5, 0, 127, true}};
    EXPECT_EQ(json::compact(score),
              R"({"title":"A","composer":"","instrument":"piano","ppqn":1,)"
              R"("tempo_map":{"ppqn":1,"tempos":[{"tick":0,"us_per_quarter":500000,"time_ms":0.0}],)"
              R"("time_sigs":[{"tick":0,"numerator":4,"denominator":4}],"key_sigs":[]},"tracks":[],)"
              R"("notes":[{"id":0,"pitch_midi":60,"start_tick":0,"duration_ticks":0,"start_ms":0.0,)"
              R"("duration_ms":0.0,"velocity":1,"channel":0,"track_idx":0,"hand":"left","finger":null,)"
              R"("string_num":null,"fret":3,"dynamic_marking":null,"lyric":null}],)"
              R"("controls":[{"kind":"program_change","tick":0,"time_ms":0.0,"channel":0,"program":25},)"
              R"({"kind":"sustain_pedal","tick":1,"time_ms":0.5,"channel":0,"value":127,"down":true}],)"
              R"("measures":[],"tuning":{"id":"x","name":"X","open_midi":[40]},"duration_ms":0.0,)"
              R"("difficulty":{"tier":1,"label":"Beginner I","rating_mu":800.0,"notes_per_second":0.0,)"
              R"("sub_scores":{"rhythm":0.0,"polyphony":0.0,"ergonomics":0.0,"hand_independence":0.0}}})");
}

template <class T> std::string error(std::string_view text) {
    const auto value = json::parse<T>(text);
    return value ? "none" : value.error().text();
}

TEST(Score, JsonErrorsNameWhatIsWrong) {
    EXPECT_THAT(error<TimeSigEvent>("[0, 4]"), HasSubstr("struct TimeSigEvent with 3 elements"));
    EXPECT_THAT(error<ControlEvent>("3"), HasSubstr("internally tagged enum ControlEvent"));
    EXPECT_THAT(error<ControlEvent>(R"(["program_change", 0])"),
                HasSubstr("struct variant ControlEvent::ProgramChange with 4 elements"));
    EXPECT_THAT(error<HandAssignmentConfig>(R"({"split_midi": 60})"),
                HasSubstr("missing field `track_overrides`"));
    EXPECT_THAT(error<Hand>(R"("Left")"), HasSubstr("`left`, `right`, `unassigned`, `accompaniment`"));
}

TEST(Score, HandConfigurationIsKeyedByTrack) {
    const HandAssignmentConfig config{.split_midi = 55,
                                      .track_overrides = {{1, Hand::Left}, {10, Hand::Accompaniment}}};
    const std::string text = json::compact(config);
    EXPECT_EQ(text, R"({"split_midi":55,"track_overrides":{"1":"left","10":"accompaniment"}})");
    EXPECT_EQ(json::parse<HandAssignmentConfig>(text).value(), config);
}

} // namespace
} // namespace zorv

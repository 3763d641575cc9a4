#include "guitar/bass_pitch.hpp"
#include "guitar/listening.hpp"
#include "guitar/test_pluck.hpp"

#include <gmock/gmock.h>
#include <numbers>

namespace zorv {

using test::Stroke, test::StringSound, test::Touch, test::PlayedStep, test::listen;
using Kind = MatcherEvent::Kind;
using testing::ElementsAre, testing::IsEmpty;

namespace {

constexpr auto guitar = InstrumentKind::Guitar, bass = InstrumentKind::Bass;
constexpr f64 first_ms = 500, apart_ms = 350;

/// What a player does every 350 ms, and whether it is what the lesson expects.
struct Playing {
    const char* what;
    InstrumentKind instrument;
    std::vector<Stroke> strokes; // their times are counted from the step of the same place
    std::vector<std::vector<u8>> expected;
    std::vector<u64> taken;
};

std::vector<u64> taken(const std::vector<test::Heard>& all) {
    std::vector<u64> steps;
    for (const test::Heard& heard : all)
        if (heard.step) steps.push_back(*heard.step);
    return steps;
}

std::vector<u64> taken_steps(const Playing& playing, u32 seed) {
    std::vector<Stroke> strokes = playing.strokes;
    std::vector<PlayedStep> steps;
    for (std::size_t i = 0; i < strokes.size(); ++i)
        strokes[i].at_ms += first_ms + apart_ms * static_cast<f64>(i);
    for (const auto& pitches : playing.expected)
        steps.push_back({first_ms + apart_ms * static_cast<f64>(steps.size()), pitches});
    std::vector<u64> taken;
    const f64 length_ms = first_ms + apart_ms * static_cast<f64>(steps.size()) + 100;
    for (const auto& heard :
         listen({.instrument = playing.instrument, .seed = seed}, strokes, length_ms, steps)) {
        if (!heard.step) continue;
        taken.push_back(*heard.step);
        const f64 true_ms = steps[*heard.step].at_ms;
        EXPECT_NEAR(heard.event.onset_ms, true_ms, 15) << playing.what;
        EXPECT_LT(heard.at_ms - true_ms, 120) << playing.what;
    }
    return taken;
}

/// A string that a fingertip sets going without a click, and stops without one.
void add_soft_note(std::vector<f32>& samples, f64 at_ms, f64 until_ms, f64 hz, f64 dull = 1) {
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const f64 ms = 1000 * static_cast<f64>(i) / string_rate - at_ms, left_ms = until_ms - at_ms - ms;
        if (ms < 0) continue;
        const f64 level = 0.1 * std::min(ms / 8, 1.0) * std::exp(std::min(left_ms, 0.0) / 12);
        for (int h = 1; h * hz < 900; ++h)
            samples[i] += static_cast<f32>(level / std::pow(h, dull) *
                                           std::sin(2 * std::numbers::pi * h * hz * ms / 1000));
    }
}

} // namespace

TEST(StringMatcher, TakesWhatTheLessonExpectsAndNothingElse) {
    const Playing all[] = {
        {"a tune over ringing strings",
         guitar,
         {{0, 0, 40}, {0, 2, 52}, {0, 3, 57}, {0, 5, 64}},
         {{40}, {52}, {57}, {64}},
         {0, 1, 2, 3}},
        {"one note again and again",
         guitar,
         {{0, 1, 48}, {0, 1, 48}, {0, 1, 48}, {0, 1, 48}},
         {{48}, {48}, {48}, {48}},
         {0, 1, 2, 3}},
        {"hammered on, pulled off, damped",
         guitar,
         {{0, 2, 52}, {0, 2, 54, Touch::slur}, {0, 2, 52, Touch::slur}, {0, 1, 50, Touch::palm_mute}},
         {{52}, {54}, {52}, {50}},
         {0, 1, 2, 3}},
        {"wrong by a semitone or an octave",
         guitar,
         {{0, 0, 45}, {0, 2, 55}, {0, 3, 58}, {0, 5, 67}},
         {{46}, {43}, {70}, {66}},
         {}},
        {"a knock while the note rings on", guitar, {{0, 3, 60}, {0, 1, 47, Touch::dead}}, {{60}, {60}}, {0}},
        {"a bass line over ringing strings",
         bass,
         {{0, 0, 28}, {0, 1, 35}, {0, 2, 40}, {0, 0, 28}},
         {{28}, {35}, {40}, {28}},
         {0, 1, 2, 3}},
        {"an octave above what a bass lesson expects",
         bass,
         {{0, 1, 40}, {0, 2, 45}, {0, 3, 48}, {0, 2, 43}, {0, 3, 47}, {0, 2, 44}},
         {{28}, {33}, {36}, {31}, {35}, {32}},
         {}},
        {"wrong notes on a bass", bass, {{0, 0, 31}, {0, 1, 35}, {0, 2, 40}}, {{32}, {47}, {28}}, {}},
    };
    for (const Playing& playing : all)
        for (const u32 seed : {1, 2}) EXPECT_EQ(taken_steps(playing, seed), playing.taken) << playing.what;
}

// Besides what it takes: a wrong note is named once, and only when it is certain.
TEST(StringMatcher, NamesAWrongNoteOnlyWhenItIsCertain) {
    struct Case {
        const char* what;
        std::vector<u8> expected, named;
        Stroke stroke;
    };
    const Case cases[] = {
        {"a wrong note", {50}, {57}, {500, 3, 57}},
        {"the right one in another octave", {45}, {}, {500, 3, 57}},
        {"a string beside a chord", {48, 52, 55}, {}, {500, 3, 57}},
    };
    for (const auto& [what, expected, named, stroke] : cases) {
        std::vector<u8> heard;
        for (const auto& [event, at_ms, step] : listen({}, {stroke}, 1000, {{500, expected}}))
            if (event.kind == Kind::note_played)
                heard.insert(heard.end(), event.notes.begin(), event.notes.end());
        EXPECT_EQ(heard, named) << what;
    }
}

TEST(StringMatcher, HearsADoubleBassThroughTheThumpOfItsBody) {
    const StringSound double_bass{.instrument = bass, .thump_hz = 47};
    const std::vector<Stroke> strokes = {{500, 0, 28}, {900, 1, 33}, {1300, 1, 33}, {1700, 2, 41}};
    const std::vector<PlayedStep> right = {{500, {28}}, {900, {33}}, {1300, {33}}, {1700, {41}}},
                                  wrong = {{500, {40}}, {900, {34}}, {1300, {45}}, {1700, {36}}};
    EXPECT_THAT(taken(listen(double_bass, strokes, 2200, right)), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(taken(listen(double_bass, strokes, 2200, wrong)), IsEmpty());
}

TEST(StringMatcher, HearsQuickNotesOfALowStringThroughTheThumpOfAGuitar) {
    std::vector<Stroke> strokes;
    std::vector<PlayedStep> right, wrong;
    for (const f64 at_ms : {500, 670, 840, 1010}) {
        strokes.push_back({at_ms, 0, 40});
        right.push_back({at_ms, {40}});
        wrong.push_back({at_ms, {static_cast<u8>(strokes.size() % 2 ? 41 : 52)}});
    }
    const StringSound guitar_body{.thump_hz = 72};
    EXPECT_THAT(taken(listen(guitar_body, strokes, 1400, right)), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(taken(listen(guitar_body, strokes, 1400, wrong)), IsEmpty());
}

TEST(StringMatcher, HearsALowStringPickedAgainAtOnceButNoHighNoteInItsPlace) {
    for (const u8 pitch : {40, 68, 74})
        for (u32 seed = 1; seed < 7; ++seed) {
            const std::vector<Stroke> strokes = {{500, 0, 40}, {650, pitch == 40 ? 0u : 4u, pitch}};
            EXPECT_EQ(taken(listen({.seed = seed}, strokes, 850, {{500, {40}}, {650, {40}}})).size(),
                      pitch == 40 ? 2u : 1u)
                << int{pitch};
        }
}

TEST(StringMatcher, HearsABassThatIsStruckWithoutAClick) {
    constexpr u8 notes[] = {33, 40, 43, 40, 33, 38, 33};
    std::vector<f32> samples(144000);
    std::mt19937 random(1);
    for (f32& sample : samples) sample = std::uniform_real_distribution(-1e-3f, 1e-3f)(random);
    std::vector<PlayedStep> steps;
    for (const u8 note : notes) {
        const f64 at_ms = 500 + 300 * static_cast<f64>(steps.size());
        add_soft_note(samples, at_ms, at_ms + 310, midi_to_frequency(note));
        steps.push_back({at_ms, {note}});
    }
    EXPECT_THAT(taken(listen(samples, bass, steps)), ElementsAre(0, 1, 2, 3, 4, 5, 6));
}

TEST(StringMatcher, TakesNoOctaveOfABassThatIsOutOfTune) {
    for (const u8 note : {54, 55}) {
        std::vector<f32> samples(48000);
        add_soft_note(samples, 500, 1300, midi_to_frequency(note + 0.08), 0);
        for (const int below : {12, 19})
            EXPECT_THAT(taken(listen(samples, bass, {{500, {static_cast<u8>(note - below)}}})), IsEmpty())
                << int{note} << " is heard as " << below << " below";
    }
}

TEST(BassPitch, IsNoOctaveBelowWhatSounds) {
    constexpr f64 rate = 3000;
    for (u8 note = 28; note <= 60; ++note) {
        std::vector<f64> samples(390);
        for (std::size_t i = 0; i < samples.size(); ++i)
            for (int h = 1; h * midi_to_frequency(note) < 900; ++h)
                samples[i] +=
                    std::sin(2 * std::numbers::pi * h * midi_to_frequency(note) * static_cast<f64>(i) / rate);
        const auto pitch = bass_pitch(samples, rate, 38);
        ASSERT_TRUE(pitch) << int{note};
        EXPECT_EQ(pitch->midi_note, note);
    }
}

TEST(StringMatcher, TakesAStrummedChordButNotAnother) {
    std::vector<Stroke> strokes;
    const std::vector<u8> c_major = {48, 52, 55, 60, 64}, a_minor = {45, 52, 57, 60, 64};
    for (std::size_t i = 0; i < c_major.size(); ++i)
        for (const f64 at_ms : {500, 1100})
            strokes.push_back({at_ms + 9.0 * static_cast<f64>(i), i + 1, c_major[i]});
    const auto heard = listen({}, strokes, 1600, {{500, c_major}, {1100, a_minor}});
    ASSERT_EQ(std::ranges::count(heard, Kind::target_played, [](const auto& h) { return h.event.kind; }), 1);
    EXPECT_EQ(heard.front().step, 0u);
    EXPECT_NEAR(heard.front().event.onset_ms, 500, 15);
}

TEST(StringMatcher, WaitsForTheThirdOfASlowStrum) {
    const std::vector<u8> e_major = {40, 47, 52, 56, 59, 64}, e_minor = {40, 47, 52, 55, 59, 64};
    for (const f64 apart_ms : {9, 45})
        for (const auto& [played, other] : {std::pair(e_major, e_minor), std::pair(e_minor, e_major)}) {
            std::vector<Stroke> strokes;
            for (std::size_t i = 0; i < played.size(); ++i)
                strokes.push_back({500 + apart_ms * static_cast<f64>(i), i, played[i]});
            const auto heard = listen({}, strokes, 1100, {{500, played}, {1000, {45}}});
            ASSERT_EQ(heard.size(), 1u) << apart_ms << ": its last strings are no notes of their own";
            EXPECT_EQ(heard[0].step, 0u);
            EXPECT_NEAR(heard[0].event.onset_ms, 500, 15);
            EXPECT_THAT(taken(listen({}, strokes, 1100, {{500, other}})), IsEmpty()) << apart_ms;
        }
}

TEST(StringMatcher, HearsASoftFingerBesideAPartialOfALowerStringThatRingsOn) {
    const std::vector<u8> a_minor = {45, 52, 57, 60, 64}, a_major = {45, 52, 57, 61, 64};
    for (const auto& played : {a_minor, a_major}) {
        std::vector<Stroke> strokes = {{500, 0, 40}};
        for (std::size_t i = 0; i < played.size(); ++i)
            strokes.push_back(
                {900 + 9.0 * static_cast<f64>(i), i + 1, played[i], Touch::pluck, i == 3 ? 0.2 : 0.6});
        EXPECT_EQ(taken(listen({}, strokes, 1400, {{500, {40}}, {900, a_minor}})).size(),
                  played == a_minor ? 2u : 1u);
    }
}

TEST(StringMatcher, TakesNoQuickPicksBeforeAStrumForItsFirstStrings) {
    const std::vector<u8> c5 = {48, 55, 60};
    std::vector<Stroke> strokes = {{500, 0, 40}, {625, 0, 40}, {750, 0, 40}};
    for (std::size_t i = 0; i < c5.size(); ++i)
        strokes.push_back({875 + 12.0 * static_cast<f64>(i), i + 1, c5[i]});
    const auto heard =
        listen({.acoustic = true}, strokes, 1400, {{500, {40}}, {625, {40}}, {750, {40}}, {875, c5}});
    ASSERT_EQ(heard.back().step, 3u);
    EXPECT_NEAR(heard.back().event.onset_ms, 875, 75);
}

TEST(StringMatcher, CountsAStrumFromItsFirstStringWhenOneIsHardlyTouched) {
    const std::vector<u8> b_minor = {47, 54, 59, 62, 66};
    std::vector<Stroke> strokes;
    for (std::size_t i = 0; i < b_minor.size(); ++i)
        strokes.push_back({500 + 60.0 * static_cast<f64>(i), 5 - i, b_minor[b_minor.size() - 1 - i],
                           Touch::pluck, i == 2 ? 0.03 : 0.6});
    const auto heard = listen({}, strokes, 1200, {{500, b_minor}});
    ASSERT_EQ(taken(heard), std::vector<u64>{0});
    EXPECT_NEAR(heard.front().event.onset_ms, 500, 15);
}

TEST(StringMatcher, TakesAnyStrokeForAScratch) {
    std::vector<Stroke> strokes;
    for (const f64 at_ms : {500, 800})
        for (std::size_t i = 1; i < 5; ++i)
            strokes.push_back({at_ms + 6.0 * static_cast<f64>(i), i, 50, Touch::dead});
    const std::vector<PlayedStep> steps = {{500, {45, 52, 57}, true}, {800, {45, 52, 57}, true}};
    EXPECT_THAT(taken(listen({}, strokes, 1200, steps)), ElementsAre(0, 1));
}

TEST(StringMatcher, HearsTheLowestStringsOfABassByAllTheirPartials) {
    for (const u8 note : {30, 33, 36, 40}) {
        std::vector<f32> samples(24000);
        const auto pluck = render_test_pluck(midi_to_frequency(note), 0.45, string_rate, 0.72f, note);
        samples.insert(samples.end(), pluck.begin(), pluck.end());
        EXPECT_THAT(taken(listen(samples, bass, {{500, {note}}})), ElementsAre(0)) << int{note};
    }
}

TEST(StringMatcher, TakesNoOtherNoteFromABassWithoutNoise) {
    std::vector<f32> samples(24000);
    for (const auto& [note, seconds] : {std::pair(36, 1.0), {47, 0.3}, {40, 1.0}}) {
        const auto pluck = render_test_pluck(midi_to_frequency(note), seconds, string_rate, 0.72f, 1);
        samples.insert(samples.end(), pluck.begin(), pluck.end());
        samples.resize(samples.size() + 1200);
    }
    EXPECT_THAT(taken(listen(samples, bass, {{1900, {30}}})), IsEmpty());
}

TEST(StringMatcher, HearsAGuitarWithoutItsLowestFundamentals) {
    const test::StringSound thin{.thin_below_hz = 260};
    const std::vector<u8> g_major = {43, 47, 50, 55, 59, 67};
    std::vector<Stroke> strum, tune;
    for (std::size_t i = 0; i < g_major.size(); ++i)
        strum.push_back({500 + 9.0 * static_cast<f64>(i), i, g_major[i]});
    EXPECT_EQ(listen(thin, strum, 900, {{500, g_major}}).size(), 1u);

    std::vector<PlayedStep> octave_above;
    for (const auto& [string, pitch] : {std::pair{1, 45}, {0, 43}, {1, 47}, {2, 50}, {0, 40}, {2, 52}}) {
        const f64 at_ms = 500 + 400.0 * static_cast<f64>(tune.size());
        tune.push_back({at_ms, static_cast<std::size_t>(string), static_cast<u8>(pitch)});
        octave_above.push_back({at_ms, {static_cast<u8>(pitch + 12)}});
    }
    for (const auto& heard : listen(thin, tune, 3000, octave_above)) EXPECT_FALSE(heard.step) << heard.at_ms;
    std::vector<u8> named;
    for (const auto& heard : listen(thin, tune, 3000))
        if (heard.event.kind == Kind::note_played) named.push_back(heard.event.notes[0]);
    EXPECT_THAT(named, ElementsAre(45, 43, 47, 50, 40, 52));
}

TEST(StringMatcher, HearsASoftThumbUnderARingingChord) {
    std::vector<f32> samples(72'000);
    const auto sound = [&](u8 pitch, int partials, f64 from_ms, f64 rises_ms, f64 level) {
        for (auto n = static_cast<std::size_t>(from_ms * string_rate / 1000); n < samples.size(); ++n) {
            const f64 seconds = static_cast<f64>(n) / string_rate, since_ms = 1000 * seconds - from_ms;
            for (int h = 1; h <= partials; ++h)
                samples[n] += static_cast<f32>(
                    level / h * (1 - std::exp(-since_ms / rises_ms)) * std::exp(-since_ms / 2000) *
                    std::sin(2 * std::numbers::pi * midi_to_frequency(pitch) * h * seconds));
        }
    };
    for (const u8 pitch : {52, 55, 60, 64, 67}) sound(pitch, 20, 300, 0.5, 0.03);
    const std::vector<PlayedStep> steps = {{1000, {43}}};
    EXPECT_THAT(taken(listen(samples, guitar, steps)), IsEmpty());
    sound(43, 4, 1000, 8, 0.04);
    EXPECT_THAT(taken(listen(samples, guitar, steps)), ElementsAre(0));
}

TEST(StringMatcher, NamesFreePlayingAndTellsWhenItEnds) {
    const std::vector<Stroke> strokes = {{500, 5, 64},
                                         {900, 4, 59},
                                         {1300, 5, 0, Touch::stop},
                                         {1300, 4, 0, Touch::stop},
                                         {1700, 1, 48, Touch::dead}};
    std::vector<std::pair<Kind, std::vector<u8>>> events;
    for (const auto& heard : listen({}, strokes, 2300)) {
        events.emplace_back(heard.event.kind, heard.event.notes);
        if (heard.event.kind == Kind::release) {
            EXPECT_NEAR(heard.event.onset_ms, 1300, 35);
        }
    }
    EXPECT_THAT(events, ElementsAre(std::pair(Kind::note_played, std::vector<u8>{64}),
                                    std::pair(Kind::note_played, std::vector<u8>{59}),
                                    std::pair(Kind::release, std::vector<u8>{}),
                                    std::pair(Kind::muted, std::vector<u8>{})));

    const auto noisy = listen({.noise_db = -45}, {{500, 3, 57}, {1100, 3, 0, Touch::stop}}, 1600);
    ASSERT_EQ(noisy.size(), 2u);
    EXPECT_EQ(noisy[1].event.kind, Kind::release) << "although the room is louder than the gate";
}

TEST(StringMatcher, HoldsANoteThatDiesAwayUntilItIsStopped) {
    constexpr f64 stopped_s = 2.5;
    std::vector<f32> samples(168'000);
    for (std::size_t i = 24'000; i < samples.size(); ++i) {
        const f64 seconds = static_cast<f64>(i - 24'000) / string_rate;
        f64 level = 0.15 * (0.9 * std::exp(-6 * seconds) + 0.1 * std::exp(-seconds)); // bright, then soft
        if (seconds > stopped_s) level *= std::exp(-60 * (seconds - stopped_s));
        for (int h = 1; h <= 8; ++h)
            samples[i] += static_cast<f32>(
                level / h * std::sin(2 * std::numbers::pi * h * midi_to_frequency(60) * seconds));
    }
    const auto heard = listen(samples, guitar, {});
    ASSERT_EQ(heard.size(), 2u);
    EXPECT_EQ(heard[1].event.kind, Kind::release);
    EXPECT_NEAR(heard[1].event.onset_ms, 500 + 1000 * stopped_s, 60);
}

TEST(StringMatcher, NamesANoteOnceHoweverItVibrates) {
    std::vector<f32> samples(72'000);
    f64 angle = 0;
    for (std::size_t i = 24'000; i < samples.size(); ++i) {
        const f64 seconds = static_cast<f64>(i - 24'000) / string_rate;
        const f64 cents = 35 * std::sin(2 * std::numbers::pi * 5.5 * std::max(seconds - 0.15, 0.0));
        angle += 2 * std::numbers::pi * midi_to_frequency(60 + cents / 100) / string_rate;
        for (int h = 1; h <= 12; ++h)
            samples[i] +=
                static_cast<f32>(0.15 / h * std::exp(-seconds * (1 + 0.3 * h)) * std::sin(h * angle));
    }
    const auto vibrato = listen(samples, guitar, {});
    ASSERT_EQ(vibrato.size(), 1u);
    EXPECT_THAT(vibrato[0].event.notes, ElementsAre(60));
    EXPECT_EQ(listen({}, {{500, 1, 48}, {900, 1, 48}, {1300, 1, 48}}, 1700).size(), 3u) << "struck again";
}

// What a learner would take for deafness or unfairness: each row is one promise about a step and its
// stroke.
TEST(StringMatcher, ReportsEachStrokeOnceAndForItsOwnStep) {
    struct Case {
        const char* what;
        std::vector<Stroke> strokes;
        std::vector<PlayedStep> steps;
        std::vector<std::pair<Kind, u8>> reported;
    };
    const auto taken = Kind::target_played, named = Kind::note_played;
    const Case cases[] = {
        {"long before its step", {{560, 3, 57}}, {{500, {48, 52, 55}}, {900, {57}}}, {}},
        {"sixteenths on one string",
         {{500, 3, 57}, {650, 3, 57}, {800, 3, 57}},
         {{500, {57}}, {650, {57}}, {800, {57}}},
         {{taken, 57}, {taken, 57}, {taken, 57}}},
        {"a wrong note that rings into the next step",
         {{500, 3, 57}},
         {{500, {50}}, {900, {57}}},
         {{named, 57}}},
        {"the next step's note while this one is open", {{500, 3, 57}}, {{500, {50}}, {640, {57}}}, {}},
        {"a right note that rings on", {{500, 3, 57}}, {{500, {57}}, {900, {57}}}, {{taken, 57}}},
        {"a string that is heard again when another one is damped",
         {{500, 3, 57}, {850, 5, 67}, {1150, 5, 67, Touch::stop}},
         {{500, {57}}, {850, {67}}, {1250, {57}}},
         {{taken, 57}, {taken, 67}}},
    };
    for (const Case& c : cases) {
        std::vector<std::pair<Kind, u8>> reported;
        for (const auto& heard : listen({}, c.strokes, 1500, c.steps))
            if (!heard.event.notes.empty()) reported.emplace_back(heard.event.kind, heard.event.notes[0]);
        EXPECT_EQ(reported, c.reported) << c.what;
    }
}

TEST(StringMatcher, KeepsItsSettingsWhenTheInstrumentChanges) {
    struct Case {
        Forgiveness forgiveness;
        f64 gate_db;
        bool takes; // a guitar that is a quarter tone out of tune
    };
    std::vector<f32> samples = render_test_pluck(midi_to_frequency(57.5), 0.4, string_rate, 0.5F, 1);
    samples.insert(samples.begin(), 24'000, 0);
    const ChordTarget target{0, {57}, 0};
    for (const auto& [forgiveness, gate_db, takes] : {Case{Forgiveness::Relaxed, -52, true},
                                                      {Forgiveness::Standard, -52, false},
                                                      {Forgiveness::Relaxed, 0, false}}) {
        GuitarDsp analyser;
        StringMatcher matcher;
        matcher.set_forgiveness(forgiveness);
        matcher.set_gate_db(gate_db);
        matcher.set_instrument(bass, default_tuning(bass));
        matcher.set_instrument(guitar, default_tuning(guitar));
        bool is_taken = false;
        for (std::size_t i = 0; i + string_hop <= samples.size(); i += string_hop)
            for (const auto& event :
                 matcher.evaluate(analyser.analyse(std::span<const f32, string_hop>(&samples[i], string_hop)),
                                  {&target, 1}))
                is_taken |= event.kind == Kind::target_played;
        EXPECT_EQ(is_taken, takes) << json::name(forgiveness) << ", gate " << gate_db;
    }
}

TEST(StringMatcher, TakesNoOctaveThatOutlivesItsStringForASlur) {
    std::vector<f32> samples(72'000);
    for (std::size_t i = 24'000; i < samples.size(); ++i) {
        const f64 seconds = static_cast<f64>(i - 24'000) / string_rate;
        const f64 angle = 2 * std::numbers::pi * midi_to_frequency(45) * seconds;
        for (int h = 1; h <= 12; ++h) {
            const f64 fall = (1 + 0.2 * h) * seconds + (h % 2 ? 30 * std::max(seconds - 0.3, 0.0) : 0);
            samples[i] += static_cast<f32>(0.15 / h * std::exp(-fall) * std::sin(h * angle));
        }
    }
    EXPECT_THAT(taken(listen(samples, guitar, {{500, {45}}, {950, {57}}})), ElementsAre(0));
}

TEST(StringMatcher, HearsNothingInHumAndNoise) {
    EXPECT_THAT(listen({.hum_db = -50, .noise_db = -60}, {}, 1500), IsEmpty());
}

} // namespace zorv

/*
 * Checks the path from a request to a played accompaniment: the request is validated, laid out as
 * bars, beats, chords and the learner's key ranges, then rendered as events. Most tests change one
 * part of a common request and look at the notes of one instrument, found by its channel or by the
 * channel's name. Ticks run at 480 to the quarter note, so a 4/4 bar has 1920. Rendered notes may
 * come slightly before their beat, so the tests add a small margin before they assign a note to a
 * bar.
 */
#include "band/chords.hpp"
#include "band/plan.hpp"
#include "band/render.hpp"
#include "band/voicing.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <set>

using namespace zorv;
using namespace zorv::band;
using testing::ElementsAre;

// Spaces the chords evenly, by default one to a 4/4 bar: the third symbol starts at 2 * 1920 =
// 3840. The symbols must be readable, since the result is used unchecked.
static std::vector<BandChord> chords(std::initializer_list<const char*> symbols, u64 length = 1920) {
    std::vector<BandChord> list;
    for (const char* symbol : symbols) {
        list.push_back(*parse_chord_symbol_with_bass(symbol));
        list.back().tick = (list.size() - 1) * length;
    }
    return list;
}

// A valid request that the tests alter: one C chord from tick 0 and seven channels that leave out
// 9, the drum channel. The bass tests below find their line on channels[0].
static BandRequest request(std::string style = "anthem", u64 bars = 4) {
    BandRequest request;
    request.style_id = std::move(style);
    request.chords = chords({"C"});
    request.channels = {2, 3, 4, 5, 6, 7, 8};
    request.length = bars * 1920;
    return request;
}

TEST(BandPlan, RefusesWhatItCannotPlay) {
    using Change = void (*)(BandRequest&);
    const std::pair<Change, const char*> cases[] = {
        {[](auto& r) { r.ppqn = 23; }, "ppqn must be 24-10000"},
        {[](auto& r) { r.length = 38'400'001; }, "the score is too long"},
        {[](auto& r) { r.pickup = r.length + 1; }, "the pickup is longer than the score"},
        {[](auto& r) {
             // Two faults at once: the groups 3 + 3 do not make 7, and the second metre is 3/1.
             // The expected message shows that the metres themselves are judged before the groups.
             r.metres = {{{3, 3}, 0, 7, 8}, {{}, 960, 3, 1}};
         },
         "unsupported metre"},
        {[](auto& r) {
             // 0 + 7 does equal the numerator, so this pins down that an empty group is refused
             // too, under the same message.
             r.metres = {{{0, 7}, 0, 7, 8}};
         },
         "metre groups must add up to the numerator"},
        {[](auto& r) {
             r.tempo = {{0, 5}};
         },
         "tempo out of range"},
        {[](auto& r) {
             // NaN makes every comparison false. A check for "too low or too high" would let it
             // through, so the range must be tested by what it admits.
             r.tempo = {{0, std::nan("")}};
         },
         "tempo out of range"},
        {[](auto& r) {
             // Both chords start at tick 0. For chords sorted means strictly rising, whereas the
             // two tempos at tick 0 further down are accepted.
             r.chords = {{0, 0}, {0, 5}};
         },
         "chords, sections, metres, tempo and player notes must be sorted"},
        {[](auto& r) {
             r.chords = {{0, 0, {}, 12}};
         },
         "chord roots are pitch classes 0-11"},
        {[](auto& r) {
             r.channels = {2, 9};
         },
         "channels must be 0-15 without 9"},
        {[](auto& r) { r.chords.clear(); }, "this style needs chords"},
    };
    // Each change works on a new valid request, so no fault can hide behind that of an earlier
    // case.
    for (const auto& [change, message] : cases) {
        BandRequest wrong = request();
        change(wrong);
        const auto plan = plan_band(wrong);
        ASSERT_FALSE(plan) << message;
        EXPECT_EQ(plan.error().text(), std::string("invalid band request: ") + message);
    }
    EXPECT_EQ(plan_band(request("nosuchstyle")).error().text(), "unknown backing style 'nosuchstyle'");
    // Whether chords are needed depends on the style: one with drums alone is planned without
    // them. The tempos lie just inside the limits, as 5 itself is refused above.
    BandRequest drums = request("drumsonly");
    drums.chords.clear();
    drums.tempo = {{0, 5.01}, {0, 999.9}};
    EXPECT_TRUE(plan_band(drums));
}

// An eighth is 240 ticks here. Without groups, 7/8 falls into 2 + 2 + 3 eighths, so 480, 480 and
// 720, and the group of three is marked compound. 2/2 is still counted in quarters, and a lone
// eighth forms a compound beat of its own.
TEST(BandPlan, LaysBarsAndBeats) {
    const auto beats = [](BandMetre metre) {
        std::string text;
        for (const PlanBeat& beat : beats_of_bar(480, metre))
            text += std::to_string(beat.length) + (beat.compound ? "c " : " ");
        return text;
    };
    EXPECT_EQ(beats({{}, 0, 7, 8}), "480 480 720c ");
    EXPECT_EQ(beats({{3, 2, 2}, 0, 7, 8}), "720c 480 480 ");
    EXPECT_EQ(beats({{}, 0, 2, 2}), "480 480 480 480 ");
    EXPECT_EQ(beats({{}, 0, 12, 8}), "720c 720c 720c 720c ");
    EXPECT_EQ(beats({{}, 0, 4, 8}), "480 480 ");
    EXPECT_EQ(beats({{}, 0, 1, 8}), "240c ");

    BandRequest changing = request();
    changing.pickup = 480;
    // The change at 1500 cuts the first bar short: it begins after the pickup at 480 and has 1020
    // ticks, thus beats of 480, 480 and 60. The 3/4 bars then follow every 1440. The last begins
    // at 7260 and is cut at the end of the score, 7680, which leaves 420 for its only beat.
    changing.metres = {{{}, 0, 4, 4}, {{}, 1500, 3, 4}};
    const auto plan = plan_band(changing);
    std::vector<u64> starts, last_beats;
    for (const PlanBar& bar : plan->bars) {
        starts.push_back(bar.start);
        last_beats.push_back(bar.beats.back().length);
    }
    EXPECT_THAT(starts, ElementsAre(480, 1500, 2940, 4380, 5820, 7260));
    EXPECT_THAT(last_beats, ElementsAre(60, 480, 480, 480, 480, 420));
}

// Each bar is written as its density and one mark, the first that applies: "!" for a stop, "." for
// the ending, nothing for the start of a section, "-" for the rest. Sixteen bars thus read as
// sections of 2, 2, 8 and 4 bars, eight as 2, 4 and 2, while seven are too few and stay one
// section.
TEST(BandPlan, AFullArrangementHasAForm) {
    const auto form = [](u64 bars) {
        BandRequest full = request("anthemfull", bars);
        full.density = 4;
        const auto plan = plan_band(full);
        std::string text;
        for (const PlanBar& bar : plan->bars)
            text += std::to_string(bar.density) + (bar.stop            ? "!"
                                                   : bar.ending        ? "."
                                                   : bar.section_start ? ""
                                                                       : "-");
        return text;
    };
    EXPECT_EQ(form(16), "24-33-44-4-4-4-4-4-4!44-4-4.");
    EXPECT_EQ(form(8), "33-44-4-4!44.");
    EXPECT_EQ(form(7), "44-4-4-4-4-4.");
}

TEST(BandPlan, HearsHarmonyAndLearner) {
    const auto key = [](std::initializer_list<const char*> symbols) { return estimate_key(chords(symbols)); };
    EXPECT_EQ(key({"C", "F", "G", "C"}), (BandKey{false, 0}));
    EXPECT_EQ(key({"Am", "Dm", "E", "Am"}), (BandKey{true, 9}));
    // Without chords there is nothing to estimate, and the default key comes back.
    EXPECT_EQ(key({}), BandKey{});

    BandRequest r = request("anthem", 6);
    // Equal neighbours merge, so both pairs of C and F count once, but G/B and G stay apart
    // because their basses differ. The Bb would start at 6 * 1920, where the score ends, and is
    // dropped.
    r.chords = chords({"C", "C", "G/B", "G", "F", "F", "Bb"});
    // Start, length and key. The second note sounds from 100 to 4100 and so reaches past 3840 into
    // the second chord, which is why 72 appears in the ranges of both.
    r.player_notes = {{0, 100, 48},   {100, 4000, 72}, {1920, 1920, 64}, {3840, 10, 48},
                      {5760, 10, 60}, {5760, 10, 62},  {5770, 10, 90},   {7700, 1, 10}};
    const auto plan = plan_band(r);
    ASSERT_EQ(plan->chords.size(), 4u); // C G/B G F
    const auto ranges = [&](std::size_t chord) {
        std::string text;
        for (const auto& [low, high] : plan->player_ranges[chord]) text += fmt::format("{}-{} ", low, high);
        return text;
    };
    // Keys that lie near each other share a range: 64 and 72, 8 apart, are joined, whereas 48 and
    // 64, 16 apart, are not.
    EXPECT_EQ(ranges(0), "48-48 64-72 ");
    EXPECT_EQ(ranges(1), "48-48 72-72 ");
    EXPECT_EQ(ranges(2), "60-62 90-90 ");
    EXPECT_EQ(ranges(3), "10-10 ");
}

TEST(Band, StrikesTheLastChordTogether) {
    for (const char* style : {"anthem", "punk", "poppad", "jazz"}) { // ring, button, fade, tag
        BandRequest ending = request(style);
        ending.chords = chords({"C", "F", "C", "G", "C"});
        // The chord moves from 7680, the end of the score, to 6720. A key of pitch class 0 within
        // 30 ticks of there belongs to this C, as the G before it contains none.
        ending.chords.back().tick = 3 * 1920 + 960; // within the last bar
        const auto band = render_band(ending);
        EXPECT_TRUE(std::ranges::any_of(band->events, [&](const BandEvent& event) {
            return event.channel != 9 && event.key % 12 == 0 && event.tick + 30 > 6720 && event.tick < 6750;
        })) << style;
    }
}

// Swing is given as a percentage, where 50 means even eighths. Only then must the band keep silent
// between the beats; with 66 or no setting it plays there.
TEST(Band, LeavesOffBeatsToALearnerWhoPlaysThemEvenly) {
    const auto off_beats = [](std::optional<f32> swing) {
        BandRequest shuffle = request("shuffle");
        shuffle.swing_percent = swing;
        shuffle.density = 1;
        const auto band = render_band(shuffle);
        return std::ranges::count_if(band->events, [](const BandEvent& event) {
            const u64 place = event.tick % 480;
            // Only the first bar counts, and only what lies more than 60 ticks from a beat on
            // either side. A slightly early or late note on the beat is thus not taken for an
            // off-beat.
            return event.tick < 1900 && place > 60 && place < 420;
        });
    };
    EXPECT_GT(off_beats({}), 0);
    EXPECT_GT(off_beats(66.f), 0);
    EXPECT_EQ(off_beats(50.f), 0);
}

// The learner holds F through the second bar. E lies a semitone below and must go, while G may
// stay. The first bar, where nothing is held, proves that the E is normally played.
TEST(Band, LeavesOutWhatRubsAgainstALongNote) {
    BandRequest strummed = request("campfolk");
    strummed.player_notes = {{1920, 1920, 65}}; // an F over C major
    const auto band = render_band(strummed);
    const auto strokes = [&](u64 bar, int pitch_class) {
        return std::ranges::count_if(band->events, [&](const BandEvent& event) {
            // Keys below 48 are left to the bass, whose notes are not part of the strummed chord.
            const bool is_chord = event.channel != 9 && event.key >= 48;
            return is_chord && event.key % 12 == pitch_class && (event.tick + 30) / 1920 == bar;
        });
    };
    EXPECT_GT(strokes(0, 4), 0);
    EXPECT_EQ(strokes(1, 4), 0);
    EXPECT_GT(strokes(1, 7), 0);
}

TEST(Band, ChopsInItsOwnRangeBesideTwoBusyHands) {
    BandRequest ska = request("skaband", 8);
    ska.chords = chords({"G", "D7", "G", "C", "G", "D7", "G", "G"});
    // On every beat the learner holds 59 and 62 and alternates above them between 76 and 67, so
    // both hands leave little room.
    for (u64 tick = 0; tick < ska.length; tick += 480) {
        for (const u8 key : {59, 62}) ska.player_notes.push_back({tick, 400, key});
        ska.player_notes.push_back({tick, 400, static_cast<u8>(tick % 960 == 0 ? 76 : 67)});
    }
    const auto band = render_band(ska);
    int chops = 0;
    for (const BandEvent& event : band->events) {
        if (band->channels[event.channel_index].name != "clean_gtr") continue;
        ++chops;
        EXPECT_LE(event.key, 76) << event.tick;
        EXPECT_THAT(event.key, testing::Not(testing::AnyOf(59, 62, 67, 76))) << event.tick;
    }
    // Without this count the checks in the loop would also pass for a guitar that never plays.
    EXPECT_GT(chops, 40);
}

// The learner moves from 60 to 67 after eight bars. The keys of the muted guitar are gathered for
// each half and must not follow that move.
TEST(Band, StaysInItsPlaceWhenTheGrooveChanges) {
    BandRequest reggae = request("reggaeband", 16);
    for (u64 bar = 0; bar < 16; ++bar)
        reggae.player_notes.push_back({bar * 1920, 400, static_cast<u8>(bar < 8 ? 60 : 67)});
    const auto band = render_band(reggae);
    std::array<std::set<u8>, 2> keys;
    for (const BandEvent& event : band->events)
        if (band->channels[event.channel_index].name == "muted_gtr")
            keys[(event.tick + 30) / (8 * 1920)].insert(event.key);
    // Two empty sets would be equal as well, so the first must hold something.
    EXPECT_FALSE(keys[0].empty());
    EXPECT_EQ(keys[0], keys[1]);
}

// A single E5 lasts throughout, and the learner joins with a long E only in bars 8 to 15, counted
// from 0. Exactly one key proves both that the timpani play and that they do not change octave.
TEST(Band, DronesStayInOneOctaveWhenTheGrooveChanges) {
    BandRequest storm = request("stormpad", 17);
    storm.chords = chords({"E5"});
    for (u64 bar = 8; bar < 16; ++bar) storm.player_notes.push_back({bar * 1920, 1900, 52});
    const auto band = render_band(storm);
    std::set<u8> keys;
    for (const BandEvent& event : band->events)
        if (band->channels[event.channel_index].name == "timpani") keys.insert(event.key);
    EXPECT_EQ(keys.size(), 1u);
}

// In 3/4 a bar has 1440 ticks, so the fifth and last starts at 5760. Three harpsichord notes from
// there on are the whole closing triad.
TEST(Band, EndsInFullAfterABrokenChord) {
    BandRequest baroque = request("continuo");
    baroque.metres = {{{}, 0, 3, 4}};
    baroque.length = 5 * 1440;
    baroque.chords = chords({"Dm", "A7", "Dm", "C", "Dm"}, 1440);
    const auto band = render_band(baroque);
    const auto last = std::ranges::count_if(band->events, [&](const BandEvent& event) {
        return band->channels[event.channel_index].name == "harpsichord" && event.tick + 30 > 4 * 1440;
    });
    EXPECT_EQ(last, 3);
}

TEST(Riff, AnswersInWholeFigures) {
    const auto brass = [](auto is_played) { // the bars in which it plays, and how much
        BandRequest ska = request("skaband", 9);
        ska.density = 2;
        for (u64 beat = 0; beat < 36; ++beat) {
            if (is_played(beat))
                ska.player_notes.push_back({beat * 480, 400, static_cast<u8>(64 + beat % 5)});
            // These two keys are struck on every half beat whatever is_played says, so the brass
            // always hears an accompanying chord and reacts only to the gaps in the notes on the
            // beat.
            for (const u8 key : {60, 64}) ska.player_notes.push_back({beat * 480 + 240, 200, key});
        }
        const auto band = render_band(ska);
        std::map<u64, int> bars;
        for (const BandEvent& event : band->events)
            if (band->channels[event.channel_index].name == "brass") ++bars[(event.tick + 30) / 1920];
        return bars;
    };
    using testing::Pair;
    EXPECT_THAT(brass([](u64) { return true; }), ElementsAre()) << "no single notes";
    // Beats 13 to 15 of each 16 are free, which falls in bars 3 and 7 counted from 0. The brass
    // fills both with a whole figure of four notes and stays out of the others, which then have no
    // entry in the map.
    EXPECT_THAT(brass([](u64 beat) { return beat % 16 < 13; }), ElementsAre(Pair(3, 4), Pair(7, 4)))
        << "a chord struck again leaves room at the end of a phrase";
}

TEST(Bass, GivesWayToALongNoteThatItWouldClashWith) {
    const auto line = [](const char* chord, std::vector<PlayerNote> learner) {
        BandRequest boogie = request("boogietrain"); // C E G A C A G E
        boogie.chords = chords({chord});
        boogie.player_notes = std::move(learner);
        const auto band = render_band(boogie);
        std::vector<int> keys;
        for (const BandEvent& event : band->events)
            if (event.channel == boogie.channels[0] && event.tick < 1900) keys.push_back(event.key - 36);
        return keys;
    };
    // The plain line is 0 4 7 9 12 9 7 4. The held 68 lies a semitone above the G, so the third
    // note becomes 4; the held 65 does the same to the E, so the last becomes 7.
    EXPECT_THAT(line("C", {{480, 480, 68}, {1440, 480, 65}}), ElementsAre(0, 4, 4, 9, 12, 9, 7, 7));
    // The learner's B flat is the seventh of the chord, so the sixth, 9, gives way to 10 on both
    // the way up and the way down.
    EXPECT_THAT(line("C7", {{0, 1920, 70}}), ElementsAre(0, 4, 7, 10, 12, 10, 7, 4)) << "up to the seventh";
}

TEST(Bass, PlaysABoogieInOneLine) {
    const BandRequest boogie = request("boogietrain");
    std::vector<int> line; // of the first bar, up and down
    const auto band = render_band(boogie);
    for (const BandEvent& event : band->events)
        if (event.channel == boogie.channels[0] && event.tick < 1900) line.push_back(event.key - 36);
    EXPECT_THAT(line, ElementsAre(0, 4, 7, 9, 12, 9, 7, 4));
}

TEST(Bass, StaysOnARepeatedNote) {
    BandRequest bossa = request("bossaband"); // 1- -5 5- -1
    bossa.density = 1;
    std::vector<int> line;
    const auto band = render_band(bossa);
    for (const BandEvent& event : band->events)
        if (event.channel == bossa.channels[0] && event.tick < 1900) line.push_back(event.key - 36);
    // The fifth lies at -5 or at 7. Once the bass has gone down to it, the repeated fifth stays
    // there instead of leaping an octave.
    EXPECT_THAT(line, ElementsAre(0, -5, -5, 0));
}

// The chord changes at bar 8, where a new groove begins, and for each of the eleven other roots
// the bass may move by no more than a fifth, 7 semitones. The margin of 60 ticks counts an early
// first note as part of the new groove.
TEST(Bass, GoesOnWhereANewGrooveBegins) {
    for (const char* next : {"Db", "D", "Eb", "E", "F", "Gb", "G", "Ab", "A", "Bb", "B"}) {
        BandRequest porch = request("porch", 16);
        porch.density = 1;
        porch.chords = chords({"C", next}, 8 * 1920);
        std::vector<int> before, after;
        const auto band = render_band(porch);
        for (const BandEvent& event : band->events)
            if (event.channel == porch.channels[0])
                (event.tick + 60 < 8 * 1920 ? before : after).push_back(event.key);
        EXPECT_LE(std::abs(after.front() - before.back()), 7) << next;
    }
}

// One C chord lasts throughout, so movement has to come from the line itself. At most two notes
// may return to the one before the last, and the line must span at least 9 semitones.
TEST(Bass, WalksSomewhere) {
    BandRequest walking = request("jazz", 9);
    std::vector<int> line;
    const auto band = render_band(walking);
    for (const BandEvent& event : band->events)
        if (event.channel == walking.channels[0] && event.tick < 7600) line.push_back(event.key);
    ASSERT_GE(line.size(), 16u);
    int back = 0; // to where it came from, as if it stood
    for (std::size_t i = 2; i < line.size(); ++i) back += line[i] == line[i - 2];
    EXPECT_LE(back, 2);
    EXPECT_GE(std::ranges::max(line) - std::ranges::min(line), 9);
}

TEST(Bass, LeadsOnlyIntoAChordThatFollows) {
    BandRequest country = request("countryrock", 8);
    country.density = 1;
    country.chords = chords({"C", "C", "C", "C", "C", "C", "C", "F"});
    const auto band = render_band(country);
    std::set<int> keys; // of the bass, as pitch classes
    // The F enters in the eighth bar. Notes that lead to it may come in the seventh, which is left
    // out; before that only root and fifth are allowed.
    for (const BandEvent& event : band->events)
        if (event.channel == country.channels[0] && event.tick < 6 * 1920) keys.insert(event.key % 12);
    EXPECT_THAT(keys, ElementsAre(0, 7));
}

// The keys must fit the instrument's range, given by its last two numbers, and avoid the
// learner's. With the tune at 55 to 70 the triad moves from 60 64 67 up an octave.
TEST(Voicing, TakesTheBestLyingKeys) {
    const BandInstrument wide{"", 0, 48, 84}, low{"", 0, 36, 60}, bass{"", 0, 28, 60};
    const auto c = *parse_chord_symbol_with_bass("C"), f = *parse_chord_symbol_with_bass("F"),
               c7 = *parse_chord_symbol_with_bass("C7");
    const auto voice = [](const VoicingRequest& chord, std::span<const u8> before = {}) {
        return voice_chords({&chord, 1}, before).front();
    };
    using enum zorv::band::Voicing;
    constexpr auto mid = Register::Mid;
    const u8 c_major[] = {60, 64, 67};
    const KeyRange tune[] = {{55, 70}};
    EXPECT_THAT(voice({c, Tri, mid, wide}), ElementsAre(60, 64, 67));
    EXPECT_THAT(voice({c, Tri, mid, wide, tune}), ElementsAre(72, 76, 79));
    EXPECT_THAT(voice({c, Tri, Register::Low, low}), ElementsAre(52, 55, 60));
    EXPECT_THAT(voice({c, Open, mid, wide}), ElementsAre(55, 64, 72));
    // With three voices for four notes the root is left out: B flat, E and G remain.
    EXPECT_THAT(voice({c7, Tri, mid, wide}), ElementsAre(58, 64, 67));
    EXPECT_THAT(voice({c, Oct, Register::Low, bass}), ElementsAre(48, 60));
    EXPECT_THAT(voice({c, One, Register::Low, bass}), ElementsAre(48));
    // The keys played before count: from 60 64 67 the F chord keeps the C and moves the other two
    // up by 1 and 2.
    EXPECT_THAT(voice({f, Tri, mid, wide}, c_major), ElementsAre(60, 65, 69));
    // No note of C major lies between 61 and 62, so the answer is empty.
    EXPECT_THAT(voice({c, Tri, mid, {"", 0, 61, 62}}), ElementsAre());
}

// C and F alternate, and the lowest key of each voicing shows where the hand lies. The whole row
// is weighed at once: the first tune alone leaves room below 57, but as the chords after it are
// free only above 71, it starts there already. A single blocked chord among five does not move the
// hand.
TEST(Voicing, StaysWhereItIs) {
    const BandInstrument piano{"", 0, 45, 84};
    const auto c = *parse_chord_symbol_with_bass("C"), f = *parse_chord_symbol_with_bass("F");
    const KeyRange tune[] = {{57, 71}}, hands[] = {{45, 71}}, high[] = {{57, 84}};
    const auto row = [&](std::initializer_list<std::span<const KeyRange>> learner) {
        std::vector<VoicingRequest> chords;
        for (const auto& keys : learner)
            chords.push_back({chords.size() % 2 ? f : c, Voicing::Two, Register::Low, piano, keys});
        std::vector<int> lowest;
        for (const auto& keys : voice_chords(chords)) lowest.push_back(keys.front());
        return lowest;
    };
    using testing::Each, testing::Gt, testing::Lt;
    EXPECT_THAT(row({tune, tune, tune}), Each(Lt(57)));
    EXPECT_THAT(row({tune, hands, hands, hands, hands}), Each(Gt(71))) << "it looks ahead";
    EXPECT_THAT(row({high, high, hands, high, high}), Each(Lt(57))) << "it leaps for no single chord";
}

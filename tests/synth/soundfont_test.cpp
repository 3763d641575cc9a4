/*
 * Tests the SoundFont writer and the bank it is fed with, by reading the written bytes back
 * through test::SoundFont. The writer's tests use tiny made-up sounds and check exact amounts,
 * positions and order. The bank's tests share one full rendering and look for what must hold for
 * each preset or sample: covered keys, distinct names, loops in tune. Generators appear by their
 * SoundFont numbers, such as 43 for the key range and 44 for the velocity range.
 */
#include "synth/bank/soundfont.hpp"
#include "synth/soundfont_reader.hpp"

#include <algorithm>
#include <cmath>
#include <complex>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <numbers>
#include <optional>
#include <set>

using namespace zorv;
using namespace zorv::bank;
using test::SoundFont;
using testing::ElementsAre;

static std::shared_ptr<const Sound> sound(std::string name, Sample sample) {
    // The sample is captured by value, so the sound can be rendered after the argument is gone and
    // gives the same points each time.
    return std::make_shared<Sound>(std::move(name), u8{60}, [=] { return sample; });
}

TEST(SoundFontWriter, SettingsBecomeGenerators) {
    // Expects that the zone lacks the generator, which is not the same as holding it with amount
    // 0.
    constexpr auto left_out = std::nullopt;
    const struct {
        // Times are written as 1200 * log2(seconds): 1 s gives 0 and 0.5 s gives -1200, while 1000
        // s would give 11959 and is held at 8000. A filter at 20000 Hz would give 13507 and is
        // held at 13500.
        Playback playback;
        // Sustain takes 10 units per dB and attenuation 25, so 6 dB become 60 and 150; a sustain
        // below 0 is held at 0. Tuning splits towards zero: -150 cents are -1 semitone and -50
        // cents, 1205 are 12 and 5. Reverb and chorus count in thousandths.
        std::map<int, std::optional<int>> expected;
    } cases[] = {
        {{}, {{6, left_out}, {8, left_out}, {13, left_out}, {15, left_out}, {16, left_out}, {48, left_out}}},
        {{.reverb = 0.08, .chorus = 0.12}, {{15, 120}, {16, 80}}},
        {{.reverb = 0.35, .chorus = 0.45}, {{15, 450}, {16, 350}}},
        {{.attack_s = 1000, .decay_s = 1, .release_s = 0.00098}, {{34, 8000}, {36, 0}, {38, -12000}}},
        {{.sustain_db = 6, .attenuation_db = 6}, {{37, 60}, {48, 150}}},
        {{.sustain_db = -3, .tune_cents = -150}, {{37, 0}, {51, -1}, {52, -50}}},
        {{.tune_cents = 1205}, {{51, 12}, {52, 5}}},
        {{.vibrato = {0, 8.176, 9.9}, .tremolo = {1, 8.176, 2.25}}, {{6, 9}, {24, 0}, {13, 23}, {21, 0}}},
        {{.filter = {20000, -500, 0.5}}, {{8, 13500}, {11, -500}, {28, -1200}, {29, 1000}}},
    };
    for (const auto& c : cases) {
        const Instrument instrument = {"One", {{0, 1}}, {{sound("S", {{1, 2}, 8000}), c.playback}}};
        const auto zone = SoundFont(write_soundfont({instrument}, 1)).instruments.at(0).zones.at(0);
        for (const auto& [generator, amount] : c.expected) {
            // Stops the test here, because reading a missing generator below would throw.
            ASSERT_EQ(zone.contains(generator), amount.has_value()) << "generator " << generator;
            if (amount) {
                EXPECT_EQ(static_cast<i16>(zone.at(generator)), *amount) << "generator " << generator;
            }
        }
    }
}

TEST(SoundFontWriter, SharesSoundsAndSortsPresets) {
    const auto first = sound("First", {std::vector<i16>(1000, 7), 22050, 10, 900});
    // Used by both instruments and met first, so it should be stored once, as sample 0.
    const auto second = sound("A name of 25 characters..", {{5, 6}, 44100});
    const SoundFont file(
        write_soundfont({{"Drums", {{128, 0}}, {{.sound = second, .velocities = {0, 126}, .loops = false}}},
                         {"Both", {{0, 9}, {0, 3}}, {{first}, {second}}}},
                        2));
    EXPECT_EQ(file.info.at("ICMT"), soundfont_marker);
    std::vector<std::string> presets;
    for (const auto& p : file.presets)
        presets.push_back(p.name + std::to_string(p.bank) + "/" + std::to_string(p.program) + ">" +
                          std::to_string(p.instrument));
    // Presets are sorted by bank, then program, although they were given as drums, 9, 3. The
    // instruments keep their given order, so Drums is still 0 and Both is 1.
    EXPECT_THAT(presets, ElementsAre("Both0/3>1", "Both0/9>1", "Drums128/0>0"));

    ASSERT_EQ(file.samples.size(), 2u);
    // The name field has 20 bytes including a closing zero, which leaves 19 characters.
    EXPECT_EQ(file.samples[0].name, "A name of 25 charac");
    EXPECT_EQ(file.samples[0].loop_end, 0u);
    const auto& looped = file.samples[1];
    // The second sound takes 2 points and 46 of silence, so the first begins at 48. Its loop from
    // 10 to 900 moves by the same 48, to 58 and 948.
    EXPECT_THAT((std::vector{looped.start, looped.end, looped.loop_start, looped.loop_end}),
                ElementsAre(48, 1048, 58, 948));
    EXPECT_EQ(file.points.size(), 1048u + 46);
    // A range keeps its lowest value in the low byte and its highest in the high byte: 0 to 126.
    EXPECT_EQ(file.instruments[0].zones[0].at(44), 126 << 8);
    // Generator 53 is the index of the sample; both instruments point to the same one.
    EXPECT_EQ(file.instruments[1].zones[1].at(53), 0);
}

// The whole bank, rendered once for all tests.
static const std::string& bank_bytes() {
    // Rendering the bank takes long, so it is done on first use and kept. The three threads are
    // compared with a single one in the next test.
    static const std::string bytes = write_soundfont(all_instruments(), 3);
    return bytes;
}

TEST(Bank, IsTheSameForAnyNumberOfThreads) {
    // Compared inside EXPECT_TRUE so that a failure doesn't print both banks.
    EXPECT_TRUE(write_soundfont(all_instruments(), 1) == bank_bytes());
}

TEST(Bank, EveryPresetAnswersEveryKeyAndVelocity) {
    const SoundFont file(bank_bytes());
    std::set<std::pair<int, int>> places;
    for (const auto& preset : file.presets) {
        // Inserting fails if the place is taken, so two presets at one bank and program are
        // reported by name.
        EXPECT_TRUE(places.emplace(preset.bank, preset.program).second) << preset.name;
        for (int key = 0; key < 128; ++key)
            for (const int velocity : {1, 60, 73, 80, 127}) {
                const auto inside = [](u16 range, int value) {
                    return (range & 255) <= value && value <= range >> 8;
                };
                EXPECT_TRUE(std::ranges::any_of(file.instruments[preset.instrument].zones,
                                                [&](const auto& zone) {
                                                    // A zone must have a key range, or at() throws. A
                                                    // missing velocity range means that the zone answers
                                                    // to every velocity.
                                                    return inside(zone.at(43), key) &&
                                                           (!zone.contains(44) ||
                                                            inside(zone.at(44), velocity));
                                                }))
                    << preset.name << " key " << key << " velocity " << velocity;
            }
    }
    // Counted from the source, so a preset that the writer dropped is noticed too.
    std::size_t written = 0;
    for (const Instrument& instrument : all_instruments()) written += instrument.presets.size();
    EXPECT_EQ(places.size(), written);
}

TEST(Bank, DrumKitsFillUpFromTheStandardKit) {
    const SoundFont file(bank_bytes());
    std::map<std::string, std::size_t> zones;
    for (const auto& instrument : file.instruments) zones[instrument.name] = instrument.zones.size();
    const std::pair<const char*, std::size_t> expected[] = {
        {"DrumKit", 45},       {"Rock Kit", 45},  {"Electronic Kit", 41}, {"Analogue Kit", 41},
        {"Jazz Kit", 45},      {"Brush Kit", 42}, {"Orchestra Kit", 41},  {"Hand Percussion", 44},
        {"Twelve String", 28}, {"Piano", 30}};
    // A name that is missing from the file counts as 0 zones and fails. These numbers have to
    // follow when an instrument gains or loses a zone.
    for (const auto& [name, count] : expected) EXPECT_EQ(zones[name], count) << name;
}

TEST(Bank, AHiHatSoundsAlone) {
    const SoundFont file(bank_bytes());
    for (const auto& preset : file.presets) {
        if (preset.bank != 128) continue;
        // Closed and open hi-hat in General MIDI. Exactly one zone may answer, so a kit's own
        // hi-hat must replace the standard one and not sound on top of it.
        for (const int key : {42, 46})
            EXPECT_EQ(std::ranges::count_if(file.instruments[preset.instrument].zones,
                                            [&](const auto& zone) {
                                                const u16 keys = zone.at(43);
                                                return (keys & 255) <= key && key <= keys >> 8;
                                            }),
                      1)
                << preset.name << " key " << key;
    }
}

TEST(Bank, SoundsAreDistinctAudibleAndInTune) {
    const SoundFont file(bank_bytes());
    std::set<std::string> names;
    for (const auto& sample : file.samples) {
        EXPECT_TRUE(names.insert(sample.name).second) << "two samples are called " << sample.name;
        const auto [low, high] =
            std::minmax_element(file.points.begin() + sample.start, file.points.begin() + sample.end);
        // The distance from the lowest to the highest point, out of 65535, so that a nearly silent
        // sample is caught.
        EXPECT_GT(*high - *low, 5000) << sample.name;
        if (sample.loop_end == sample.loop_start) continue;
        // A loop of whole periods is what keeps the pitch for as long as the key is held.
        const f64 hz = 440 * std::exp2((sample.root_key - 69) / 12.0);
        // For example, 4000 points at 44000 Hz with a root of 440 Hz hold 40 periods.
        const f64 length = sample.loop_end - sample.loop_start, periods = length * hz / sample.rate;
        // The distance to the nearest whole number is taken as a pitch error: 100.1 periods
        // instead of 100 would be 1.7 cents.
        EXPECT_LT(1200 * std::abs(std::log2(periods / std::round(periods))), 3) << sample.name << " in cents";
        // Playback jumps from the loop's end to its start, so the two points stand for the same
        // moment. The end itself is not part of the loop, and the sample must reach at least one
        // point beyond it.
        EXPECT_EQ(file.points[sample.loop_start], file.points[sample.loop_end]) << sample.name;
        // The organs also sound an octave lower.
        if (sample.name.find("Org") != std::string::npos) {
            // A tone an octave lower makes half as many periods. With 101 in the loop it would
            // make 50.5 and break at the joint.
            EXPECT_EQ(static_cast<int>(std::round(periods)) % 2, 0) << sample.name;
        }
    }
}

TEST(Bank, TwoVoicesOfOneHornDoNotSilenceEachOther) {
    const SoundFont file(bank_bytes());
    for (const auto& sample : file.samples) {
        const auto is_like = [&](const char* name) { return sample.name.starts_with(name); };
        if (!is_like("Horn") && !is_like("ReedO") && !is_like("Bando")) continue;
        const f64 length = sample.loop_end - sample.loop_start;
        const f64 periods = std::round(length * 440 * std::exp2((sample.root_key - 69) / 12.0) / sample.rate);
        const auto power = [&](f64 harmonic) { // with the bins beside it, where voices beat
            f64 sum = 0;
            // Counts whole turns in the loop: with 100 periods, the second harmonic is summed over
            // the bins 198 to 202. Starting at loop_start only turns the phase, which the norm
            // drops.
            for (const int beat : {-2, -1, 0, 1, 2}) {
                std::complex<f64> bin;
                for (u32 i = sample.loop_start; i < sample.loop_end; ++i)
                    bin += std::polar<f64>(file.points[i],
                                           2 * std::numbers::pi * i * (harmonic * periods + beat) / length);
                sum += std::norm(bin);
            }
            return sum;
        };
        // Two voices of one pitch in opposite phase would cancel the fundamental and leave the
        // second harmonic. It may be at most 6 dB weaker than that one.
        EXPECT_GT(10 * std::log10(power(1) / power(2)), -6) << sample.name << ": its fundamental is gone";
    }
}

/*
 * Plays commands into the synthesiser and judges it by the samples that come out. Player loads a
 * small bank of steady tones, handles its commands in order and then renders; each call to play()
 * or level_db() moves time on, so the order of calls decides which stretch is measured. Further
 * tests cover the commands' JSON, the level of a full band on the real bank and the errors for
 * broken files. The last compares a synthesiser that got a long random history with one that got
 * only the commands ChannelState kept.
 */
#include "synth/soundfont_synth.hpp"

#include "base/json/json.hpp"
#include "synth/channel_state.hpp"
#include "synth/small_soundfont.hpp"
#include "temporary_file.hpp"

#include <gmock/gmock.h>
#include <random>

namespace zorv {

using C = SynthCommand;
using Commands = std::vector<C>;

struct Player {
    explicit Player(const Commands& commands = {}) {
        // The synthesiser exists by now, because its member initialiser runs before this body.
        for (const auto& command : commands) synth->handle(command);
    }
    std::vector<f32> play(f64 seconds) {
        // Left and right samples alternate, so the buffer holds two values per frame, while
        // render() is told the number of frames.
        std::vector<f32> stereo(2 * static_cast<std::size_t>(seconds * 48000));
        synth->render(stereo.data(), static_cast<int>(stereo.size() / 2));
        return stereo;
    }
    /// Of the next tenth of a second.
    f64 level_db() {
        // The small start value keeps the logarithm finite: pure silence reads -120 dB. The sum is
        // a mean over both channels.
        f64 power = 1e-12;
        const auto stereo = play(0.1);
        for (const f32 sample : stereo) power += f64{sample} * sample / static_cast<f64>(stereo.size());
        return 10 * std::log10(power);
    }
    static const Path& soundfont() {
        // Written on first use and kept until the program ends, so the many players share one file
        // and its path stays valid.
        static const test::TemporaryFile file(test::small_soundfont());
        return file.path;
    }
    std::unique_ptr<SoundFontSynth> synth = *SoundFontSynth::load(soundfont(), 48000);
};

/// Four bars of everything at once, at the volumes that a new player finds.
f32 loudest_sample_of_a_full_band(SoundFontSynth& synth) {
    const u8 chords[4][4] = {{48, 52, 55, 59}, {45, 48, 52, 55}, {41, 45, 48, 52}, {43, 47, 50, 53}};
    const u8 piano = 0, keys = 1, guitar = 2, strings = 3, brass = 4, bass = 5, drums = 9;
    const auto play = [&](u8 channel, u8 key, u8 velocity) {
        synth.handle(C::note_on(channel, key, velocity));
    };
    for (const auto& [channel, program, gain] : {std::tuple(piano, 0, 114),
                                                 {keys, 4, 99},
                                                 {guitar, 27, 99},
                                                 {strings, 48, 99},
                                                 {brass, 61, 99},
                                                 {bass, 33, 99},
                                                 {drums, 0, 95}}) {
        synth.handle(C::program_change(channel, static_cast<u8>(program)));
        synth.handle(C::set_channel_gain(channel, static_cast<u8>(gain)));
    }
    f32 loudest = 0;
    // Half a second of stereo at 48000 frames per second, which makes 120 beats a minute.
    std::vector<f32> beat(2 * 24000);
    for (const auto& chord : chords) {
        // Controller 123 lifts all keys of a channel. Without it the strings and the brass, which
        // are struck once a bar, would pile up from chord to chord.
        for (u8 channel = 0; channel < 16; ++channel) synth.handle(C::control_change(channel, 123, 0));
        for (const u8 key : chord) play(strings, key + 12, 90), play(brass, key + 12, 95);
        play(drums, 49, 115);
        for (int i = 0; i < 4; ++i) {
            for (const u8 key : chord)
                play(piano, key + 12, 100), play(keys, key + 12, 95), play(guitar, key, 95),
                    play(guitar, key + 12, 95);
            play(piano, chord[0] - 12, 95), play(bass, chord[0] - 12, 105);
            // In General MIDI 42 is the closed hi-hat, 36 the bass drum and 38 the snare, which
            // falls on the second and fourth beat.
            play(drums, 42, 90), play(drums, i % 2 ? 38 : 36, 115);
            synth.render(beat.data(), 24000);
            for (const f32 sample : beat) loudest = std::max(loudest, std::abs(sample));
        }
    }
    return loudest;
}

TEST(SynthCommand, IsLoggedAsJson) {
    const std::pair<C, const char*> cases[] = {
        {C::note_on(0, 60, 100), R"({"NoteOn":{"channel":0,"key":60,"velocity":100}})"},
        {C::note_off(1, 60), R"({"NoteOff":{"channel":1,"key":60}})"},
        {C::control_change(0, 64, 127), R"({"ControlChange":{"channel":0,"controller":64,"value":127}})"},
        {C::set_channel_gain(9, 80), R"({"SetChannelGain":{"channel":9,"gain":80}})"},
        {C::program_change(0, 24), R"({"ProgramChange":{"channel":0,"program":24}})"},
        {C::pitch_bend(0, -200), R"({"PitchBend":{"channel":0,"value":-200}})"},
        {C::all_notes_off(), R"("AllNotesOff")"},
        {C::reset(), R"("Reset")"},
    };
    // Commands without arguments become a bare JSON string, the others an object with one member.
    for (const auto& [command, text] : cases) EXPECT_EQ(json::compact(command.to_json()), text);
}

TEST(SoundFontSynth, NoNoteHangsAndNoneIsLost) {
    const C on = C::note_on(2, 60, 100), off = C::note_off(2, 60);
    // A pedal counts as down from 64 on, so 63 is the highest value that must let go.
    const C down = C::control_change(2, 64, 127), up = C::control_change(2, 64, 63);
    // Commands are played in order, then the test asks whether something still sounds. A note held
    // by the pedal must end with it, but a key struck again meanwhile must go on. Controller 123
    // acts like lifting the keys, so the pedal still holds; 121 lifts the pedal, so only keys that
    // are down go on. Channel 16 and key 128 are the first beyond their ranges. Program 99 isn't
    // in the small bank and has to be replaced by something that sounds.
    const struct {
        const char* what;
        Commands commands;
        bool sounds;
    } cases[] = {
        {"a held key", {on}, true},
        {"a released key", {on, off}, false},
        {"velocity 0", {on, C::note_on(2, 60, 0)}, false},
        {"held by the pedal", {down, on, off}, true},
        {"pedal up again", {down, on, off, up}, false},
        {"struck again and held", {down, on, off, on, up}, true},
        {"all keys up with the pedal down", {down, on, C::control_change(2, 123, 0)}, true},
        {"controllers reset with the pedal down", {down, on, off, C::control_change(2, 121, 0)}, false},
        {"controllers reset with the key down", {down, on, C::control_change(2, 121, 0)}, true},
        {"all notes off", {down, on, C::all_notes_off()}, false},
        {"all notes off with the middle pedal down",
         {on, C::control_change(2, 66, 127), C::all_notes_off()},
         false},
        {"reset", {down, on, C::reset()}, false},
        {"no such channel", {C::note_on(16, 60, 100)}, false},
        {"no such key", {C::note_on(2, 128, 100)}, false},
        {"a program without an instrument", {C::program_change(2, 99), on}, true},
        {"a kit that does not exist", {C::program_change(9, 99), C::note_on(9, 60, 100)}, true},
    };
    for (const auto& [what, commands, sounds] : cases) {
        Player player(commands);
        player.play(0.5); // the release and the room
        EXPECT_EQ(player.level_db() > -60, sounds) << what;
    }
}

TEST(SoundFontSynth, KeepsAChannelsGainThroughResets) {
    const C gain = C::set_channel_gain(0, 40), on = C::note_on(0, 69, 100);
    const f64 expected = Player({gain, on}).level_db();
    // Shows that the gain works at all; otherwise the comparison below would hold even if it were
    // ignored.
    EXPECT_LT(expected, Player({on}).level_db() - 10);
    for (const C& reset : {C::reset(), C::all_notes_off()})
        EXPECT_NEAR(Player({gain, C::control_change(0, 7, 127), reset, on}).level_db(), expected, 0.1);
}

TEST(SoundFontSynth, NotesFallAsFastAsTheirInstrumentSays) {
    // Lifting a key that isn't down changes nothing, so the first round is the fall without a
    // reset.
    for (const C& reset : {C::note_off(0, 0), C::reset(), C::control_change(0, 121, 0)}) {
        // The settings follow the reset, which could undo them. Controller 91 at 0 takes out the
        // reverb, whose tail would slow the measured fall.
        Player player({reset, C::program_change(0, 7), C::control_change(0, 91, 0), C::note_on(0, 69, 100)});
        player.play(0.1);
        const f64 before = player.level_db();
        // The first reading starts at 0.1 s and takes 0.1 s itself, so the second starts at 0.6 s.
        // Half a second at 40 dB per second is 20 dB.
        player.play(0.4);
        EXPECT_NEAR(before - player.level_db(), 20, 0.4) << json::compact(reset.to_json());
    }
}

TEST(SoundFontSynth, ChorusMakesANoteWiderAndNotMuchLouder) {
    const auto mean_db = [](u8 program) {
        Player player({C::program_change(0, program), C::note_on(0, 69, 100)});
        f64 sum = 0;
        // Chorus makes the level rise and fall slowly, so three seconds are averaged rather than
        // one short reading.
        for (int i = 0; i < 30; ++i) sum += player.level_db();
        return sum / 30;
    };
    EXPECT_NEAR(mean_db(9), mean_db(0), 3);
}

TEST(SoundFontSynth, AFullBandIsLoudAndNotClipped) {
    const test::TemporaryFile builtin(bank::write_soundfont(bank::all_instruments(), 6));
    const auto synth = *SoundFontSynth::load(builtin.path, 48000);
    const f32 loudest = loudest_sample_of_a_full_band(*synth);
    // Both bounds matter: the lower one catches a mix that was made too quiet just to stay below
    // full scale, which is 1.
    EXPECT_GT(loudest, 0.7f);
    EXPECT_LT(loudest, 1.0f);
}

TEST(SoundFontSynth, TellsWhyAFileIsRefused) {
    const std::string whole = test::small_soundfont();
    for (const std::string& broken :
         {std::string(), std::string("no SoundFont"), whole.substr(0, whole.size() / 2),
          whole.substr(0, whole.size() - 100)}) {
        // The temporary file lasts until the end of this statement, so it is there while loading
        // and gone afterwards.
        const auto synth = SoundFontSynth::load(test::TemporaryFile(broken).path, 48000);
        ASSERT_FALSE(synth) << broken.size() << " bytes";
        // At least one character has to follow the prefix, so an error without a reason fails.
        EXPECT_THAT(synth.error(), testing::MatchesRegex("SoundFont parse error: .+"));
    }
}

// Whatever was sent, a synthesiser that starts from the state sounds like the one that got it all.
TEST(ChannelState, BringsANewSynthesiserToWhereTheOldOneWas) {
    // Fixed seeds make a failure repeatable; the message names the seed and the channel.
    for (u64 seed = 1; seed <= 20; ++seed) {
        std::mt19937_64 random(seed);
        Commands commands;
        ChannelState state;
        for (int i = 0; i < 300; ++i) {
            const auto any = [&](int below) { return static_cast<u8>(random() % static_cast<u64>(below)); };
            const u8 controllers[] = {1, 7, 10, 11, 64, 66, 71, 74, 91, 93, 120, 121, 123};
            const u8 programs[] = {0, 5, 7};
            const u8 channel = any(4);
            // One of seven is sent, controllers with twice the weight. Bends run from -8192 to 254
            // * 64 - 8192 = 8064. The last choice is a reset of some kind in one of 20 draws, so
            // about two come in 300 commands and much state builds up between them.
            const C choices[] = {C::control_change(channel, controllers[any(13)], any(128)),
                                 C::control_change(channel, controllers[any(13)], any(128)),
                                 C::set_channel_gain(channel, any(128)),
                                 C::program_change(channel, programs[any(3)]),
                                 C::pitch_bend(channel, static_cast<i16>(64 * any(255) - 8192)),
                                 C::note_on(channel, any(128), any(128)),
                                 any(20)  ? C::note_off(channel, any(128))
                                 : any(2) ? C::reset()
                                          : C::all_notes_off()};
            commands.push_back(choices[any(7)]);
            // The state sees the same commands in the same order as the old synthesiser.
            state.follow(commands.back());
        }
        // Controller 120 cuts what still rings. The state doesn't follow these, since they only
        // silence the old notes before the comparison.
        for (u8 channel = 0; channel < 16; ++channel) commands.push_back(C::control_change(channel, 120, 0));
        Player old(commands), fresh(state.commands());
        old.play(4), fresh.play(4); // the room falls silent
        for (u8 channel = 0; channel < 4; ++channel) {
            const C note = C::note_on(channel, 69, 100);
            // Both get the note at the same moment, and notes of earlier channels sound on in
            // both, so the outputs can be compared sample by sample.
            old.synth->handle(note), fresh.synth->handle(note);
            const auto expected = old.play(0.1), actual = fresh.play(0.1);
            f32 difference = 0;
            for (std::size_t i = 0; i < expected.size(); ++i)
                difference = std::max(difference, std::abs(expected[i] - actual[i]));
            EXPECT_LT(difference, 1e-4f) << "seed " << seed << ", channel " << int{channel};
        }
    }
}

} // namespace zorv

/*
 * Checks that an audio host keeps its sound, settings and clock while devices come, go, hang or
 * rest. Scripted devices stand for real ones: plug_in() changes what is connected, pump() and
 * loudness() show what is heard, and playing() tells which output is open. The host notices
 * changes in its own time, so the tests wait for an effect with wait_until() before they go on.
 * One test runs without a device, and the last lets SDL write into a file and measures the pitch.
 */
#include "live/audio/host.hpp"

#include "live/scripted_audio.hpp"
#include "live/soundfonts.hpp"
#include "synth/small_soundfont.hpp"
#include "temporary_file.hpp"

#include <cmath>
#include <cstring>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <numbers>
#include <random>
#include <thread>

namespace zorv {

using namespace std::chrono_literals;
using C = SynthCommand;
using test::TemporaryFile;

namespace {

// The default of an hour keeps a device from being let go for lack of use during a test. The
// result is dereferenced unchecked, so a setup that is meant to fail has to call
// AudioHost::start() itself.
std::unique_ptr<AudioHost> start(std::shared_ptr<AudioDevices> devices,
                                 std::chrono::milliseconds rest_after = 1h) {
    AudioSetup setup;
    setup.devices = std::move(devices);
    setup.check_interval = 5ms;
    setup.rest_after = rest_after;
    return *AudioHost::start(test::soundfonts(), std::move(setup));
}

// Gives up after 2000 sleeps of 1 ms, so no sooner than 2 s, and then records a failure but lets
// the test run on. The condition is asked once more at the end, so it must stay true once it is.
void wait_until(const auto& condition) {
    for (int i = 0; i < 2000 && !condition(); ++i) std::this_thread::sleep_for(1ms);
    EXPECT_TRUE(condition());
}

} // namespace

TEST(AudioHost, ACommandIsHeardInTheNextBuffer) {
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"A"});
    const auto host = start(devices);
    EXPECT_TRUE(host->is_live());
    EXPECT_EQ(host->sample_rate(), 48000u);
    EXPECT_LT(devices->loudness(), 1e-4f);
    host->send(C::note_on(0, 60, 100));
    EXPECT_THAT(devices->pump(), testing::Contains(testing::Gt(1e-3f)));
}

TEST(AudioHost, WhatWasSetWithoutADeviceHoldsWhenOneIsThere) {
    const auto devices = std::make_shared<ScriptedAudio>();
    const auto host = start(devices);
    EXPECT_FALSE(host->is_live());
    EXPECT_EQ(host->sample_rate(), 44100u);
    // So many notes with no device to play them must neither block the sender nor sound once a
    // device arrives, while the channel gain must hold.
    for (int i = 0; i < 100'000; ++i) host->send(C::note_on(0, 60, 100));
    host->send(C::set_channel_gain(1, 0));

    devices->plug_in({"A"});
    wait_until([&] { return host->is_live(); });
    EXPECT_LT(devices->loudness(), 1e-4f) << "old notes";
    host->send(C::note_on(1, 60, 100));
    EXPECT_LT(devices->loudness(), 1e-4f);
    host->send(C::note_on(0, 60, 100));
    EXPECT_GT(devices->loudness(), 1e-2f);
}

TEST(AudioHost, TheOutputFollowsTheUserAndTheCables) {
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"A", "B"});
    const auto host = start(devices);
    EXPECT_EQ(devices->playing(), "A");
    host->send(C::note_on(0, 60, 100));
    EXPECT_GT(devices->loudness(), 1e-2f);

    ASSERT_TRUE(host->switch_output("  B "));
    EXPECT_EQ(devices->playing(), "B");
    EXPECT_EQ(host->output_device(), "B");
    EXPECT_LT(devices->loudness(), 1e-4f) << "a note of before the switch";

    // With B gone the host falls back to A but keeps the wish for B, which output_device()
    // reports, and goes back to B when it returns. A switch that fails must not replace the wish.
    devices->plug_in({"A"});
    wait_until([&] { return devices->playing() == "A"; });
    devices->plug_in({});
    wait_until([&] { return !host->is_live(); });
    EXPECT_EQ(host->switch_output("A").error().text, "Audio device error: no default output device");
    EXPECT_EQ(host->output_device(), "B");
    devices->plug_in({"A", "B"});
    wait_until([&] { return devices->playing() == "B"; });

    devices->plug_in({"A"});
    wait_until([&] { return devices->playing() == "A"; });
    devices->plug_in({"A", "B (2)"}); // this is how SDL may call a device that returns
    wait_until([&] { return devices->playing() == "B (2)"; });
    EXPECT_EQ(host->output_device(), "B");
}

TEST(AudioHost, LetsGoOfADeviceThatNobodyWants) {
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"A", "B"});
    const auto host = start(devices, 250ms);
    const auto rest = [&] { wait_until([&] { return !devices->playing(); }); };
    // 40 rounds of 10 ms last at least 400 ms, well past the 250 ms of rest_after, so it is
    // stay_ready() that keeps the device open.
    for (int i = 0; i < 40; ++i) {
        host->stay_ready();
        std::this_thread::sleep_for(10ms);
        EXPECT_TRUE(devices->playing());
    }
    // This gain must outlast the rests, the switch and the loss of all devices: it is why the last
    // note of the test is silent.
    host->send(C::set_channel_gain(1, 0));
    rest();
    EXPECT_TRUE(host->is_live()) << "it is there for whoever wants it";

    host->send(C::note_on(0, 60, 100));
    wait_until([&] { return devices->playing() == "A"; });
    EXPECT_GT(devices->loudness(), 1e-2f) << "the note that woke it";

    rest();
    ASSERT_TRUE(host->switch_output("B"));
    EXPECT_EQ(devices->playing(), "B");

    rest();
    devices->plug_in({});
    host->stay_ready();
    wait_until([&] { return !host->is_live(); });
    rest();
    devices->plug_in({"A"});
    host->send(C::set_channel_gain(2, 0));
    wait_until([&] { return host->is_live(); });
    host->send(C::note_on(1, 60, 100));
    EXPECT_LT(devices->loudness(), 1e-4f) << "channel 1 was silenced before";
}

TEST(AudioHost, TheClockRunsOnWhileADeviceThatHangsIsClosed) {
    struct Suspended : ScriptedAudio {
        using ScriptedAudio::ScriptedAudio;
        struct Stream : AudioStream {
            // Closing blocks here until resume is set. The body runs before the members are
            // destroyed, so the wrapped stream stays open meanwhile.
            ~Stream() override { resumed.wait(); }
            bool is_lost() const override { return false; }
            std::unique_ptr<AudioStream> stream;
            std::shared_future<void> resumed;
        };
        Result<std::unique_ptr<AudioStream>, std::string> open_output(const std::optional<std::string>& name,
                                                                      Fill fill) override {
            auto stream = std::make_unique<Stream>();
            stream->stream = TRY(ScriptedAudio::open_output(name, std::move(fill)));
            stream->resumed = resumed;
            return stream;
        }
        std::promise<void> resume;
        std::shared_future<void> resumed = resume.get_future().share();
    };
    const auto devices = std::make_shared<Suspended>(std::vector<std::string>{"A", "B"});
    const auto host = start(devices);
    devices->pump(); // the last sound for a long time
    const f64 before = host->clock_ms();
    {
        const std::jthread user([&] { (void)host->switch_output("B"); });
        // The switch is stuck closing A, and clock_ms() must not wait for it. set_value() has to
        // be reached even if this fails, as the jthread joins at the end of the block.
        wait_until([&] { return host->clock_ms() > before + 200; });
        devices->resume.set_value();
    }
    EXPECT_EQ(devices->playing(), "B");
}

TEST(AudioHost, ASoundFontThatCannotBeLoadedChangesNothing) {
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"A"});
    const auto host = start(devices);
    const auto builtin = host->soundfont();
    EXPECT_THAT(builtin, testing::EndsWith("quillomere_gm.sf2"));

    // Half a file and a missing one fail in different ways, and both must leave the font in use.
    // The temporary file lives until the whole expression is done, so it is there during the load.
    const std::string whole = test::small_soundfont();
    EXPECT_THAT(host->load_soundfont(TemporaryFile(whole.substr(0, whole.size() / 2)).path).error().text,
                testing::StartsWith("SoundFont error: SoundFont parse error: "));
    EXPECT_EQ(host->load_soundfont("/nowhere.sf2").error().text,
              "SoundFont error: I/O error: No such file or directory");
    EXPECT_EQ(host->soundfont(), builtin);

    host->send(C::program_change(0, 5)); // holds for the new one too
    const TemporaryFile small(whole);
    ASSERT_TRUE(host->load_soundfont(small.path));
    EXPECT_EQ(host->soundfont(), small.path);
    host->send(C::note_on(0, 69, 127));
    // The reading right after the note starts is dropped. The next two are compared, and the load
    // between them may change the loudness by 5 % at most.
    devices->loudness();
    const f32 loudness = devices->loudness();
    EXPECT_GT(loudness, 1e-3f);
    ASSERT_TRUE(host->load_soundfont(small.path));
    EXPECT_NEAR(devices->loudness(), loudness, loudness / 20) << "loading the same file again cuts no sound";
}

TEST(AudioHost, NobodyWaitsLongForADriverThatHangs) {
    struct Hanging : ScriptedAudio {
        std::vector<AudioDeviceDto> outputs() override {
            ++questions;
            answer.wait();
            return {{"A"}};
        }
        std::atomic<int> questions = 0;
        std::promise<void> driver;
        std::shared_future<void> answer = driver.get_future().share();
    };
    const auto devices = std::make_shared<Hanging>();
    const auto host = start(devices);
    {
        // Both threads join before the driver answers, so outputs() has to give up by itself with
        // an empty list. The count of one shows that the second caller puts no new question to a
        // driver that hangs.
        const auto ask = [&] { EXPECT_THAT(host->outputs(), testing::IsEmpty()); };
        const std::jthread one(ask), another(ask);
    }
    EXPECT_EQ(devices->questions, 1);
    devices->driver.set_value();
    wait_until([&] { return host->outputs().size() == 1; });
}

TEST(AudioHost, LogsCommandsWithoutADevice) {
    AudioSetup setup;
    setup.headless = true;
    // The old content must go, as the first line read back is already the new command.
    const TemporaryFile file("old", ".log");
    setup.command_log = file.path;
    const auto host = *AudioHost::start(test::soundfonts(), setup);
    host->play_test_tone(33, 40, 0);
    std::ifstream log(file.path); // while the host still runs
    std::string line;
    std::getline(log, line);
    EXPECT_THAT(line, testing::MatchesRegex(
                          R"(\{"cmd":\{"ProgramChange":\{"channel":0,"program":33\}\},"ms":[0-9.e-]+\})"));
    std::getline(log, line);
    EXPECT_THAT(line, testing::StartsWith(R"({"cmd":{"NoteOn":{"channel":0,"key":40,"velocity":96}},)"));

    setup.command_log = "";
    EXPECT_FALSE(AudioHost::start(test::soundfonts(), setup));
}

// Everything at once, as no user could do it: the clock must run on evenly, and silence must be had in the
// end.
TEST(AudioHost, StandsRandomUse) {
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"A", "B"});
    const auto host = start(devices);
    const TemporaryFile small(test::small_soundfont());
    const Path builtin = host->soundfont();
    std::atomic<bool> is_over = false;
    // Each thread has its own generator, as sharing one would be a data race. is_over is held by
    // reference and has to outlive the threads, so it stands outside their block.
    const auto repeat = [&](u64 seed, auto work) {
        return std::jthread([&is_over, work, random = std::mt19937_64(seed)]() mutable {
            while (!is_over) work(random);
        });
    };
    {
        const auto device = repeat(1, [&](auto& random) {
            devices->pump();
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 16000));
        });
        const auto cables = repeat(2, [&](auto& random) {
            const std::vector<std::string> states[] = {{}, {"A"}, {"B"}, {"A", "B"}};
            devices->plug_in(states[random() % 4]);
            std::this_thread::sleep_for(20ms);
        });
        const auto settings = repeat(3, [&](auto& random) {
            if (random() % 4)
                (void)host->switch_output(random() % 2 ? "A" : "B");
            else
                EXPECT_TRUE(host->load_soundfont(random() % 2 ? small.path : builtin));
            host->attach_monitor_input(std::make_shared<SampleQueue>(), 44100);
        });
        const auto play = [&](auto& random) {
            const auto byte = [&] { return static_cast<u8>(random()); };
            // Channels run from 0 to 17, past MIDI's last, 15, and the value spans the whole i16,
            // so numbers out of range must be borne too.
            host->send({static_cast<C::Kind>(random() % 8), static_cast<u8>(random() % 18), byte(),
                        static_cast<i16>(random())});
            if (random() % 100 == 0) std::this_thread::sleep_for(1ms);
        };
        const auto one = repeat(4, play), another = repeat(5, play);

        const auto start = std::chrono::steady_clock::now();
        const auto elapsed = [&] {
            return std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start).count();
        };
        // The clock may not go back, nor gain more than 5 ms on the wall in a step. elapsed() is
        // asked again after the clock is read, so a pause between the readings does no harm: from
        // 100 on both, a clock of 103 at 101.2 ms passes, as 3 < 1.2 + 5.
        for (f64 wall = elapsed(), clock = host->clock_ms(); wall < 1500;) {
            std::this_thread::sleep_for(1ms);
            const f64 next_wall = elapsed(), next_clock = host->clock_ms();
            EXPECT_GE(next_clock, clock);
            EXPECT_LT(next_clock - clock, elapsed() - wall + 5);
            wall = next_wall;
            clock = next_clock;
        }
        // The threads stop only for this flag and join at the end of the block, so an ASSERT that
        // left it earlier would hang.
        is_over = true;
    }
    devices->plug_in({"A"});
    wait_until([&] { return devices->playing() == "A"; });
    host->send(C::all_notes_off());
    for (int i = 0; i < 100; ++i) devices->loudness();
    EXPECT_LT(devices->loudness(), 1e-3f);
    host->send(C::reset());
    host->send(C::set_channel_gain(0, 127));
    host->send(C::note_on(0, 60, 100));
    EXPECT_GT(devices->loudness(), 1e-3f);
}

// The whole way to a real device, which here is a file.
TEST(AudioHost, TheTestToneIsInTune) {
    const TemporaryFile file("", ".raw");
    // SDL's disk driver writes what it would play into the named file. Both variables have to be
    // set before the host opens the device.
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", file.path.c_str(), 1);
    {
        const auto host = start(system_audio_devices());
        ASSERT_TRUE(host->is_live());
        host->play_test_tone(0, 69, 0);
        // A frame is two f32, 8 bytes, so this waits for a second of sound. The block then closes
        // the host before the file is read.
        wait_until([&] { return std::filesystem::file_size(file.path) > 8 * 48000; });
    }
    unsetenv("SDL_AUDIODRIVER");
    const std::string bytes = *read_file(file.path);
    std::vector<f32> left;
    for (std::size_t at = 0; at + 8 <= bytes.size(); at += 8) {
        f32 sample;
        std::memcpy(&sample, &bytes[at], sizeof sample);
        left.push_back(sample);
    }
    // Correlates with a cosine and a sine, so the phase does not matter, and a pure tone at hz
    // gives half its amplitude. 9600 samples are 0.2 s and hold 88 whole cycles of 440 Hz, 86 of
    // 430 and 90 of 450, so a pure 440 Hz tone gives nothing at its neighbours.
    const auto power_at = [&](f64 hz, std::size_t from, std::size_t count) {
        f64 real = 0, imaginary = 0;
        for (std::size_t i = from; i < from + count; ++i) {
            real += left[i] * std::cos(2 * std::numbers::pi * hz * static_cast<f64>(i) / 48000);
            imaginary += left[i] * std::sin(2 * std::numbers::pi * hz * static_cast<f64>(i) / 48000);
        }
        return std::hypot(real, imaginary) / static_cast<f64>(count);
    };
    const auto begin = static_cast<std::size_t>(
        std::ranges::find_if(left, [](f32 s) { return std::abs(s) > 1e-3f; }) - left.begin());
    // An onset within 100 ms also leaves room for the last window, 0.7 s later: 4800 + 33600 +
    // 9600 = 48000 samples, the second that was waited for.
    EXPECT_LT(begin, 4800u);
    EXPECT_GT(power_at(440, begin, 9600), 10 * power_at(430, begin, 9600));
    EXPECT_GT(power_at(440, begin, 9600), 10 * power_at(450, begin, 9600));
    EXPECT_LT(power_at(440, begin + 33600, 9600), power_at(440, begin, 9600) / 30) << "let go after 300 ms";
    EXPECT_LT(*std::ranges::max_element(left), 0.9f);
}

} // namespace zorv

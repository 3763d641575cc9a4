/*
 * Checks how GuitarInput chooses, loses and regains a sound device, and the helpers that pick a
 * channel and rate a device by its name. The fixture hands GuitarInput a ScriptedAudio and a
 * callback: what a test records passes through the open input into hear(), which stores it and
 * answers whether a note still sounds. Tests change the list of devices and then wait for the
 * outcome, because GuitarInput follows with a delay. The callback shares heard and loud with the
 * test, so both are touched under the mutex.
 */
#include "live/audio/guitar_input.hpp"

#include "live/audio/guitar_interface.hpp"
#include "live/scripted_audio.hpp"

#include <cmath>
#include <gmock/gmock.h>
#include <thread>

namespace zorv {

using namespace std::chrono_literals;

namespace {

AudioDeviceDto input(const std::string& name, u16 channels = 1) { return {name, false, 48000, channels}; }

/// A note sounds while it is louder than a tenth.
class GuitarInputTest : public testing::Test {
protected:
    // A loud hop sets the count to 20, so the answer stays true for 19 quiet hops and turns false
    // on the 20th.
    bool hear(std::span<const f32, string_hop> samples) {
        std::lock_guard lock(mutex);
        heard.insert(heard.end(), samples.begin(), samples.end());
        loud = *std::ranges::max_element(samples) > 0.1f ? 20
               : loud > 0                                ? loud - 1
                                                         : 0; // it fades for 20 hops
        return loud > 0;
    }
    std::vector<f32> take_heard() {
        std::lock_guard lock(mutex);
        return std::exchange(heard, {});
    }
    // Tries 4000 times with a sleep of 1 ms, so it waits at least 4 s before the test fails. Call
    // it without holding the mutex, since several conditions lock it themselves.
    void wait_until(const auto& condition) {
        for (int i = 0; i < 4000 && !condition(); ++i) std::this_thread::sleep_for(1ms);
        EXPECT_TRUE(condition());
    }

    std::mutex mutex;
    std::vector<f32> heard;
    int loud = 0;
    const std::shared_ptr<ScriptedAudio> devices = std::make_shared<ScriptedAudio>();
    // Declared last, so it is destroyed first: its callback uses the mutex, heard and loud, which
    // must outlive it.
    GuitarInput guitar{{devices, [this](auto samples, bool) { return hear(samples); }, 5ms}};
};

} // namespace

TEST_F(GuitarInputTest, FollowsTheCable) {
    devices->plug_in_inputs({input("Built-in microphone")});
    // That nothing happens cannot be waited for, so the test allows 30 ms, six times the 5 ms
    // given to GuitarInput.
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(guitar.device(), std::nullopt);
    for (int i = 0; i < 2; ++i) {
        devices->plug_in_inputs({input("Built-in microphone"), input("Scarlett 2i2 USB", 2)});
        wait_until([&] { return guitar.device() == "Scarlett 2i2 USB"; });
        take_heard();
        // Two channels of string_hop samples make exactly one hop. If the left channel were
        // picked, the first sample heard would be 0 and not 0.5.
        std::vector<f32> stereo(2 * string_hop);
        for (std::size_t k = 1; k < stereo.size(); k += 2) stereo[k] = 0.5f; // the guitar is on the right
        devices->record("Scarlett 2i2 USB", stereo, 2);
        // The comma keeps the temporary lock alive until the whole expression is evaluated, so
        // heard is read under the mutex.
        wait_until([&] { return std::lock_guard(mutex), !heard.empty(); });
        devices->plug_in_inputs({input("Built-in microphone")});
        wait_until([&] { return !guitar.device(); });
        wait_until([&] { return std::lock_guard(mutex), loud == 0; }); // the note ends without any sound
        EXPECT_EQ(take_heard().front(), 0.5f);
    }
}

TEST_F(GuitarInputTest, StaysWithWhatThePlayerChooses) {
    devices->plug_in_inputs({input("Focusrite"), input("Line in")});
    wait_until([&] { return guitar.device() == "Focusrite"; });
    ASSERT_TRUE(guitar.connect({.automatic = false, .device = "Line in"}));
    // Names must match exactly, capitals included. The failed attempt leaves the open device
    // alone.
    const auto missing = guitar.connect({.automatic = false, .device = "line in"});
    ASSERT_FALSE(missing);
    EXPECT_TRUE(missing.error().is_missing);
    EXPECT_EQ(guitar.device(), "Line in");

    devices->plug_in_inputs({input("Focusrite")});
    wait_until([&] { return !guitar.device(); });
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(guitar.device(), std::nullopt) << "it is not what was chosen";
    devices->plug_in_inputs({input("Focusrite"), input("Line in")});
    wait_until([&] { return guitar.device() == "Line in"; });
    // Neither automatic nor a name: the input is closed and stays closed, although both devices
    // are plugged in.
    ASSERT_TRUE(guitar.connect({.automatic = false}));
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(guitar.device(), std::nullopt);
}

TEST_F(GuitarInputTest, HearsTestSoundsToTheirEnd) {
    guitar.play_test(std::vector<f32>(string_hop + 10, 0.3f));
    wait_until([&] { return std::lock_guard(mutex), !heard.empty() && loud == 0; });
    EXPECT_GE(take_heard().size(), 20 * string_hop);
}

TEST(ChannelPicker, FindsTheGuitarAmongTheChannels) {
    struct Case {
        const char* device;
        std::vector<f32> frame; // a sample of each channel
        std::optional<u16> wanted;
        std::size_t picked;
    };
    // With two silent channels the name decides, but never beyond the last channel: the same
    // device gives 1 with two channels and 0 with one. Otherwise a channel must be clearly louder
    // to win: 0.15 against 0.1 is not enough, 0.3 is, and 0.001 against silence is too faint. A
    // wanted channel goes before loudness and is limited to the last one, so 5 of two channels
    // gives 1.
    for (const Case& c : {Case{"Scarlett 2i2", {0, 0}, {}, 0}, Case{"Scarlett Solo USB", {0, 0}, {}, 1},
                          Case{"Scarlett Solo USB", {0}, {}, 0}, Case{"any", {0, 0.1f}, {}, 1},
                          Case{"any", {0.1f, 0.15f}, {}, 0}, Case{"any", {0.1f, 0.3f}, {}, 1},
                          Case{"any", {0.5f, 0}, 5, 1}, Case{"any", {0, 0.001f}, {}, 0}})
        EXPECT_EQ(ChannelPicker(c.device).pick(c.frame.data(), 1, c.frame.size(), c.wanted), c.picked)
            << c.device << " " << testing::PrintToString(c.frame);
}

TEST(GuitarInterface, IsKnownByItsName) {
    const std::pair<const char*, i32> scores[] = {{"Focusrite USB Audio", 100},
                                                  {"Microphone (USB Audio Device)", 60},
                                                  {"Loopback (Focusrite USB)", 0},
                                                  {"CABLE Output (VB-Audio Virtual Cable)", -100},
                                                  {"EVO 4", 100},
                                                  {"Evolution Mic", 0}};
    for (const auto& [name, score] : scores) EXPECT_EQ(guitar_interface_score(input(name)), score) << name;
    // A score of 0 is never good enough, even when there is no other device.
    EXPECT_EQ(best_guitar_interface({input("Evolution Mic")}), std::nullopt);
    EXPECT_EQ(best_guitar_interface({input("USB"), input("Boss"), input("Katana")})->name, "Boss");
}

} // namespace zorv

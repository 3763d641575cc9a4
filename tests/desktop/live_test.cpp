#include "desktop/api.hpp"
#include "desktop/app/sound_settings.hpp"
#include "engine/pieces.hpp"
#include "live/ambient_player.hpp"
#include "live/live_input.hpp"
#include "live/metronome.hpp"
#include "live/scheduler.hpp"
#include "live/scripted_audio.hpp"
#include "live/session_slot.hpp"
#include "live/strings.hpp"
#include "midi/manager.hpp"
#include "progress/active_account.hpp"
#include "progress/settings.hpp"
#include "progress/takes.hpp"

#include <fstream>
#include <thread>

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using C = SynthCommand;

std::string text_of(const SynthCommand& command) { return json::compact(command.to_json()); }

void wait_until(const auto& condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(1ms);
    EXPECT_TRUE(condition());
}

/// The program without a server, with a keyboard and a synthesiser on cables.
struct Live : ApiTest {
    Live() {
        midi->plug_in({"Piano"});
        midi->plug_in_outputs({"Module"});
        EXPECT_TRUE(state->live.midi.auto_connect_inputs());
        EXPECT_TRUE(state->live.midi.connect_output("Module"));
        heard();
    }

    /// What the synthesiser was told since the last call.
    std::vector<std::string> heard() {
        std::vector<std::string> commands;
        for (std::string line; std::getline(sound_log_, line);)
            commands.push_back(json::compact((*json::parse<json::Value>(line))["cmd"]));
        sound_log_.clear();
        return commands;
    }

    bool is_passed_on(const std::vector<u8>& message) {
        std::ranges::copy(midi->take_sent(), std::back_inserter(passed_on_));
        return std::ranges::count(passed_on_, message) > 0;
    }

    /// Two notes to play on the right hand's channel, and an accompaniment on another.
    LiveSession* begin(const SessionConfig& config = {.metronome_enabled = false, .count_in_bars = 0}) {
        auto live = std::make_unique<LiveSession>(
            std::make_shared<const SongScore>(
                test::piece({{0, 60}, {1000, 62}, {3000, 64}, {0, 48, 5000, Hand::Accompaniment, 3}})),
            config);
        live->tone_program = 5;
        LiveSession* session = live.get();
        replace_session(state->live, std::move(live));
        return session;
    }
    void advance(LiveSession& live, f64 ms) {
        state->live.session.with([&](LiveSession*) {
            SessionEvents due;
            live.advance(ms, due);
            sound(state->live, live, due);
        });
    }

    /// The program anew, now with sound devices.
    void restart(std::shared_ptr<AudioDevices> devices) {
        state.reset();
        AudioSetup setup;
        setup.devices = std::move(devices);
        state.emplace(paths, "server", Contents{*Repository::open(paths.db_path()), small_courses(), {}},
                      *AudioHost::start(paths.soundfonts_dir(), std::move(setup)), midi);
        routes = all_routes(*state);
    }

private:
    std::ifstream sound_log_{folder / "sound.log"};
    std::vector<std::vector<u8>> passed_on_; // to the module
};

TEST_F(Live, AKeyIsHeardShownAndPassedOn) {
    Scheduler scheduler(state->live);
    ask("POST /api/ambient/state", R"({"active":false})");
    midi->play("Piano", {0x94, 60, 100});
    midi->play("Piano", {0x94, 64, 90});
    midi->play("Piano", {0x94, 67, 80});
    midi->play("Piano", {0xB4, 64, 127});
    wait_until([&] { return state->live.input.held().sustain; });
    EXPECT_THAT(ask("GET /api/telemetry"), testing::AllOf(HasSubstr(R"("pressed_pitches":[60,64,67])"),
                                                          HasSubstr(R"("active_chord_name":"C")")));
    EXPECT_THAT(heard(), Contains(text_of(C::note_on(0, 60, 100)))) << "whatever the keyboard's channel";
    wait_until([&] { return is_passed_on({0x94, 60, 100}); });

    midi->play("Piano", {0xB4, 64, 40});
    wait_until([&] { return !state->live.input.held().sustain; }); // a foot that rests on the pedal

    midi->play("Piano", {0xB4, 64, 127});
    wait_until([&] { return state->live.input.held().sustain; });
    midi->play("Piano", {0xB4, 123, 0});
    wait_until([&] { return !state->live.input.held().sustain; });
    EXPECT_THAT(state->live.input.held().pitches, IsEmpty());
    EXPECT_THAT(heard(), Contains(text_of(C::note_off(0, 67))));
    state->shut_down();
}

TEST_F(Live, AKeyThatAPianoSendsForTwoVoicesIsStruckOnce) {
    const auto strike = [&](u8 channel, u64 time_us) {
        hear(state->live, {"Piano", MidiEvent::note_on(channel, 60, 100), time_us});
    };
    for (const u64 time_us : {0, 100'000}) {
        strike(0, time_us);
        strike(1, time_us + 1000);
        EXPECT_THAT(heard(), ElementsAre(text_of(C::note_on(0, 60, 100))));
    }
    strike(0, 110'000);
    EXPECT_THAT(heard(), testing::SizeIs(1)) << "its contact bounces, or a note-off was lost";
}

TEST_F(Live, ATakeIsRecordedKeptAndPlayedBack) {
    const std::string account = new_account();
    Scheduler scheduler(state->live);
    EXPECT_EQ(ask("POST /api/freeplay/voice", R"({"program":200})"), R"(200 {"program":127})");
    value("PUT /api/accounts/" + account + "/settings", R"({"instrument_volume":0.5})"); // the voice stays
    EXPECT_THAT(ask("POST /api/freeplay/record/start", R"({"account_id":"x","instrument":"piano"})"),
                StartsWith("404"));
    value("POST /api/freeplay/record/start",
          fmt::format(R"({{"account_id":"{}","instrument":"bass"}})", account));
    for (const char* event : {R"({"kind":"note_on","pitch":60})", R"({"kind":"note_off","pitch":60})",
                              R"({"kind":"note_on","pitch":62,"velocity":70})"})
        EXPECT_EQ(ask("POST /api/hardware/virtual-midi", event), R"(200 {"ok":true})");
    wait_until([&] { return state->live.input.held().recorded_notes == 2; });

    const auto take =
        value("POST /api/freeplay/record/stop", fmt::format(R"({{"account_id":"{}","title":" "}})", account));
    EXPECT_EQ(text(take["title"]), "Take 1");
    EXPECT_EQ(take["note_count"].whole(), 2u);
    EXPECT_EQ(value("GET /api/freeplay/takes/" + account)[0], take);
    EXPECT_TRUE(Takes(paths.recordings_dir()).find(text(take["id"]))) << "on disk";

    heard();
    const std::string replay = "POST /api/freeplay/takes/" + text(take["id"]) + "/replay";
    EXPECT_EQ(value(replay)["duration_ms"].number(), 500.0);
    std::vector<std::string> sounds;
    wait_until([&] {
        std::ranges::copy(heard(), std::back_inserter(sounds));
        return std::ranges::count(sounds, text_of(C::note_off(0, 62))) == 1;
    });
    EXPECT_THAT(sounds,
                testing::IsSupersetOf({text_of(C::program_change(0, 127)), text_of(C::note_on(0, 60, 100)),
                                       text_of(C::note_on(0, 62, 70))}));
    EXPECT_THAT(sounds, testing::Not(Contains(text_of(C::program_change(0, 0)))));
    EXPECT_THAT(ask("GET /api/telemetry"), HasSubstr(R"("source_type":"freeplay_replay")"));

    value("DELETE /api/accounts/" + account);
    EXPECT_THAT(ask(replay), StartsWith("404"));
    EXPECT_FALSE(std::filesystem::exists(paths.recordings_dir() / account));
    state->shut_down();
}

TEST_F(Live, ATakeKeepsTheVoiceThatWasHeard) {
    const std::string account = new_account();
    value(
        "POST /api/session/start",
        fmt::format(R"({{"account_id":"{}","source_type":"freeplay","source_id":"","instrument":"guitar"}})",
                    account));
    const auto take =
        value("POST /api/freeplay/record/stop", fmt::format(R"({{"account_id":"{}","title":""}})", account));
    EXPECT_EQ(state->progress.takes.find(text(take["id"]))->program, 24);
}

TEST_F(Live, ATakeHasNotesWhereTheyWerePlucked) {
    state->live.input.start_recording("", InstrumentKind::Guitar, state->live.clock_ms() - 1000);
    press(state->live, {.pitch = 40, .velocity = 100});
    press(state->live, {.pitch = 45, .velocity = 100, .ago_ms = 500}); // strings are heard later than keys
    const Recording take = state->live.input.stop_recording(state->live.clock_ms());
    EXPECT_LT(take.events.at(1).timestamp_ms, take.events[0].timestamp_ms);
}

TEST_F(Live, ThePlayerKeepsTheirVoiceAndTheAccompanimentItsOwn) {
    LiveSession& live = *begin();
    live.started = true;
    heard();
    advance(live, 10);
    EXPECT_THAT(heard(),
                testing::IsSupersetOf({text_of(C::program_change(0, 5)), text_of(C::program_change(3, 0)),
                                       text_of(C::note_on(3, 48, 80))}));

    set_voice(state->live, 11); // the player turns the knob in the middle of a lesson
    live.session.seek(0);
    heard();
    advance(live, 10);
    EXPECT_THAT(heard(), Contains(text_of(C::program_change(0, 11))));

    LiveSession& left_hand = *begin({.hand_filter = HandFilter::LeftOnly, .count_in_bars = 0});
    left_hand.started = true;
    heard();
    advance(left_hand, 10);
    EXPECT_EQ(heard().front(), text_of(C::program_change(0, 5)))
        << "the program plays on the player's channel";
}

TEST_F(Live, ASessionThatEndsLeavesNothingBehind) {
    LiveSession& live = *begin();
    live.started = true;
    press(state->live, {60, 100});
    hold_pedal(state->live, true);
    advance(live, 10);
    heard();
    const auto ended = replace_session(state->live, nullptr);
    EXPECT_EQ(ended.get(), &live);
    EXPECT_EQ(live.session.status().hits, 1u);
    EXPECT_THAT(heard(), testing::IsSupersetOf({text_of(C::all_notes_off()),
                                                text_of(C::control_change(0, 121, 0)), // a bent wheel
                                                text_of(C::program_change(0, 0))}));
    wait_until([&] { return is_passed_on({0xB3, 123, 0}); });
    EXPECT_THAT(state->live.input.held().pitches, IsEmpty());
    EXPECT_FALSE(state->live.input.held().sustain);
    EXPECT_EQ(replace_session(state->live, nullptr), nullptr);
}

TEST_F(Live, NobodyWaitsForASlowInstrument) {
    midi->slow_down(100ms);
    LiveSession& live = *begin();
    live.started = true;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 10; ++i) {
        ask("POST /api/session/control", R"({"action":"seek","value":0})"); // 48 messages each time
        advance(live, 10);
        ask("GET /api/telemetry");
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
    midi->slow_down(0ms);
    wait_until([&] { return is_passed_on({0x93, 48, 80}); });
}

TEST_F(Live, AnAccountTakesItsPracticeAndItsRecordingAlong) {
    const std::string ada = new_account(), bob = new_account();
    const auto record = [&](const std::string& account) {
        value("POST /api/freeplay/record/start",
              fmt::format(R"({{"account_id":"{}","instrument":"piano"}})", account));
    };
    begin()->account_id = ada;
    record(ada);
    value("DELETE /api/accounts/" + bob);
    EXPECT_TRUE(state->live.input.held().recording);
    value("DELETE /api/accounts/" + ada);
    EXPECT_FALSE(state->live.input.held().recording);
    EXPECT_EQ(replace_session(state->live, nullptr), nullptr);
}

TEST_F(Live, OnlyWhatIsPlayedInTimeIsGraded) {
    LiveSession& live = *begin();
    press(state->live, {61, 100}); // trying the keys before it begins
    live.started = true;
    advance(live, 1);
    press(state->live, {60, 100});
    live.paused = true;
    press(state->live, {61, 100});
    release(state->live, 60);
    live.paused = false;
    EXPECT_EQ(live.session.wrong_notes(), 0u);
    EXPECT_EQ(live.session.status().hits, 1u);
    EXPECT_TRUE(live.session.note_results()[0].released_at_ms) << "let go in the pause";

    state->live.input.latency_ms = 150;
    advance(live, 1149);
    press(state->live, {62, 100});
    EXPECT_EQ(live.session.note_results()[1].grade, NoteGrade::Perfect) << "struck on the beat, heard later";
    ASSERT_EQ(live.flashes.size(), 2u);
    EXPECT_EQ(live.flashes[1].pitch_midi, 62);
    advance(live, 2020);
    press(state->live, {.pitch = 64, .velocity = 100, .ago_ms = 20});
    EXPECT_EQ(live.session.note_results()[2].offset_ms, 0) << "and a string later still";
}

TEST_F(Live, TheMetronomeKeepsItsBeatAndSkipsWhatItMissed) {
    const auto clicks = [&](f64 from_ms, f64 to_ms, bool may_sound = true) {
        for (f64 ms = from_ms; ms < to_ms; ++ms) state->live.metronome.tick(ms, may_sound);
        return heard();
    };
    const std::string first = text_of(C::note_on(9, 76, 112)), other = text_of(C::note_on(9, 77, 88));
    EXPECT_THAT(clicks(0, 1000), IsEmpty());
    EXPECT_EQ(ask("POST /api/freeplay/metronome", R"({"enabled":true,"bpm":1000})"),
              R"(200 {"bpm":260.0,"enabled":true})");
    value("POST /api/freeplay/metronome", R"({"enabled":true,"bpm":120,"drums":"none"})");
    EXPECT_THAT(clicks(1000, 3001), ElementsAre(first, other, other, other, first));
    EXPECT_THAT(clicks(9100, 9599), ElementsAre(other)) << "after a long pause of the thread";
    EXPECT_THAT(clicks(9700, 9800, false), IsEmpty());
    EXPECT_THAT(clicks(9800, 9900), ElementsAre(first)) << "a new start";
}

TEST_F(Live, ADrummerPlaysInTimeAndLeavesTheKitAsItWas) {
    for (const std::string name :
         {"rock", "funk", "shuffle", "swing", "brushes", "bossa", "electronic", "handdrums"})
        for (const f64 bpm : {30.0, 260.0}) {
            SCOPED_TRACE(name + " at " + std::to_string(bpm));
            const MetronomeGroove groove = *metronome_groove(name);
            value("POST /api/freeplay/metronome",
                  fmt::format(R"({{"enabled":true,"bpm":{},"drums":"{}"}})", bpm, name));
            std::vector<std::string> expected = {text_of(C::program_change(9, groove.kit))};
            const f64 step_ms = 60'000 / bpm / groove.steps_per_beat;
            f64 due_ms = 0;
            for (std::size_t step = 0; step < groove.steps.size(); ++step, due_ms += step_ms) {
                const f64 now_ms = step == 0 ? 0 : due_ms + 0.1; // a little late, as the thread is
                EXPECT_NEAR(state->live.metronome.tick(now_ms, true), due_ms + step_ms, 0.001);
                for (const auto& [key, velocity] : groove.steps[step])
                    expected.push_back(text_of(C::note_on(9, key, velocity)));
            }
            EXPECT_EQ(heard(), expected);
            state->live.metronome.tick(due_ms, false);
            EXPECT_THAT(heard(), ElementsAre(text_of(C::program_change(9, 0))));
        }
    value("POST /api/freeplay/metronome", R"({"enabled":true,"bpm":100,"drums":"Rock"})");
    state->live.metronome.tick(0, true);
    EXPECT_THAT(heard(), ElementsAre(text_of(C::note_on(9, 76, 112)))) << "no groove has this name";
}

TEST_F(Live, TheMusicLoopsCleanlyAndStopsAtOnce) {
    for (u32 phase = 0; phase < ambient_patterns().size(); ++phase) {
        SCOPED_TRACE(phase);
        const AmbientPattern& pattern = ambient_patterns()[phase];
        const f64 loop_ms = AmbientPattern::steps * 60'000 / pattern.steps_per_minute;
        value("POST /api/ambient/state", fmt::format(R"({{"scene":" Learn ","phase_order":{}}})", phase));
        state->live.music.tick(0, false);
        EXPECT_THAT(heard(), Contains(StartsWith(R"({"NoteOn":{"channel":12)")));
        const auto play = [&](f64 from_ms) {
            for (f64 ms = from_ms; ms < from_ms + loop_ms; ms += 2) state->live.music.tick(ms, false);
            return heard();
        };
        play(2);
        const auto second_round = play(loop_ms + 2);
        EXPECT_EQ(play(2 * loop_ms + 2), second_round);

        std::vector<std::string> last_round = play(3 * loop_ms + 2);
        state->live.music.tick(4 * loop_ms, true);
        std::ranges::copy(heard(), std::back_inserter(last_round));
        EXPECT_EQ(last_round.back(), text_of(C::set_channel_gain(14, 127))) << "for scores on this channel";
        EXPECT_EQ(last_round.end()[-2], text_of(C::control_change(14, 120, 0)))
            << "its last notes would swell";
        std::map<std::string, bool> sounding; // by channel and key
        for (const std::string& command : last_round)
            for (const json::Object event = json::parse<json::Value>(command)->object();
                 const auto& [kind, note] : event)
                sounding[json::compact(json::Array{note["channel"], note["key"]})] = kind == "NoteOn";
        for (const auto& [note, is_on] : sounding) EXPECT_FALSE(is_on) << note;
    }
    EXPECT_THAT(ask("POST /api/ambient/state", R"({"scene":"shop"})"), HasSubstr(R"("scene":"silent")"));
    EXPECT_THAT(ask("POST /api/ambient/state", R"({"active":true})"), HasSubstr(R"("scene":"title")"));
}

TEST_F(Live, SettingsBecomeSoundAndDevices) {
    const std::string account = new_account();
    const auto apply = [&](const auto& change) {
        EXPECT_TRUE(state->progress.store.change_settings(account, [&](AccountSettings& row) {
            AccountSettingsDto settings = read_settings(row);
            change(settings);
            write_settings(settings, row);
        }));
        heard();
        apply_account_settings(*state, account);
        return heard();
    };
    const auto commands = apply([](AccountSettingsDto& settings) {
        settings.instrument_volume = 0.5;
        settings.metronome_volume = 7;
        settings.active_instrument = InstrumentKind::Guitar;
        settings.guitar_tone_program = 27;
        settings.audio_latency_offset_ms = 900;
        settings.midi_manual_lock = true;
        settings.midi_input_device = " Piano ";
    });
    EXPECT_THAT(commands, testing::IsSupersetOf(
                              {text_of(C::set_channel_gain(0, 64)), text_of(C::set_channel_gain(8, 99)),
                               text_of(C::set_channel_gain(9, 127)), text_of(C::program_change(0, 27))}));
    EXPECT_EQ(state->live.input.latency_ms, 500);
    EXPECT_EQ(state->live.midi.status().input_label, "Piano");
    EXPECT_EQ(state->live.midi.status().output_name, std::nullopt) << "none is chosen";
    value("POST /api/hardware/test-tone");
    EXPECT_THAT(heard(), ElementsAre(text_of(C::program_change(0, 0)), text_of(C::note_on(0, 69, 96)),
                                     text_of(C::program_change(0, 27))))
        << "the player has their own voice again";
}

TEST_F(Live, AChangeOfSettingsReachesWhatItIsFor) {
    const std::string ada = new_account(), bob = new_account("Bob");
    const auto put = [&](const std::string& account, const std::string& settings) {
        value("PUT /api/accounts/" + account + "/settings", settings);
    };
    LiveSession& live = *begin(); // somebody with a piano tries a guitar lesson, which brings its voice
    live.account_id = ada;
    live.instrument = InstrumentKind::Guitar;
    const struct {
        const char* settings;
        u8 in_lesson, afterwards;
    } cases[] = {
        {R"({"instrument_volume":0.5})", 5, 0},    {R"({"piano_tone_program":1})", 5, 1},
        {R"({"guitar_tone_program":28})", 28, 1},  {R"({"active_instrument":"bass"})", 28, 33},
        {R"({"guitar_tone_program":25})", 25, 33},
    };
    for (const auto& [settings, in_lesson, afterwards] : cases) {
        put(ada, settings);
        EXPECT_EQ(live.tone_program, in_lesson) << settings;
        EXPECT_EQ(heard_voice(state->live), in_lesson) << settings;
        EXPECT_EQ(state->live.input.voice, afterwards) << settings;
    }

    heard();
    put(bob, R"({"audio_latency_offset_ms":150,"instrument_volume":0.1,"guitar_tone_program":30})");
    EXPECT_THAT(heard(), IsEmpty()) << "Ada plays";
    EXPECT_EQ(state->live.input.latency_ms, 0);
    value("POST /api/accounts/" + bob + "/select");
    EXPECT_EQ(state->live.input.latency_ms, 150);
}

TEST_F(Live, ASoundFontThatIsGoneHindersNoOtherSetting) {
    const std::string address = "PUT /api/accounts/" + new_account() + "/settings";
    const Path file = folder / "grand.sf2";
    std::filesystem::copy_file(paths.builtin_soundfont(), file);
    const std::string choice =
        fmt::format(R"({{"soundfont_path":"{}","instrument_volume":0.5}})", file.string());
    value(address, choice);
    EXPECT_EQ(state->live.audio.soundfont(), file);
    std::filesystem::remove(file);
    value(address, R"({"instrument_volume":0.6})");
    value(address, choice); // as an interface that sends all it knows
    value(address, R"({"soundfont_path":null})");
    EXPECT_EQ(state->live.audio.soundfont(), paths.builtin_soundfont());
    EXPECT_THAT(ask(address, choice), StartsWith("400"));
}

TEST_F(Live, AStartRenewsOldSettingsOnceAndFollowsThem) {
    struct Case {
        json::Value before, gate_after;
    };
    const Case cases[] = {
        {{{"noise_gate_db", -70}}, -54.0},
        {{{"noise_gate_db", -64.9}, {"v051_guitar_monitor_migrated", false}}, -64.9},
        {{{"noise_gate_db", -70}, {"v051_guitar_monitor_migrated", true}}, -70},
    };
    for (const auto& [before, gate_after] : cases) {
        const std::string account = new_account();
        EXPECT_TRUE(state->progress.store.change_settings(account, [&](AccountSettings& row) {
            row.extra_json = before;
            row.extra_json.make_object()["piano_tone_program"] = 3;
        }));
        EXPECT_TRUE(state->progress.store.touch_account(account));
        restart(std::make_shared<ScriptedAudio>(std::vector<std::string>{"A"}));
        const json::Value extra = state->progress.store.get_settings(account)->extra_json;
        EXPECT_EQ(extra["noise_gate_db"], gate_after);
        EXPECT_EQ(extra["v051_guitar_monitor_migrated"], json::Value(true));
        EXPECT_EQ(state->progress.active_account.id(), account) << "the one that was active last";
        EXPECT_EQ(state->live.input.voice, 3);
    }

    const std::string address = " /api/accounts/" + new_account() + "/settings";
    value("PUT" + address, R"({"guitar_monitor_enabled":false,"noise_gate_db":-70})");
    const std::string chosen = ask("GET" + address);
    restart(std::make_shared<ScriptedAudio>(std::vector<std::string>{"A"}));
    EXPECT_EQ(ask("GET" + address), chosen) << "its settings are not old";
}

TEST_F(Live, APluckedStringIsHeardShownAndGraded) {
    const auto pluck = [&](int note) {
        return ask("POST /api/hardware/virtual-guitar-pluck",
                   fmt::format(R"({{"midi_note":{},"duration_secs":0.3}})", note));
    };
    state->live.strings.change(
        [](StringSettings& settings) { settings.instrument = InstrumentKind::Guitar; });
    EXPECT_EQ(pluck(64), R"(200 {"ok":true,"samples_injected":15600})");
    wait_until([&] {
        return state->live.strings.tuner().pluck_seq == 1 && state->live.input.held().pitches.empty();
    });
    EXPECT_EQ(state->live.strings.tuner().last_note_midi, 64);
    EXPECT_EQ(state->live.strings.tuner().last_pluck_quality, "clean");
    EXPECT_THAT(heard(), testing::IsSupersetOf({text_of(C::note_off(0, 64))}));

    state->live.strings.change([](StringSettings& settings) { settings.guitar.tuning.open_midi[0] = 38; });
    pluck(59);
    wait_until([&] { return state->live.input.held().pitches.empty(); });
    EXPECT_EQ(state->live.strings.tuner().last_note_midi, 59) << "with another tuning";

    const auto practise = [&](SongScore score, PracticeMode mode) {
        auto live = std::make_unique<LiveSession>(
            std::make_shared<const SongScore>(std::move(score)),
            SessionConfig{.mode = mode, .metronome_enabled = false, .count_in_bars = 0});
        live->instrument = InstrumentKind::Guitar;
        live->started = true;
        LiveSession* session = live.get();
        replace_session(state->live, std::move(live));
        advance(*session, 10);
        return session;
    };
    LiveSession* session =
        practise(test::piece({{0, 45}, {1000, 52}}, InstrumentKind::Guitar), PracticeMode::WaitForNotes);
    for (const int note : {45, 47, 52}) {
        pluck(note);
        wait_until([&] { return state->live.input.held().pitches.empty(); });
        advance(*session, 1000);
    }
    state->live.session.with([](const LiveSession* played) {
        EXPECT_EQ(played->session.status().hits, 2u);
        EXPECT_TRUE(played->session.finished());
    });

    session = practise(test::piece({{9000, 45}}, InstrumentKind::Guitar), PracticeMode::Continuous);
    session->session.set_free_regions({{0, 5000}});
    pluck(52);
    wait_until([&] { // what is made up in free bars counts, too: its beginning and its end
        return state->live.session.with(
            [](const LiveSession* free) { return free->session.input_log().size() == 2; });
    });
}

TEST_F(Live, WhoPlaysThePianoHasNoStrings) {
    const std::string account = new_account();
    LiveSession& live = *begin({.mode = PracticeMode::WaitForNotes, .count_in_bars = 0});
    live.started = true;
    advance(live, 10);
    value("POST /api/freeplay/record/start",
          fmt::format(R"({{"account_id":"{}","instrument":"piano"}})", account));
    press(state->live, {60, 100});
    heard();
    for (const bool practising : {true, false}) {
        if (!practising) {
            replace_session(state->live, nullptr);
            press(state->live, {60, 100});
            heard();
        }
        const u64 plucks = state->live.strings.tuner().pluck_seq;
        for (const int note : {60, 64}) // a microphone hears the key, and another one
            value("POST /api/hardware/virtual-guitar-pluck", fmt::format(R"({{"midi_note":{}}})", note));
        wait_until([&] { return state->live.strings.tuner().pluck_seq == plucks + 2; });
        EXPECT_THAT(heard(), IsEmpty());
        EXPECT_THAT(state->live.input.held().pitches, ElementsAre(60));
        EXPECT_EQ(state->live.input.held().recorded_notes, practising ? 1 : 2);
        if (practising) {
            EXPECT_EQ(live.session.status().accuracy_pct, 100);
        }
    }
}

TEST_F(Live, AMicrophoneIsNotPlayedWhileThePianoIs) {
    const std::string account = new_account();
    const auto devices = std::make_shared<ScriptedAudio>(std::vector<std::string>{"Speakers"});
    devices->plug_in_inputs({{"USB Audio", true, 48000, 1}});
    restart(devices);
    wait_until([&] { return devices->recording().has_value(); });
    const auto hum = [&] {
        f32 loudest = 0;
        for (int i = 0; i < 50; ++i) {
            std::vector<f32> samples(480);
            for (std::size_t k = 0; k < samples.size(); ++k) samples[k] = k % 100 < 50 ? 0.5f : -0.5f;
            devices->record("USB Audio", std::move(samples));
            std::this_thread::sleep_for(1ms);
            for (const f32 sample : devices->pump(480))
                if (i >= 25) loudest = std::max(loudest, std::abs(sample));
        }
        return loudest;
    };
    const auto play = [&](const std::string& instrument) {
        value("PUT /api/accounts/" + account + "/settings",
              fmt::format(R"({{"active_instrument":"{}"}})", instrument));
    };
    EXPECT_LT(hum(), 1e-4f);
    play("guitar");
    EXPECT_GT(hum(), 0.1f);
    value("POST /api/session/start",
          fmt::format(R"({{"account_id":"{}","source_type":"freeplay","source_id":"","instrument":"piano"}})",
                      account));
    EXPECT_LT(hum(), 1e-4f);
}

TEST_F(Live, DevicesAnswerByTheirNames) {
    const std::pair<std::string, std::string> cases[] = {
        {R"(midi/connect {"device_name":"Organ"})", R"(404 {"error":"MIDI port not found: Organ"})"},
        {R"(midi/connect {"device_name":" Piano "})",
         R"(200 {"connected_midi_input":"Piano","connected_midi_ports":["Piano"]})"},
        {R"(midi/connect {"device_name":"  "})",
         R"(200 {"connected_midi_input":null,"connected_midi_ports":[]})"},
        {"test-tone  ", R"(200 {"instrument":"piano","midi_note":69,"ok":true,"program":0})"},
        {R"(test-tone {"instrument":"guitar","program":200})",
         R"(200 {"instrument":"guitar","midi_note":52,"ok":true,"program":127})"},
        {R"(test-tone {"instrument":"drums"})", R"(400 {"error":"invalid test-tone payload: )"},
        {R"(virtual-midi {"kind":"note_on"})", R"(400 {"error":"missing 'pitch' for note_on"})"},
        {R"(virtual-midi {"kind":"Sustain"})", R"(400 {"error":"unknown virtual-midi kind 'Sustain'"})"},
        {R"(audio/connect {"device_name":"Jack"})", R"(404 {"error":"Audio input device not found: Jack"})"},
        {R"(audio/connect {"device_name":"Virtual"})",
         R"(200 {"audio_input_channel":null,"connected_audio_input":null,"sample_rate":48000)"},
        {"calibrate-noise-floor {}", R"(200 {"ambient_db":-120)"}, // nothing was heard yet
        {"guitar/auto-calibrate {}", R"(200 {"noise_floor_db":-56)"},
        {"guitar/auto-calibrate {", R"(400 {"error":"invalid calibrate payload: )"},
    };
    for (const auto& [request, answer] : cases) {
        const auto [route, body] = *split_once(request, ' ');
        EXPECT_THAT(ask("POST /api/hardware/" + std::string(route), std::string(body)), StartsWith(answer))
            << request;
    }
    const auto devices = value("GET /api/hardware/devices");
    EXPECT_EQ(text(devices["midi_inputs"][1]["name"]), "Piano");
    EXPECT_EQ(text(devices["midi_outputs"][0]["name"]), "Module");
    EXPECT_EQ(devices["tunings"].array().size(), 8u);
}

} // namespace
} // namespace zorv

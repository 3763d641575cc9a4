// From a struck key to the synthesiser, while a long piece plays and ten viewers follow it.

#include "base/random.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/client.hpp"
#include "desktop/http/server.hpp"
#include "engine/pieces.hpp"
#include "live/audio/host.hpp"
#include "live/scheduler.hpp"
#include "live/session_slot.hpp"
#include "live/telemetry_feed.hpp"
#include "midi/manager.hpp"
#include "midi/scripted_midi.hpp"
#include "progress/contents.hpp"

#include <benchmark/benchmark.h>
#include <ctime>
#include <fstream>
#include <thread>

namespace zorv {
namespace {

using namespace std::chrono_literals;

// The running program without its sound device and its keyboard: audio is headless and writes its
// commands to a log, and a scripted MIDI port stands for the piano. A benchmark strikes keys on
// the port and later reads from the log when they arrived.
struct Stage {
    Stage() {
        std::filesystem::create_directories(paths.soundfonts_dir());
        // Plugged in before auto_connect_inputs below, which can only connect what is there.
        midi->plug_in({"Piano"});
        AudioSetup setup;
        setup.headless = true;
        setup.command_log = log;
        const CourseManifest none;
        state.emplace(paths, "server",
                      Contents{*Repository::open(paths.db_path()), Courses({none, none, none}), {}},
                      *AudioHost::start(paths.soundfonts_dir(), std::move(setup)), midi);
        (void)state->live.midi.auto_connect_inputs();
    }
    ~Stage() {
        // The scheduler was built on state->live, so it has to go before the state, and the folder
        // goes last, when its users are gone. key_to_sound has called shut_down by then, so that
        // must bear a second call.
        state->shut_down();
        scheduler.reset();
        state.reset();
        std::filesystem::remove_all(paths.data_root);
    }
    void play(u64 notes) {
        auto live = std::make_unique<LiveSession>(
            std::make_shared<const SongScore>(test::random_piece(1, notes)), SessionConfig{});
        // Set while this function still owns the session alone, before replace_session hands it
        // on.
        live->started = true;
        replace_session(state->live, std::move(live));
    }

    const DataPaths paths{{}, std::filesystem::temp_directory_path() / ("stage-" + new_uuid()), {}};
    const Path log = paths.data_root / "sound.log";
    const std::shared_ptr<ScriptedMidi> midi = std::make_shared<ScriptedMidi>();
    std::optional<AppState> state;
    std::optional<Scheduler> scheduler;
};

void key_to_sound(benchmark::State& run) {
    Stage stage;
    AppState& state = *stage.state;
    Server server({all_routes(state), {}}, state.live.telemetry);
    // Port 0 lets the system choose a free one; the viewers connect to the port returned here.
    const u16 port = *server.listen(0);
    server.start([](int) {});
    std::atomic<u64> frames = 0;
    std::vector<std::jthread> viewers;
    for (int i = 0; i < 10; ++i)
        viewers.emplace_back([&, port](std::stop_token stop) {
            Client client(port);
            client.send(open_telemetry);
            while (!stop.stop_requested() && !client.receive().empty()) ++frames;
        });
    stage.play(static_cast<u64>(run.range(0)));
    stage.scheduler.emplace(state.live);

    std::vector<f64> struck_ms;
    const f64 begin_ms = state.live.clock_ms();
    const std::clock_t begin = std::clock();
    for (auto _ : run) {
        // Waits of 3 to 8 ms at random, so that the strikes do not fall into step with the
        // scheduler's own rhythm.
        std::this_thread::sleep_for(std::chrono::microseconds(3000 + random_u64() % 5000));
        // Noted before the key is struck, so the wait includes the whole way through the MIDI
        // input.
        struck_ms.push_back(state.live.clock_ms());
        stage.midi->play("Piano", {0x90, 1, 1}); // a key that no piece has
    }
    const f64 length_ms = state.live.clock_ms() - begin_ms;
    // Processor time of the whole process against the time that passed: half a second of work in
    // ten seconds gives 5, and several busy cores can give more than 100.
    run.counters["core_pct"] = 100.0 * (std::clock() - begin) / CLOCKS_PER_SEC / (length_ms / 1000);
    // Divided by the ten viewers, so this is the rate that one of them sees.
    run.counters["frames_per_s"] = frames / 10.0 / (length_ms / 1000);
    // Gives the last strikes time to reach the log before it is read.
    std::this_thread::sleep_for(20ms);

    std::vector<f64> waits;
    std::ifstream log(stage.log);
    // The log line of the nth strike is paired with the nth noted time, so the size of waits is
    // also the index of the next strike. This holds only while strikes arrive in order and no
    // other note has key 1 with velocity 1.
    for (std::string line; std::getline(log, line) && waits.size() < struck_ms.size();)
        if (line.find(R"("key":1,"velocity":1})") != line.npos)
            waits.push_back((*json::parse<json::Value>(line))["ms"].number().value_or(0) -
                            struck_ms[waits.size()]);
    std::ranges::sort(waits);
    // Of 1,500 sorted waits, these are the ones at index 750 and 1485.
    run.counters["median_ms"] = waits[waits.size() / 2];
    run.counters["p99_ms"] = waits[waits.size() * 99 / 100];
    for (auto& viewer : viewers) viewer.request_stop();
    state.shut_down();
    server.stop();
    server.wait();
}
BENCHMARK(key_to_sound)->Arg(100)->Arg(2000)->Iterations(1500)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv

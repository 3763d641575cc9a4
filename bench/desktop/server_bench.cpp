// What serving costs: the wait for an answer, live frames for ten viewers, and a start.

#include "desktop/api/routes.hpp"
#include "desktop/app/scheduler.hpp"
#include "desktop/client.hpp"
#include "desktop/http/server.hpp"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <csignal>
#include <sys/wait.h>

namespace zorv {
namespace {

using Clock = std::chrono::steady_clock;

// The order of the members matters: the routes and the server are made from `state`, and `port`
// comes from the server. Listening and starting are separate steps, so that the port is known
// before the server runs.
struct Running {
    AppState state{DataPaths{}, "server"};
    Server server{{all_routes(state), {}}, state.telemetry};
    const u16 port = server.listen(0).value();

    void start() {
        server.start([](int) {});
    }
    ~Running() { state.shut_down(); }
};

// Client and server share this process, unlike in the benchmark that starts the program.
void health(benchmark::State& run) {
    Running program;
    program.start();
    Client client(program.port);
    std::vector<f64> waits;
    for (auto _ : run) {
        const auto before = Clock::now();
        client.send("GET /api/health HTTP/1.1\r\nHost: localhost\r\n\r\n");
        client.receive_until("]}");
        waits.push_back(std::chrono::duration<f64, std::milli>(Clock::now() - before).count());
    }
    std::ranges::nth_element(waits, waits.begin() + waits.size() / 2);
    run.counters["median_ms"] = waits[waits.size() / 2];
}
BENCHMARK(health)->UseRealTime();

/// The viewers are a process of their own, so that this one's time is the program's.
void ten_viewers(benchmark::State& run) {
    constexpr auto length = std::chrono::seconds(5);
    Running program;
    // The fork comes before the server is started and the scheduler made, because a child keeps
    // only the thread that forked. The port is already known to it.
    const pid_t viewers = ::fork();
    if (viewers == 0) {
        std::vector<std::thread> threads;
        for (int i = 0; i < 10; ++i)
            threads.emplace_back([&] {
                Client client(program.port);
                client.send(open_telemetry);
                client.receive_all();
            });
        // The child leaves by `_exit`, so that neither its copy of `program` is destroyed nor the
        // exit handlers run a second time.
        for (auto& thread : threads) thread.join();
        ::_exit(0);
    }
    program.start();
    Scheduler scheduler(program.state);
    for (auto _ : run) {
        // `std::clock` counts the processor time of this process alone, over all its threads: 0.4
        // s used in 5 s are 8 percent.
        const std::clock_t before = std::clock();
        std::this_thread::sleep_for(length);
        const f64 seconds = static_cast<f64>(std::clock() - before) / CLOCKS_PER_SEC;
        run.counters["percent_of_a_core"] = 100 * seconds / std::chrono::duration<f64>(length).count();
    }
    // Runs while the scheduler still exists, and once more in the destructor of `Running`. The
    // viewers are then killed and waited for, so that no dead child is left behind.
    program.state.shut_down();
    ::kill(viewers, SIGKILL);
    ::waitpid(viewers, nullptr, 0);
}
BENCHMARK(ten_viewers)->Iterations(1)->UseRealTime();

void version(benchmark::State& run) {
    for (auto _ : run)
        if (std::system(PROGRAM " --version >/dev/null") != 0) run.SkipWithError("the program fails");
}
BENCHMARK(version)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv

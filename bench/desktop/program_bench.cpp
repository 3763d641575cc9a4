// What the running program costs: the wait for an answer, live frames for ten viewers, and a start.

#include "desktop/client.hpp"
#include "desktop/program.hpp"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <ctime>
#include <fmt/format.h>
#include <thread>

namespace zorv {
namespace {

f64 milliseconds(std::chrono::nanoseconds time) { return static_cast<f64>(time.count()) / 1e6; }

void health(benchmark::State& run) {
    Program program({"--server-only", "--port", "0"});
    Client client(program.port());
    std::vector<f64> waits;
    for (auto _ : run) {
        const auto before = std::chrono::steady_clock::now();
        client.send("GET /api/health HTTP/1.1\r\nHost: localhost\r\n\r\n");
        // The request leaves the connection open, so the end of the answer is known by its closing
        // characters, not by the end of the stream.
        client.receive_until("]}");
        waits.push_back(milliseconds(std::chrono::steady_clock::now() - before));
    }
    // Only the middle value has to be in place. With an even count it is the upper of the two
    // middle ones: of four waits, the third shortest.
    std::ranges::nth_element(waits, waits.begin() + waits.size() / 2);
    run.counters["median_ms"] = waits[waits.size() / 2];
}
BENCHMARK(health)->UseRealTime();

// Reads the processor clock of another process, which adds up the time of all its threads.
std::chrono::nanoseconds processor_time(pid_t process) {
    clockid_t clock{};
    timespec time{};
    ::clock_getcpuclockid(process, &clock);
    ::clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

void viewers(benchmark::State& run) {
    Program program({"--server-only", "--port", "0"});
    const u16 port = program.port();
    std::vector<std::jthread> threads;
    for (int i = 0; i < run.range(0); ++i)
        threads.emplace_back([port] {
            Client client(port);
            client.send(open_telemetry);
            client.receive_all();
        });
    constexpr auto length = std::chrono::seconds(5);
    for (auto _ : run) {
        // Processor time used is divided by time passed: 250 ms used in the 5 s give 100 * 250 /
        // 5000 = 5 percent. Several busy threads can bring it above 100.
        const auto before = processor_time(program.process());
        std::this_thread::sleep_for(length);
        run.counters["percent_of_a_core"] =
            100 * milliseconds(processor_time(program.process()) - before) / milliseconds(length);
    }
    // Ends the program so that the viewers' connections close and `receive_all` returns. The
    // threads are joined before `program` is destroyed, and would otherwise keep this function
    // waiting.
    program.signal(SIGTERM);
}
BENCHMARK(viewers)->Arg(0)->Arg(10)->Iterations(1)->UseRealTime();

/// How often any of its threads wakes, with nobody there and no music.
void rest(benchmark::State& run) {
    Program program({"--server-only", "--port", "0"});
    Client client(program.port());
    client.send("POST /api/ambient/state HTTP/1.1\r\nHost: localhost\r\n"
                "Content-Type: application/json\r\nContent-Length: 16\r\nConnection: close\r\n\r\n"
                R"({"active":false})");
    client.receive_all();
    // Adds up, over the threads, how often each gave up the processor of its own accord to wait.
    const auto wakes = [&] {
        u64 sum = 0;
        for (const auto& thread :
             std::filesystem::directory_iterator(fmt::format("/proc/{}/task", program.process()))) {
            const std::string status = read_start(thread.path() / "status", 4096).value_or("");
            // The line break in front keeps this from matching inside
            // `nonvoluntary_ctxt_switches`.
            constexpr std::string_view before = "\nvoluntary_ctxt_switches:\t";
            const std::string_view count =
                std::string_view(status).substr(status.find(before) + before.size());
            sum += parse_number<u64>(count.substr(0, count.find('\n'))).value_or(0);
        }
        return sum;
    };
    constexpr int seconds = 10;
    std::this_thread::sleep_for(std::chrono::seconds(35)); // then it lets go of the speakers
    for (auto _ : run) {
        // The counts run from each thread's start, so the difference is what matters: 250 more in
        // 10 s are 25 wakes a second.
        const u64 before = wakes();
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        run.counters["wakes_per_s"] = static_cast<f64>(wakes() - before) / seconds;
    }
}
BENCHMARK(rest)->Iterations(1)->UseRealTime();

void version(benchmark::State& run) {
    // The command runs through a shell, whose own start is part of the time.
    const std::string command = test::program.string() + " --version >/dev/null";
    for (auto _ : run)
        if (std::system(command.c_str()) != 0) run.SkipWithError("the program fails");
}
BENCHMARK(version)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv

// What a learner waits for: the course, the songs and the shop, the start of a lesson, a change while it
// runs, and its result. The account has 5,000 takes behind it, or as many waves of endless practice.

#include "base/random.hpp"
#include "db/repository.hpp"
#include "desktop/client.hpp"
#include "desktop/program.hpp"

#include <benchmark/benchmark.h>
#include <chrono>
#include <fmt/format.h>
#include <thread>

namespace zorv {
namespace {

// Runs the real program on a free port with one account and 5,000 takes behind it. The account and
// the requests go over HTTP, as a page would send them, but the takes are written straight into
// the database file, which spares 5,000 sessions.
class Learner {
public:
    // The pointer to a member chooses what the history consists of: lessons, waves or duels. The
    // account is created first, because old_take writes its id into each take.
    explicit Learner(PerformanceAttempt (Learner::*take)(int) const = &Learner::old_take) {
        const std::string account = post("accounts", R"({"display_name":"Ada","avatar_id":""})");
        // Skips the 7 characters of the searched text and takes the 36 characters of the id.
        id_ = account.substr(account.find(R"({"id":")") + 7, 36);
        auto store = Repository::open(program_.folder() / "quillomere.db").value();
        // value() throws when an insert fails, so no benchmark runs on a shorter history.
        for (int i = 0; i < 5000; ++i) store->insert_attempt((this->*take)(i)).value();
    }

    std::string post(const std::string& path, const std::string& body) {
        return ask(port_, "POST /api/" + path, "Content-Type: application/json\r\n", body);
    }
    std::string course() const { return get("curriculum/piano?account_id=" + id_); }
    std::string library() const { return get("library/" + id_); }
    std::string shop() const { return get("shop/" + id_); }
    std::string start() {
        return post("session/start",
                    R"({"account_id":")" + id_ +
                        R"(","source_type":"lesson","source_id":"p8_u01_l1","instrument":"piano"})");
    }

    std::string start_wave() {
        return post("session/start",
                    R"({"account_id":")" + id_ +
                        R"(","source_type":"endless_practice","source_id":"","instrument":"piano"})");
    }

    std::string start_duel() {
        return post("session/start",
                    R"({"account_id":")" + id_ +
                        R"(","source_type":"competitive","source_id":"sight_reading","instrument":"piano"})");
    }
    std::string ghosts() const { return get("ghosts/" + id_ + "/piano"); }
    std::string week() const { return get("weekly/" + id_ + "/piano"); }

    /// Of any kind, with the points of half a minute.
    PerformanceAttempt old_duel(int number) const {
        // Chosen by the remainder of the number, so the three kinds are spread evenly through the
        // history.
        constexpr std::string_view kinds[] = {"sight_reading", "rhythm_blitz", "memory_duel"};
        std::string scores;
        // 80 rising scores, 0, 300, 600 and so on up to 23,700. The total below is 24,000 plus the
        // number, so it lies above the last score and differs from take to take.
        for (int step = 0; step < 80; ++step) scores += fmt::format("{}{}", step == 0 ? "" : ",", step * 300);
        PerformanceAttempt take = old_take(number);
        take.mode = "competitive";
        take.source_id = kinds[number % 3];
        // Replaces exactly the 12 characters of the empty ghost that old_take has written. Were
        // that text spelled differently there, find would return npos and replace would throw. The
        // doubled braces are single ones in the result, as fmt requires.
        take.breakdown_json.replace(
            take.breakdown_json.find(R"("ghost":null)"), 12,
            fmt::format(
                R"("ghost":{{"recipe":{{"candidate":3,"fingerprints":[1,2],"learned_skills":null,"opponent":{{"kind":"matched"}},"player_mu":900.0,"seed":{}}},"scores":[{}],"step_ms":500.0,"total":{}}})",
                number, scores, 24000 + number));
        return take;
    }

    /// With all that a learner's model remembers.
    PerformanceAttempt old_wave(int number) const {
        std::string heard;
        // The shift leaves 53 bits, which a double holds exactly, so the numbers survive any JSON
        // reader. Neighbouring waves overlap: wave 0 mixes 0 to 399 and wave 1 mixes 2 to 401, so
        // they share 398 values.
        for (u64 i = 0; i < 400; ++i)
            heard += fmt::format("{}{}", i == 0 ? "" : ",", mix64(static_cast<u64>(number) * 2 + i) >> 11);
        PerformanceAttempt take = old_take(number);
        take.mode = "endless_practice";
        take.source_id = "";
        // Works like the ghost in old_duel: the 14 characters must appear in old_take's breakdown
        // just as they are written here.
        take.breakdown_json.replace(take.breakdown_json.find(R"("learner":null)"), 14,
                                    fmt::format(R"("learner":{{"fingerprints":[{}]}})", heard));
        return take;
    }

private:
    std::string get(const std::string& path) const { return ask(port_, "GET /api/" + path); }
    // The common base of all three histories; old_duel and old_wave change its mode, its source
    // and one null in its breakdown.
    PerformanceAttempt old_take(int number) const {
        PerformanceAttempt take;
        take.account_id = id_;
        take.mode = "lesson";
        // Every fourth take is of the lesson that start() opens, so that lesson has 1,250 takes of
        // its own.
        take.source_id = number % 4 == 0 ? "p8_u01_l1" : "p8_u01_l2";
        take.instrument = "piano";
        take.accuracy = 60;
        take.notes_total = 80;
        take.notes_hit = 50;
        std::string bars;
        // Twelve weak bars: bar 1 runs from 2000.25 to 3999.5 ms and bar 2 from 4000.5 to 5999.5.
        for (int bar = 1; bar <= 12; ++bar)
            bars += fmt::format(R"({}{{"accuracy_pct":40.0,"end_ms":{},"measure_number":{},"start_ms":{}}})",
                                bar == 1 ? "" : ",", bar * 2000 + 1999.5, bar, bar * 2000.25);
        take.breakdown_json = fmt::format(
            R"({{"avg_offset_ms":12.3,"fingerprints":[],"ghost":null,"hand_filter":"both","learner":null,"parts":null,"passed":false,"played_ms":60000,"practice_mode":"continuous","rival_outcome":null,"stars":0,"tempo_factor":1.0,"used_sustain_pedal":false,"variant":0,"weak_measures":[{}]}})",
            bars);
        // Take 0 is a minute old and each further one a minute older, so the history is inserted
        // from new to old and reaches back about three and a half days.
        take.recorded_at = now() - std::chrono::minutes(number + 1);
        return take;
    }

    // Declared before port_, which is read from it; members are initialised in this order.
    Program program_{{"--server-only", "--port", "0"}};
    const u16 port_ = program_.port();
    std::string id_;
};

/// Times `request` alone, and expects it to succeed.
void measure(benchmark::State& run, const auto& prepare, const auto& request) {
    // prepare runs before the clock starts, so a benchmark can set up each round without paying
    // for it. The time is handed over by SetIterationTime, which counts only if the benchmark is
    // registered with UseManualTime.
    for (auto _ : run) {
        prepare();
        const auto before = std::chrono::steady_clock::now();
        const std::string answer = request();
        const std::chrono::duration<f64> time = std::chrono::steady_clock::now() - before;
        // Checked after the time was taken. The beginning of the answer becomes the error text, so
        // a refusal by the server shows its own words.
        if (!answer.starts_with("HTTP/1.1 200")) run.SkipWithError(answer.substr(0, 500).c_str());
        run.SetIterationTime(time.count());
    }
}

void page(benchmark::State& run, std::string (Learner::*request)() const) {
    // One learner serves all iterations, and its history is written before the first of them.
    const Learner learner;
    measure(
        run, [] {}, [&] { return (learner.*request)(); });
}
BENCHMARK_CAPTURE(page, course, &Learner::course)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(page, library, &Learner::library)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(page, shop, &Learner::shop)->UseManualTime()->Unit(benchmark::kMillisecond);

void lesson_start(benchmark::State& run) {
    Learner learner;
    // Nothing finishes the lesson between rounds, so from the second round on a start meets the
    // session of the round before.
    measure(
        run, [] {}, [&] { return learner.start(); });
}
// With a fixed count the function is not run again to find a suitable number of iterations, which
// would build the program and its 5,000 takes anew each time.
BENCHMARK(lesson_start)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(200);

void lesson_control(benchmark::State& run) {
    Learner learner;
    // The control request below acts on a running session, so one is started here, outside the
    // timing.
    learner.start();
    measure(
        run, [] {},
        [&] { return learner.post("session/control", R"({"action":"set_hand","value":"both"})"); });
}
BENCHMARK(lesson_control)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(500);

void lesson_finish(benchmark::State& run) {
    Learner learner;
    // A finish ends the session, so each round needs a new one, in this order: start, play, then a
    // note to be graded.
    const auto play_a_note = [&] {
        learner.start();
        learner.post("session/control", R"({"action":"play"})");
        learner.post("hardware/virtual-midi", R"({"kind":"note_on","pitch":66})");
        // A moment for the note to get through to the session before the finish is asked for.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    };
    measure(run, play_a_note, [&] { return learner.post("session/finish", ""); });
}
BENCHMARK(lesson_finish)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(100);

void wave_start(benchmark::State& run) {
    Learner learner(&Learner::old_wave);
    measure(
        run, [] {}, [&] { return learner.start_wave(); });
}
BENCHMARK(wave_start)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(200);

void wave_finish(benchmark::State& run) {
    Learner learner(&Learner::old_wave);
    // The wave is finished at once and without a note, so the time is that of closing it against a
    // history of 5,000 waves.
    measure(
        run, [&] { learner.start_wave(); }, [&] { return learner.post("session/finish", ""); });
}
BENCHMARK(wave_finish)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(100);

void duel_start(benchmark::State& run) {
    // Starts a duel on a history in which every take carries a ghost with its 80 scores.
    Learner learner(&Learner::old_duel);
    measure(
        run, [] {}, [&] { return learner.start_duel(); });
}
BENCHMARK(duel_start)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(200);

void duel_page(benchmark::State& run, std::string (Learner::*request)() const) {
    // The same as page, but with duels in the history, since ghosts and the weekly page are about
    // those.
    const Learner learner(&Learner::old_duel);
    measure(
        run, [] {}, [&] { return (learner.*request)(); });
}
BENCHMARK_CAPTURE(duel_page, ghosts, &Learner::ghosts)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(duel_page, week, &Learner::week)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zorv

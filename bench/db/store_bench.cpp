// The store at the size that a school reaches: 50 accounts of 2,000 takes each.

#include "base/random.hpp"
#include "db/repository.hpp"
#include "db/tables.hpp"

#include <atomic>
#include <benchmark/benchmark.h>
#include <thread>

using namespace zorv;

namespace {

constexpr int accounts = 50, attempts = 2000;

/// As long as the grading of a take is in practice.
std::string breakdown(int n) {
    // Six bars of two seconds each. The number of the take varies the rest a little: take 7 is
    // passed, has 3 stars and lasted 95,007 ms.
    json::Array measures;
    for (int i = 0; i < 6; ++i)
        measures.push_back({{"measure_number", i},
                            {"start_ms", i * 2000.0},
                            {"end_ms", i * 2000.0 + 2000},
                            {"accuracy_pct", 61.5}});
    return json::compact(json::Value{{"avg_offset_ms", 12.25},
                                     {"fingerprints", json::Array{}},
                                     {"ghost", nullptr},
                                     {"hand_filter", "both"},
                                     {"passed", n % 3 != 0},
                                     {"played_ms", 95000 + n},
                                     {"practice_mode", "continuous"},
                                     {"stars", n % 4},
                                     {"tempo_factor", 1.0},
                                     {"used_sustain_pedal", false},
                                     {"variant", 3},
                                     {"weak_measures", measures}});
}

// A store filled once for all benchmarks of this file. Accounts, songs and lesson progress go in
// through the Repository, while the 100,000 takes go through a second connection to the same file.
// Later calls draw accounts from it in turn, and the destructor removes the folder.
class School {
public:
    School() {
        // Opened before anything else, since all that follows writes to this file, the second
        // connection below included.
        store = std::move(*Repository::open(file));
        for (int i = 0; i < accounts; ++i) ids.push_back(store->create_account("Ada", "")->id);
        std::vector<LibrarySong> songs(250);
        for (std::size_t i = 0; i < songs.size(); ++i) {
            songs[i].id = fmt::format("song-{}", i);
            // Every third song is for guitar, beginning with song 0: 84 of the 250, against 166
            // for piano.
            songs[i].instrument = i % 3 ? "piano" : "guitar";
        }
        (void)store->seed_songs(songs);
        for (const std::string& id : ids) {
            // The 150 lesson ids are the same that take() uses as source_id, so takes and progress
            // belong together.
            std::vector<LessonProgress> lessons(150);
            for (std::size_t i = 0; i < lessons.size(); ++i)
                lessons[i].lesson_id = fmt::format("lesson-{}", i);
            (void)store->save_lesson_progress(id, lessons);
        }
        // Takes of all accounts lie in the file as they came, mixed by time.
        const Instant start = now() - std::chrono::days(400);
        Connection db(file);
        // One transaction for all 100,000 rows; a commit for each row would make the setup wait
        // for the disk that many times.
        Transaction transaction(db);
        for (int n = 0; n < attempts; ++n)
            for (int i = 0; i < accounts; ++i) {
                PerformanceAttempt attempt = take(ids[i], n);
                // Replaces the time that take() has set. Takes of one account lie 280 minutes
                // apart, and accounts one minute apart. The last take falls 1999 * 280 + 49 =
                // 559,769 minutes after the start, which is almost 389 of the 400 days, so none
                // lies in the future.
                attempt.recorded_at = start + std::chrono::minutes(n * 280 + i);
                insert(db, attempt);
            }
        transaction.commit();
    }
    ~School() { std::filesystem::remove_all(folder); }

    // Static, because the benchmarks also use it to make new takes, which then keep the current
    // time. The number chooses the lesson: 7 and 157 both give lesson-7.
    static PerformanceAttempt take(const std::string& account, int n) {
        PerformanceAttempt attempt;
        attempt.id = new_uuid();
        attempt.account_id = account;
        attempt.mode = "lesson";
        attempt.source_id = fmt::format("lesson-{}", n % 150);
        attempt.instrument = "piano";
        attempt.accuracy = 91.5;
        attempt.notes_total = 80;
        attempt.breakdown_json = breakdown(n);
        attempt.recorded_at = now();
        return attempt;
    }

    // Goes round the accounts, so that consecutive iterations ask for different rows; with 50
    // accounts, the 51st call returns the first again. The counter is not atomic, so only the
    // benchmark's own thread may call this.
    const std::string& next_account() { return ids[turn++ % ids.size()]; }

    const std::filesystem::path folder = std::filesystem::current_path() / ("bench-" + new_uuid());
    // Built from folder, and therefore declared after it: members are initialised in the order of
    // their declaration.
    const std::filesystem::path file = folder / "store.db";
    std::unique_ptr<Repository> store;
    std::vector<std::string> ids;
    std::size_t turn = 0;
};

School& school() {
    // Filled on the first call. Each benchmark calls school() before its loop, which keeps the
    // filling out of the timing. Rows that one benchmark inserts remain for those that run after
    // it.
    static School school;
    return school;
}

void ListAttempts(benchmark::State& state) {
    School& s = school();
    for (auto _ : state)
        if (s.store->list_attempts(s.next_account(), {}, 2000)->size() < attempts)
            state.SkipWithError("rows are missing");
}
BENCHMARK(ListAttempts)->Unit(benchmark::kMillisecond);

void ListLatestAttempts(benchmark::State& state) {
    School& s = school();
    // The same list cut to 20 rows; compared with ListAttempts it shows what the limit saves.
    for (auto _ : state)
        if (s.store->list_attempts(s.next_account(), {}, 20)->size() < 20)
            state.SkipWithError("rows are missing");
}
BENCHMARK(ListLatestAttempts)->Unit(benchmark::kMillisecond);

void PracticeToday(benchmark::State& state) {
    School& s = school();
    // The last 24 hours, fixed once before the loop, so that all iterations ask for the same span.
    const Instant end = now(), begin = end - std::chrono::days(1);
    for (auto _ : state) benchmark::DoNotOptimize(s.store->practice_ms(s.next_account(), begin, end));
}
BENCHMARK(PracticeToday)->Unit(benchmark::kMillisecond);

void InsertAttempt(benchmark::State& state) {
    School& s = school();
    // Making the take, with its uuid and its breakdown, is part of the measured time.
    for (auto _ : state) benchmark::DoNotOptimize(s.store->insert_attempt(School::take(s.next_account(), 7)));
}
BENCHMARK(InsertAttempt)->Unit(benchmark::kMillisecond);

/// What the end of a lesson reads and writes, but for the history behind achievements: that is ListAttempts.
void FinishLesson(benchmark::State& state) {
    School& s = school();
    for (auto _ : state) {
        // One iteration is the whole sequence for one account, and the reference stays valid
        // because ids no longer changes after the constructor.
        const std::string& id = s.next_account();
        Repository& store = *s.store;
        const Day today = utc_day(now());
        (void)store.list_lesson_progress(id);
        (void)store.insert_attempt(School::take(id, 7));
        // Once the accounts have all had a turn, this lesson is already stored as completed, so
        // later rounds write over an existing state.
        LessonProgress lesson;
        lesson.lesson_id = "lesson-7";
        lesson.completed = lesson.unlocked = true;
        (void)store.save_lesson_progress(id, {lesson});
        (void)store.list_lesson_progress(id);
        (void)store.unlock_lessons(id, {"lesson-8"});
        (void)store.add_rewards(id, 20, 5, today);
        (void)store.advance_quests(id, today, {40, true, true});
        for (const char* instrument : {"piano", "guitar", "bass"}) {
            (void)store.list_matches(id, instrument, 500);
            (void)store.rating_or_default(id, instrument);
        }
        (void)store.list_songs(id);
        (void)store.list_achievements(id);
        (void)store.award_achievements(id, {{"first_note", 25, 15}});
        (void)store.list_attempts(id, "lesson-7", 20);
        (void)store.get_settings(id);
    }
}
BENCHMARK(FinishLesson)->Unit(benchmark::kMillisecond);

void Login(benchmark::State& state) {
    // Both login benchmarks register the same teacher and ignore the result, so each can run alone
    // or after the other.
    School& s = school();
    (void)s.store->register_account("teacher", "secret", "", "");
    for (auto _ : state)
        if (!s.store->login("teacher", "secret")) state.SkipWithError("refused");
}
BENCHMARK(Login)->Unit(benchmark::kMillisecond)->UseRealTime();

/// What a whole class at the login page means to those who practise. `worst_ms` is the longest wait of all.
void SettingsDuringLogins(benchmark::State& state) {
    School& s = school();
    (void)s.store->register_account("teacher", "secret", "", "");
    (void)s.store->touch_account(s.ids[0]); // the first write of a new log waits for the disk
    // Declared before the threads that use them. Locals are destroyed in reverse order, so the
    // threads are joined while both values still exist.
    std::atomic<bool> stop = false;
    std::atomic<int> logins = 0;
    std::vector<std::jthread> pupils;
    // With an argument of 0 nobody logs in, which gives the wait to compare with; with 8, as many
    // threads log in without a pause.
    for (int i = 0; i < state.range(0); ++i)
        pupils.emplace_back([&] {
            for (; !stop; ++logins) (void)s.store->login("teacher", "secret");
        });
    f64 worst = 0;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        (void)s.store->get_settings(s.next_account());
        // Kept apart from the reported time, which also contains the sleep below. An average would
        // hide a single long wait.
        worst = std::max(
            worst, std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start).count());
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // The threads watch this flag and not the stop token of jthread. If it stayed false, their
    // destructors would wait for ever.
    stop = true;
    state.counters["worst_ms"] = worst;
    state.counters["logins"] = logins.load();
}
// Both arguments take exactly 2,000 samples, since a maximum over more samples would tend to be
// larger by itself.
BENCHMARK(SettingsDuringLogins)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(2000)
    ->Arg(0)
    ->Arg(8);

} // namespace

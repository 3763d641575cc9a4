#pragma once
// All routes on a data folder of their own, asked as the server asks them, but without a network. The courses
// and the library are small: a piano course of four units, the second one beside the trail, an older guitar
// lesson, and three songs.

#include "base/random.hpp"
#include "db/database.hpp"
#include "desktop/api/routes.hpp"
#include "live/audio/host.hpp"
#include "live/soundfonts.hpp"
#include "midi/scripted_midi.hpp"
#include "printed.hpp"
#include "progress/contents.hpp"

#include <gmock/gmock.h>

namespace zorv {

/// The score of every lesson and song. Tests that play write it.
constexpr const char* small_score = "score.json";

/// Goes with the tests' scores, which count 500 ticks to a quarter.
inline BackingSpec small_band() {
    BackingSpec band;
    band.ppqn = 500;
    band.numerator = band.denominator = 4;
    band.swing_ratio = 0.5;
    band.tempo = {{0, 120}};
    band.chords.resize(1); // C
    band.sections = {{PlanSectionKind::A, 0, 2, "A", 1}};
    band.style_id = "heartbeat";
    band.density = 1;
    return band;
}

/// With two sets. Within its unit, each lesson needs the one before it.
inline LessonDef small_lesson(const std::string& id, std::vector<std::string> prerequisites) {
    LessonDef lesson;
    lesson.id = id;
    lesson.title = "Lesson " + id;
    lesson.prerequisites = std::move(prerequisites);
    lesson.pass_threshold_pct = 70;
    lesson.xp_reward = 30;
    lesson.coin_reward = 10;
    lesson.recommended_program = 11;
    lesson.design.emplace();
    lesson.design->success.target_pct = 80;
    lesson.design->variants.resize(2);
    for (design::Variant& set : lesson.design->variants) {
        set.score_rel_path = small_score;
        set.backing = small_band();
    }
    return lesson;
}

inline Courses small_courses() {
    CourseManifest piano{8, InstrumentKind::Piano, "Piano", {}};
    for (u32 order = 1; order <= 4; ++order) {
        UnitDef unit;
        unit.id = fmt::format("u{}", order);
        unit.title = fmt::format("Unit {}", order);
        unit.order = order;
        unit.optional = order == 2;
        unit.lessons = {small_lesson(unit.id + "_l1", {}), small_lesson(unit.id + "_l2", {unit.id + "_l1"})};
        piano.units.push_back(unit);
    }
    CourseManifest guitar{8, InstrumentKind::Guitar, "Guitar", {}};
    LessonDef older = small_lesson("g_u1_l1", {}); // the program has its score
    older.unit_id = guitar.units.emplace_back().id = "g_u1";
    older.instrument = guitar.units[0].instrument = guitar.instrument;
    older.design.reset();
    guitar.units[0].lessons = {older};
    return Courses({piano, guitar, {8, InstrumentKind::Bass, "Bass", {}}});
}

inline SongShelf small_shelf() {
    const auto song = [](std::string id, std::optional<u32> price) {
        SongEntry entry;
        entry.base.id = id;
        entry.base.title = "Song " + id;
        entry.base.midi_rel_path = "library_v8/midi/" + id + ".mid";
        entry.base.difficulty_tier = 2;
        entry.base.shop_cost_coins = price;
        entry.score_rel_path = small_score;
        entry.design.variants.resize(1);
        entry.design.variants[0].backing = small_band();
        return entry;
    };
    return SongShelf({song("free", 0), song("dear", 50), song("heir", 500)},
                     {{"ancestor", "replace", "heir", ""}});
}

class ApiTest : public testing::Test {
protected:
    ApiTest() {
        AudioSetup setup;
        setup.headless = true;
        setup.command_log = folder / "sound.log";
        auto store = Repository::open(paths.db_path());
        Contents contents{std::move(*store), small_courses(), small_shelf()};
        EXPECT_TRUE(seed_library(*contents.store, contents.shelf));
        state.emplace(paths, "server", std::move(contents),
                      *AudioHost::start(paths.soundfonts_dir(), std::move(setup)), midi);
        routes = all_routes(*state);
    }
    ~ApiTest() override {
        state.reset();
        std::filesystem::remove_all(folder);
    }

    /// "GET /api/health" and a body give the status and the text of the answer: `200 {"app_version":…`
    std::string ask(const std::string& line, const std::string& body = "") const {
        const auto [method, address] = *split_once(line, ' ');
        const auto query = split_once(address, '?');
        Request request{.method = std::string(method),
                        .path = std::string(query ? query->before : address),
                        .query = std::string(query ? query->after : ""),
                        .headers = {{"Content-Type", "application/json"}},
                        .body = body,
                        .params = {}};
        const auto answer = routes.answer(request);
        return answer ? fmt::format("{} {}", answer->status, answer->body) : "no route";
    }
    /// The body of an answer that must not be a refusal.
    json::Value value(const std::string& line, const std::string& body = "") const {
        const std::string answer = ask(line, body);
        EXPECT_THAT(answer, testing::StartsWith("20")) << line;
        return json::parse<json::Value>(std::string_view(answer).substr(4)).value_or(json::Value{});
    }
    std::string text(const json::Value& value) const { return std::string(value.text().value_or("no text")); }

    std::string new_account(const std::string& name = "Ada") const {
        return text(value("POST /api/accounts",
                          json::compact(json::Value{{"display_name", name}, {"avatar_id", ""}}))["id"]);
    }
    /// A piano take of ten notes; each one a minute newer than the last.
    void add_take(const std::string& account_id, const std::string& mode, const std::string& source_id,
                  f64 accuracy, const std::string& breakdown = "{}") {
        PerformanceAttempt take;
        take.account_id = account_id;
        take.mode = mode;
        take.source_id = source_id;
        take.instrument = "piano";
        take.accuracy = accuracy;
        take.notes_total = 10;
        take.breakdown_json = breakdown;
        take.recorded_at = now() + std::chrono::minutes(takes_++);
        EXPECT_TRUE(state->progress.store.insert_attempt(std::move(take)));
    }

    /// From now on the store can write nothing into this table, as if its disk were full.
    void block(const std::string& table) {
        trigger(table, "CREATE TRIGGER {0}_{1} BEFORE {0} ON {1} BEGIN "
                       "SELECT RAISE(ABORT, 'no room for {1}'); END");
    }
    void unblock(const std::string& table) { trigger(table, "DROP TRIGGER {0}_{1}"); }

    const Path folder = test::data_folder(std::filesystem::temp_directory_path() / ("api-" + new_uuid()));
    const DataPaths paths{{}, folder, {}};
    const std::shared_ptr<ScriptedMidi> midi = std::make_shared<ScriptedMidi>();
    std::optional<AppState> state;
    Router routes;

private:
    void trigger(const std::string& table, const char* sql) {
        Connection store(paths.db_path());
        for (const char* change : {"INSERT", "UPDATE"})
            store.script(fmt::format(fmt::runtime(sql), change, table).c_str());
    }

    int takes_ = 0;
};

} // namespace zorv

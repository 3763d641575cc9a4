#include "desktop/api.hpp"

#include "engine/pieces.hpp"
#include "progress/leftovers.hpp"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

struct Learning : ApiTest {
    const std::string ada = new_account();
};

TEST_F(Learning, ShowsTheCourseWithProgress) {
    add_take(ada, "lesson", "u1_l1", 90,
             R"({"avg_offset_ms":8,"passed":true,"weak_measures":[{"b":1,"a":2}]})");
    add_take(ada, "lesson", "u1_l1", 90, R"({"avg_offset_ms":-8,"passed":true})");
    add_take(ada, "lesson", "u1_l1", 90, R"({"avg_offset_ms":12.5,"passed":false,"weak_measures":[3]})");
    add_take(ada, "lesson", "u1_l1", 90,
             R"({"avg_offset_ms":0,"passed":false,"practice_mode":"demo_listen"})");
    const json::Value answer = value("GET /api/curriculum/Piano");
    EXPECT_EQ(text(answer["course"]["title"]), "Piano");
    EXPECT_EQ(answer["progress"].object().size(), 8);
    const json::Value& lesson = answer["progress"]["u1_l1"];
    EXPECT_EQ(text(lesson["status"]), "unlocked");
    EXPECT_EQ(lesson["passed_count"], json::Value(2));
    EXPECT_EQ(lesson["best_timing_avg_ms"], json::Value(-8.0));
    EXPECT_EQ(text(lesson["weak_measures_json"]), "[3]");
    EXPECT_EQ(text(answer["progress"]["u1_l2"]["status"]), "locked");

    EXPECT_THAT(ask("GET /api/curriculum/drums"), StartsWith("400"));
    EXPECT_THAT(ask("GET /api/curriculum/piano?account_id=x"), StartsWith("404"));
    EXPECT_EQ(ask("GET /api/lessons/none/score"), R"(404 {"error":"lesson 'none' not found"})");
}

TEST_F(Learning, PlacesAndProfilesALearner) {
    const std::string place = "POST /api/accounts/" + ada + "/placement";
    const json::Value placed =
        value(place, R"({"instrument":"piano","target_unit_order":3,"assessed_rating_mu":2400})");
    EXPECT_EQ(placed["lessons_completed_by_placement"], json::Value(4));
    EXPECT_EQ(text(placed["next_lesson_id"]), "u3_l1");
    EXPECT_EQ(value("GET /api/competitive/" + ada + "/piano")["rating"]["rating_mu"], json::Value(1850.0));
    const auto target = [&] {
        return *value("GET /api/accounts/" + ada + "/skill-profile")["target_mu"].number();
    };
    const f64 placed_mu = target();
    value("PUT /api/accounts/" + ada + "/settings", R"({"experience_level":"advanced"})");
    EXPECT_EQ(target(), placed_mu) << "who was heard need not say how well they play";
    EXPECT_EQ(value(place, R"({"instrument":"piano","target_unit_order":99})")["placed_unit_order"],
              json::Value(4));
    EXPECT_EQ(value(place, R"({"instrument":"bass","target_unit_order":1})")["next_lesson_id"],
              json::Value());

    const json::Value profile = value("GET /api/accounts/" + ada + "/skill-profile?instrument=+");
    EXPECT_EQ(text(profile["current_unit_title"]), "Unit 4");
    EXPECT_EQ(profile["completed_lessons"], json::Value(6));
    // Good takes lift the rating, demonstrations don't lower it.
    add_take(ada, "lesson", "u4_l1", 90, "{}");
    add_take(ada, "lesson", "u4_l1", 90, R"({"practice_mode":"demo_listen"})");
    const json::Value lifted = value("GET /api/accounts/" + ada + "/skill-profile");
    EXPECT_EQ(*lifted["target_mu"].number() - *profile["target_mu"].number(), 30);

    EXPECT_THAT(ask("GET /api/accounts/" + ada + "/skill-profile?instrument=drums"), StartsWith("400"));
    EXPECT_EQ(ask("POST /api/admin/" + ada + "/unlock-all"), R"(403 {"error":"admin privileges required"})");
}

TEST_F(Learning, ListsSongsWithWhatTheAccountKnowsOfThem) {
    add_take(ada, "library", "free", 72.5, R"({"stars":2})");
    add_take(ada, "library", "free", 88, R"({"stars":1})");
    EXPECT_EQ(ask("POST /api/library/" + ada + "/ancestor/favorite"), R"(200 {"is_favorite":true})");
    const json::Value songs = value("GET /api/library/" + ada);
    ASSERT_EQ(songs.array().size(), 3); // by title
    EXPECT_EQ(songs[0]["details"]["owned"], json::Value(false));
    EXPECT_EQ(songs[0]["best_stars"], json::Value());
    EXPECT_EQ(songs[1]["best_stars"], json::Value(2));
    EXPECT_EQ(songs[1]["best_score_pct"], json::Value(88.0));
    EXPECT_EQ(songs[2]["is_favorite"], json::Value(true));
    EXPECT_THAT(ask("GET /api/library/x"), StartsWith("404"));

    const json::Value changed =
        value("PUT /api/library/" + ada + "/ancestor/hand-config", R"({"split_midi":55})");
    EXPECT_EQ(text(changed["hand_config_json"]), R"({"split_midi":55,"track_overrides":{}})");
    EXPECT_THAT(ask("DELETE /api/library/" + ada + "/free"), StartsWith("403"));
}

TEST_F(Learning, LeavesASongItsHandsUntilATrackIsGivenToOne) {
    ASSERT_TRUE(write_file(folder / small_score, json::compact(test::piece({{0, 60}}))));
    const std::string bob = new_account("Bob");
    const auto hand_after = [&](const std::string& hands) {
        value("PUT /api/library/" + ada + "/free/hand-config", hands);
        return text(value("GET /api/library/song/free/score?account_id=" + ada)["notes"][0]["hand"]);
    };
    EXPECT_EQ(hand_after(R"({"split_midi":127})"), "right");
    EXPECT_EQ(hand_after(R"({"split_midi":60,"track_overrides":{"0":"left"}})"), "left");
    EXPECT_EQ(text(value("GET /api/library/song/free/score?account_id=" + bob)["notes"][0]["hand"]), "right");
}

/// All in one track: a low D and a run for the guitar, a low E for the bass, a drum.
constexpr const char* band_file = "TVRoZAAAAAYAAAABAeBNVHJrAAAAUwDAGQDBIQCQJlAAkShQAJkkUINggCYAAIEoAACJJA"
                                  "AAkEBQeIBAAACQQ1B4gEMAAJBFUHiARQAAkEhQeIBIAACQSlB4gEoAAJBMUHiATAAA/y8A";

TEST_F(Learning, GivesALearnerTheirPartOfABand) {
    const json::Value song = value(
        "POST /api/library/" + ada + "/import",
        json::compact(json::Value{
            {"title", ""}, {"filename", "a.mid"}, {"instrument", "guitar"}, {"content_base64", band_file}}));
    const std::string id = text(song["id"]);
    const auto hands = [&] {
        const json::Value score = value("GET /api/library/song/" + id + "/score?account_id=" + ada);
        std::vector<std::string> list;
        for (const json::Value& note : score["notes"].array())
            list.push_back(text(note["hand"]).substr(0, 1));
        return list;
    };
    // Nobody could get past the low D: it is left to the program, like all that others play.
    EXPECT_THAT(hands(), ElementsAre("a", "a", "a", "u", "u", "u", "u", "u", "u"));
    const json::Value changed =
        value("PUT /api/library/" + ada + "/" + id + "/hand-config",
              R"({"split_midi":60,"track_overrides":{"0":"accompaniment","1":"left"}})");
    EXPECT_THAT(hands(), ElementsAre("a", "u", "a", "a", "a", "a", "a", "a", "a"));
    EXPECT_LT(*changed["difficulty_mu"].number(), *song["difficulty_mu"].number());
}

TEST_F(Learning, ImportsSongsAndRemovesThem) {
    // One bar: a whole note at 120 quarters a minute.
    const std::string midi = "TVRoZAAAAAYAAAABAeBNVHJrAAAADQCQPECPAIA8AAD/LwA=";
    const auto song = [&](const std::string& title, const std::string& file, const std::string& content) {
        return json::compact(json::Value{
            {"title", title}, {"filename", file}, {"instrument", "guitar"}, {"content_base64", content}});
    };
    const std::string import = "POST /api/library/" + ada + "/import";
    const std::string answer = ask(import, song(" ", "C:\\Music\\Étude.MID", " " + midi + "\n"));
    ASSERT_THAT(answer, AllOf(StartsWith("201"), HasSubstr(R"("title":"Étude")"),
                              HasSubstr(R"("is_bundled":false)")));
    const json::Value imported = *json::parse<json::Value>(answer.substr(4));
    const std::string id = text(imported["id"]);
    const Path file = folder / text(imported["file_rel_path"]);
    EXPECT_TRUE(std::filesystem::exists(file));

    const std::string score = "GET /api/library/song/" + id + "/score";
    EXPECT_THAT(ask(score), StartsWith("403"));
    EXPECT_THAT(ask(score + "?account_id=" + new_account("Bob")), StartsWith("404"));
    EXPECT_THAT(ask(score + "?account_id=" + ada),
                AllOf(HasSubstr(R"("instrument":"guitar")"), HasSubstr(R"("string_num":)")));

    const std::pair<std::string, const char*> refused[] = {
        {song("", "notes", midi), "400 {\"error\":\"unsupported import format '.'; expected .mid"},
        {song("", "a.mid", "T"), R"(400 {"error":"invalid base64 content: )"},
        {song("", "a.mid", "TVRoZA=="), R"(400 {"error":"MIDI parse error: )"},
        {song("", "a.mid", "TVRoZAAAAAYAAAABAeBNVHJrAAAABAD/LwA="),
         R"(400 {"error":"imported file contains zero playable notes"})"},
    };
    for (const auto& [body, error] : refused) EXPECT_THAT(ask(import, body), StartsWith(error));

    const std::string removal = "DELETE /api/library/" + ada + "/" + id;
    EXPECT_EQ(ask(removal), R"(200 {"deleted":true})");
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_THAT(ask(removal), StartsWith("404"));
}

TEST_F(Learning, AStartClearsHalfWrittenFilesOnly) {
    const auto stays = [&](const char* name, std::chrono::hours age) {
        const Path file = paths.data_root / name;
        std::filesystem::create_directories(file.parent_path());
        EXPECT_TRUE(write_file(file, "score"));
        std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - age);
        clear_leftovers(paths);
        return std::filesystem::exists(file);
    };
    constexpr std::chrono::hours day(24), now(0);
    EXPECT_TRUE(stays("library/imports/import_a.mid", day))
        << "its song may be in a database that was set aside";
    EXPECT_FALSE(stays("library/imports/import_a.mid.part", day));
    EXPECT_FALSE(stays("curriculum_v8/scores/piano/a.json.0123456789abcdef.part", day));
    EXPECT_TRUE(stays("library/imports/import_b.mid.part", now))
        << "another program may be about to store it";
}

TEST_F(Learning, SellsItemsAndSongs) {
    const std::string shop = "/api/shop/" + ada;
    const auto buy = [&](const std::string& id) {
        return ask("POST " + shop + "/purchase", fmt::format(R"({{"item_id":"{}"}})", id));
    };
    EXPECT_THAT(buy("dear"), AllOf(HasSubstr(R"("coins":10)"), HasSubstr(R"("owned":true)")));
    EXPECT_EQ(buy("dear"), R"(409 {"error":"shop item 'dear' is already owned"})");
    EXPECT_EQ(buy("free"), R"(404 {"error":"unknown shop item 'free'"})");
    EXPECT_EQ(buy("heir"), R"(400 {"error":"insufficient coins: need 500, have 10"})");
    add_take(ada, "library", "ancestor", 50);
    EXPECT_EQ(buy("heir"), R"(409 {"error":"shop item 'heir' is already owned"})") << "known from before";
    EXPECT_THAT(ask("GET " + shop),
                AllOf(StartsWith(R"(200 {"items":[{"id":")"), HasSubstr(R"("unlocked":false}])")));
    EXPECT_THAT(ask("GET /api/shop/x"), StartsWith("404"));
}

TEST_F(Learning, RanksPlayersBeforeOpponentsOfTheSameRating) {
    auto rating = state->progress.store.rating_or_default(ada, "piano").value();
    rating.mu = 1300;
    EXPECT_TRUE(state->progress.store.save_rating(rating));
    std::vector<std::string> names;
    const json::Value board = value("GET /api/competitive/leaderboard");
    for (const json::Value& row : board.array()) names.push_back(text(row["account_id"]));
    EXPECT_THAT(names, ElementsAre("aria_bot", "viktor_bot", "nadia_bot", ada, "milo_bot", "clara_bot",
                                   "barnaby_bot"));
    EXPECT_EQ(text(value("GET /api/competitive/bots")[1]["skill_label"]), "Early Intermediate");
}

} // namespace
} // namespace zorv

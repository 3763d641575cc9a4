// The program in a careless or hostile world: several clients at once use all routes, rightly and wrongly,
// while somebody practises and watches.

#include "desktop/client.hpp"
#include "desktop/program.hpp"

#include "base/json/json.hpp"
#include "base/text.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <thread>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Together 6 * 400 = 2400 requests, besides those that prepare the values.
constexpr int clients = 6, requests_each = 400;
// The line brings its own line end, because it is handed to `ask` as finished header text.
constexpr const char* json_type = "Content-Type: application/json\r\n";

/// What stands behind a "$" is one of the values below.
struct Wish {
    std::string_view line, body;
};
// clang-format off
constexpr Wish wishes[] = {
    {"GET /api/health", ""},
    {"GET /api/diagnostics", ""},
    {"GET /api/accounts", ""},
    {"POST /api/accounts", R"({"display_name":"$text","avatar_id":"$text"})"},
    {"PUT /api/accounts/$account", R"({"mascot_outfit":"$text"})"},
    {"DELETE /api/accounts/$account", ""},
    {"POST /api/accounts/$account/select", ""},
    {"GET /api/accounts/$account/settings", ""},
    {"PUT /api/accounts/$account/settings", R"({"instrument_volume":$number,"active_instrument":"$instrument","piano_tone_program":$number})"},
    {"PUT /api/accounts/$account/settings", R"({"midi_output_device":"$text","metronome_volume":$number,"soundfont_path":"$text"})"},
    {"POST /api/accounts/$account/password", R"({"current_password":"$text","new_password":"$text"})"},
    {"GET /api/accounts/$account/sync-bundle", ""},
    {"POST /api/accounts/$account/sync-bundle", "$bundle"},
    {"GET /api/accounts/$account/skill-profile?instrument=$instrument", ""},
    {"POST /api/accounts/$account/placement", R"({"instrument":"$instrument","target_unit_order":$number,"assessed_rating_mu":$number})"},
    {"POST /api/auth/login", R"({"username":"$text","password":"$text"})"},
    {"POST /api/auth/register", R"({"username":"$text","password":"$text"})"},
    {"GET /api/quests/$account", ""},
    {"POST /api/quests/$account/$text/claim", ""},
    {"GET /api/practice-today/$account", ""},
    {"GET /api/streak/$account", ""},
    {"PUT /api/streak/$account", R"({"weekly_target":$number,"pressure":$flag})"},
    {"GET /api/weekly/$account/$instrument", ""},
    {"POST /api/challenges/complete", R"({"account_id":"$account","lesson_id":"$lesson","instrument":"$instrument","accuracy_pct":$number,"notes_hit":$number,"notes_total":$number})"},
    {"POST /api/admin/$account/unlock-all", ""},
    {"GET /api/hardware/devices", ""},
    {"POST /api/hardware/midi/connect", R"({"device_name":"$text"})"},
    {"POST /api/hardware/test-tone", R"({"instrument":"$instrument","program":$number})"},
    {"POST /api/hardware/virtual-midi", R"({"kind":"note_on","pitch":$number,"velocity":$number})"},
    {"POST /api/hardware/virtual-midi", R"({"kind":"note_off","pitch":$number})"},
    {"POST /api/hardware/virtual-midi", R"({"kind":"sustain","down":$flag})"},
    {"POST /api/hardware/virtual-guitar-pluck", R"({"string":$number})"},
    {"POST /api/hardware/audio/connect", R"({"device_name":"$text"})"},
    {"POST /api/hardware/calibrate-noise-floor", ""},
    {"POST /api/hardware/guitar/auto-calibrate", "{}"},
    {"POST /api/ambient/state", R"({"active":$flag,"scene":"learn","phase_order":$number})"},
    {"GET /api/curriculum/$instrument?account_id=$account", ""},
    {"GET /api/lessons/$lesson/score", ""},
    {"POST /api/session/start", R"({"account_id":"$account","source_type":"lesson","source_id":"$lesson","instrument":"$instrument"})"},
    {"POST /api/session/start", R"({"account_id":"$account","source_type":"library","source_id":"$song","instrument":"$instrument"})"},
    {"POST /api/session/start", R"({"account_id":"$account","source_type":"competitive","source_id":"sight_reading","instrument":"$instrument","ranked":true})"},
    {"POST /api/session/start", R"({"account_id":"$account","source_type":"freeplay","source_id":"$text","instrument":"$instrument"})"},
    {"POST /api/session/control", R"({"action":"play"})"},
    {"POST /api/session/control", R"({"action":"restart","value":$flag})"},
    {"POST /api/session/control", R"({"action":"seek","value":$number})"},
    {"POST /api/session/control", R"({"action":"set_tempo","value":$number})"},
    {"POST /api/session/control", R"({"action":"set_loop","value":[$number,$number]})"},
    {"POST /api/session/control", R"({"action":"set_mode","value":"continuous"})"},
    {"POST /api/session/control", R"({"action":"set_count_in","value":$number})"},
    {"POST /api/session/finish", ""},
    {"POST /api/session/stop?reason=$text", ""},
    {"POST /api/freeplay/voice", R"({"program":$number})"},
    {"POST /api/freeplay/metronome", R"({"enabled":$flag,"bpm":$number})"},
    {"POST /api/freeplay/record/start", R"({"account_id":"$account","instrument":"$instrument"})"},
    {"POST /api/freeplay/record/stop", R"({"account_id":"$account","title":"$text"})"},
    {"GET /api/freeplay/takes/$account", ""},
    {"POST /api/freeplay/takes/$take/replay", ""},
    {"GET /api/library/$account?instrument=$instrument", ""},
    {"POST /api/library/$account/import", R"({"title":"$text","filename":"a.mid","instrument":"$instrument","content_base64":"TVRoZAAAAAYAAAABAeBNVHJrAAAADQCQPFCDYIA8AAD/LwA="})"},
    {"PUT /api/library/$account/$song/hand-config", R"({"split_midi":$number,"track_overrides":{"$number":"left"}})"},
    {"POST /api/library/$account/$song/favorite", ""},
    {"DELETE /api/library/$account/$song", ""},
    {"GET /api/library/song/$song/score?account_id=$account", ""},
    {"GET /api/competitive/bots", ""},
    {"GET /api/competitive/leaderboard?instrument=$instrument", ""},
    {"GET /api/competitive/$account/$instrument", ""},
    {"GET /api/ghosts/$account/$instrument", ""},
    {"GET /api/telemetry", ""},
    {"GET /api/shop/$account", ""},
    {"POST /api/shop/$account/purchase", R"({"item_id":"$song"})"},
    {"GET /ws/telemetry", ""},
    {"PATCH /api/health", ""},
    {"GET /%2e%2e/$text", ""},
};
// clang-format on

using Values = std::map<std::string, std::vector<std::string>, std::less<>>;

// Draws for one client. Each thread owns its own instance, because the engine changes with every
// draw and has no lock. A fixed seed repeats a client's requests from run to run, but not the
// order in which the clients' requests meet.
class Chance {
public:
    explicit Chance(u32 seed) : engine_(seed) {}

    // Takes plain arrays as well as vectors, and returns a reference into the choice, which must
    // outlive it. The choice must not be empty, since its size is the divisor.
    const auto& pick(const auto& choice) { return choice[engine_() % std::size(choice)]; }
    bool once_in(u32 times) { return engine_() % times == 0; }

    // Replaces each "$name" from left to right. In "GET /api/lessons/$lesson/score" the part up to
    // the dollar is copied, a value for "lesson" is drawn, and "/score" remains for the next
    // round. Inserted values are not searched again, so a dollar inside one stays as it is.
    std::string fill(std::string_view text, const Values& values) {
        std::string filled;
        for (std::size_t dollar; (dollar = text.find('$')) != text.npos;) {
            filled += text.substr(0, dollar);
            text.remove_prefix(dollar + 1);
            // The name ends at the first character that is not a small letter. When it reaches the
            // end of the text, as in "/api/accounts/$account", the search finds nothing and the
            // minimum turns that into the length left, which `remove_prefix` needs.
            const std::size_t end =
                std::min(text.find_first_not_of("abcdefghijklmnopqrstuvwxyz"), text.size());
            // About one placeholder in twenty gets a value from "wrong", whatever its name. The
            // result of `find` is used unchecked, so a new name in `wishes` needs an entry in
            // `look_around` too.
            filled += pick(values.find(once_in(20) ? "wrong" : text.substr(0, end))->second);
            text.remove_prefix(end);
        }
        return filled.append(text);
    }
    // Either cuts the text off at a random byte, once in three times, or overwrites that byte with
    // a random value. A cut at the first byte leaves an empty body.
    void damage(std::string& text) {
        if (text.empty()) return;
        char& byte = text[engine_() % text.size()];
        if (once_in(3))
            text.resize(static_cast<std::size_t>(&byte - text.data()));
        else
            byte = static_cast<char>(engine_());
    }

private:
    std::mt19937 engine_;
};

// Needs an answer with a blank line between headers and body; the 4 is the length of that
// separator.
std::string body_of(const std::string& answer) { return answer.substr(answer.find("\r\n\r\n") + 4); }

// An answer that is not JSON gives an empty id rather than a failure here, and the empty id then
// goes into the requests like another value.
std::string new_id(u16 port, const std::string& line, const std::string& body) {
    const auto answer = json::parse<json::Value>(body_of(ask(port, line, json_type, body)));
    return std::string(answer ? (*answer)["id"].text().value_or("") : "");
}

// Gathers the values with real requests while no other client is running. The order matters:
// accounts come first, because the take, the bundle and the songs are asked for with one of their
// ids. Afterwards the map is only read, so the threads share it without a lock.
Values look_around(u16 port) {
    // An entry that stands twice is drawn twice as often: "piano" comes up in two of four draws.
    // The long row of brackets becomes deeply nested JSON where a bare number was expected.
    Values values = {
        {"flag", {"true", "false", "null"}},
        {"instrument", {"piano", "piano", "guitar", "bass"}},
        {"lesson", {"p8_u01_l1", "g8_u01_l1", "b8_u01_l1", "p8_u01_l2"}},
        {"number", {"0", "0.5", "1", "60", "64", "67", "100", "2000"}},
        {"text", {"", "ada", "moonlight"}},
        {"wrong",
         {"", "x", "..%2F..", "%ff", "-1", "300", "1e308", "99999999999999999999", std::string(3000, '[')}},
    };
    // The ids stay in the list after their accounts are gone, so later requests also reach for
    // deleted accounts.
    for (int i = 0; i < 40; ++i) // some will be deleted soon
        values["account"].push_back(
            new_id(port, "POST /api/accounts", R"({"display_name":"Ada","avatar_id":""})"));
    // The reference stays valid while more keys are added, because a map does not move its
    // entries. The account list itself must not grow from here on.
    const std::string& ada = values["account"].back();
    values["take"] = {new_id(port, "POST /api/freeplay/record/stop",
                             fmt::format(R"({{"account_id":"{}","title":""}})", ada))};
    // A whole exported bundle serves as the body of the matching POST, where "$bundle" is all
    // there is.
    values["bundle"] = {body_of(ask(port, "GET /api/accounts/" + ada + "/sync-bundle"))};
    const auto songs = json::parse<json::Value>(body_of(ask(port, "GET /api/library/" + ada)));
    for (std::size_t i = 0; i < 4; ++i) values["song"].emplace_back((*songs)[i]["id"].text().value_or(""));
    return values;
}

TEST(Storm, LeavesTheProgramStanding) {
    // Port 0 lets the system choose a free port, which `port()` then reports. The dummy driver of
    // SDL spares the test a sound device.
    Program program({"--server-only", "--port", "0"}, {"env", "SDL_AUDIODRIVER=dummy"});
    const u16 port = program.port();
    const Values values = look_around(port);

    // Both subscribe to the telemetry, but only `watching` reads it. `asleep` plays the client
    // that takes nothing, which must not hold up the others.
    Client watching(port), asleep(port);
    for (const Client* client : {&watching, &asleep}) client->send(open_telemetry);
    std::thread log([&] { program.port(); }); // nobody else would empty the pipe
    // Ends when an empty receive reports the end of the connection, so it can be joined only after
    // the program was told to exit.
    std::thread watch([&] {
        while (!watching.receive().empty()) {
        }
    });
    std::vector<std::thread> threads;
    for (u32 seed = 0; seed < clients; ++seed)
        threads.emplace_back([&, seed] {
            Chance chance(seed);
            for (int i = 0; i < requests_each; ++i) {
                const Wish& wish = chance.pick(wishes);
                const std::string line = chance.fill(wish.line, values);
                std::string body = chance.fill(wish.body, values);
                // Damage comes after filling and touches only the body, so the request line still
                // leads to its route.
                if (chance.once_in(10)) chance.damage(body);
                const std::string answer = ask(port, line, json_type, body);
                // Refusals are welcome here, for many requests are wrong on purpose. What fails
                // the test is no answer at all or a status from 500 upwards.
                EXPECT_THAT(answer, StartsWith("HTTP/1.1 ")) << line << "\n" << body;
                EXPECT_THAT(answer, testing::Not(StartsWith("HTTP/1.1 5"))) << line << "\n" << body;
            }
        });
    // The threads hold references to locals of this test, so they must end before anything is
    // taken down.
    for (std::thread& thread : threads) thread.join();

    EXPECT_THAT(ask(port, "GET /api/telemetry"), HasSubstr("in_count_in"));
    // The exit must precede both joins below: one thread waits for the connection to end, the
    // other for the program's output.
    EXPECT_THAT(ask(port, "POST /api/app/exit"), HasSubstr(R"({"ok":true})"));
    watch.join();
    log.join();
    EXPECT_EQ(program.wait(), 0) << "it ended in disorder, or a sanitizer has something to report";
}

} // namespace
} // namespace zorv

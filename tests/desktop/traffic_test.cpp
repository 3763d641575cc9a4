// Several clients ask for anything at any time while somebody plays.

#include "desktop/api.hpp"
#include "engine/pieces.hpp"
#include "live/scheduler.hpp"
#include "live/telemetry_feed.hpp"

#include <random>
#include <thread>

namespace zorv {
namespace {

using Random = std::mt19937_64;

// The list must not be empty, since its size is the divisor. The result refers into the list.
template <class T> const T& any_of(const std::vector<T>& choices, Random& random) {
    return choices[random() % choices.size()];
}

/// A request that is often right and sometimes nonsense.
std::pair<std::string, std::string> request(const std::vector<std::string>& accounts, Random& random) {
    // Built once, on the first call, and only read afterwards, so the clients can share it. "@"
    // stands for an account id and "#" for a random digit.
    static const std::vector<std::pair<std::string, std::string>> requests = {
        {"GET /api/health", ""},
        {"GET /api/telemetry", ""},
        {"GET /api/accounts", ""},
        {"GET /api/curriculum/piano?account_id=@", ""},
        {"GET /api/library/@", ""},
        {"GET /api/quests/@", ""},
        {"GET /api/streak/@", ""},
        {"GET /api/shop/@", ""},
        {"GET /api/freeplay/takes/@", ""},
        {"GET /api/accounts/@/settings", ""},
        {"GET /api/competitive/@/piano", ""},
        {"GET /api/hardware/devices", ""},
        {"POST /api/accounts/@/select", ""},
        {"PUT /api/accounts/@/settings", R"({"instrument_volume":0.#,"midi_manual_lock":true})"},
        {"PUT /api/accounts/@/settings", R"({"active_instrument":"guitar","piano_tone_program":#})"},
        {"POST /api/session/start",
         R"({"account_id":"@","source_type":"lesson","source_id":"u1_l1","instrument":"piano"})"},
        {"POST /api/session/start",
         R"({"account_id":"@","source_type":"freeplay","source_id":"","instrument":"bass"})"},
        {"POST /api/session/control", R"({"action":"play"})"},
        {"POST /api/session/control", R"({"action":"pause"})"},
        {"POST /api/session/control", R"({"action":"restart","value":true})"},
        {"POST /api/session/control", R"({"action":"seek","value":#00})"},
        {"POST /api/session/control", R"({"action":"set_tempo","value":0.#})"},
        {"POST /api/session/control", R"({"action":"set_loop","value":[#,#000]})"},
        {"POST /api/session/control", R"({"action":"set_mode","value":"wait_for_notes"})"},
        {"POST /api/session/control", R"({"action":"set_count_in","value":#})"},
        {"POST /api/session/finish", ""},
        {"POST /api/session/stop", ""},
        {"POST /api/ambient/state", R"({"scene":"learn","phase_order":#})"},
        {"POST /api/freeplay/voice", R"({"program":#})"},
        {"POST /api/freeplay/metronome", R"({"enabled":true,"bpm":#0})"},
        {"POST /api/freeplay/record/start", R"({"account_id":"@","instrument":"piano"})"},
        {"POST /api/freeplay/record/stop", R"({"account_id":"@","title":"Take #"})"},
        {"POST /api/hardware/midi/connect", R"({"device_name":"Piano"})"},
        {"POST /api/hardware/midi/connect", R"({"device_name":""})"},
        {"POST /api/hardware/test-tone", R"({"instrument":"bass"})"},
        {"POST /api/hardware/virtual-midi", R"({"kind":"note_on","pitch":6#})"},
        {"POST /api/hardware/virtual-midi", R"({"kind":"note_off","pitch":6#})"},
        {"POST /api/hardware/virtual-midi", R"({"kind":"sustain","down":true})"},
        {"POST /api/hardware/virtual-midi", R"({"kind":"all_off"})"},
    };
    // This copies the pair, so the replacements below leave the table untouched.
    auto [line, body] = any_of(requests, random);
    for (std::string* text : {&line, &body}) {
        // The search starts at the front again after each replacement, and so it ends only because
        // no account id contains an "@".
        for (auto at = text->find('@'); at != text->npos; at = text->find('@'))
            text->replace(at, 1, any_of(accounts, random));
        // Each "#" gets its own digit: with 3 and 7, "[#,#000]" becomes "[3,7000]". A 0 turns
        // "#00" into "000", which is no JSON number, so some bodies are nonsense even before the
        // step below.
        for (auto at = text->find('#'); at != text->npos; at = text->find('#'))
            text->replace(at, 1, std::to_string(random() % 10));
    }
    // About one body in eight gets one character replaced by a printable one, from 32 to 126. The
    // test for an empty body must come first, as its size would be a divisor of zero.
    if (!body.empty() && random() % 8 == 0)
        body[random() % body.size()] = static_cast<char>(' ' + random() % 95);
    return {line, body};
}

TEST_F(ApiTest, StandsManyClientsWhileSomebodyPlays) {
    const SongScore score = test::piece({{0, 60}, {300, 62}, {600, 64}, {900, 65}});
    ASSERT_TRUE(write_file(folder / small_score, json::compact(score)));
    midi->plug_in({"Piano"});
    // The last id belongs to no account, so about a third of the ids drawn are unknown.
    const std::vector<std::string> accounts = {new_account(), new_account("Bob"), "nobody"};
    // Declared before the clients, so that it outlives them even if the test leaves early.
    Scheduler scheduler(state->live);
    std::vector<std::jthread> clients;
    for (u64 client = 0; client < 4; ++client)
        clients.emplace_back([&, client] {
            // Each client has its own generator, seeded with its number, which needs no lock and
            // repeats its 500 requests in each run.
            Random random(client);
            for (int i = 0; i < 500; ++i) {
                const auto [line, body] = request(accounts, random);
                const std::string answer = ask(line, body);
                // Refused requests are fine. "no route" is not, because only bodies are garbled
                // and the request lines stay whole.
                EXPECT_THAT(answer, testing::Not(testing::AnyOf(testing::StartsWith("5"), "no route")))
                    << line << " " << body;
            }
        });
    for (int i = 0; i < 300; ++i) {
        // 0x90 is a note-on. With i = 1 key 61 is struck at velocity 90; with i = 2 key 62 gets
        // velocity 0, which MIDI reads as a release.
        midi->play("Piano", {0x90, static_cast<u8>(60 + i % 6), static_cast<u8>(i % 2 ? 90 : 0)});
        // The result is dropped: the call is there to read the state while the clients change it.
        state->live.telemetry.snapshot();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Destroying a `jthread` joins it, so no client is still asking when the state shuts down.
    clients.clear();
    state->shut_down();
}

} // namespace
} // namespace zorv

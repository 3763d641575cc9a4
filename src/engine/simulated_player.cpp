#include "engine/simulated_player.hpp"

#include "engine/session_rules.hpp"

#include <algorithm>
#include <random>
#include <tuple>

namespace zorv {

namespace {

void wait_for(PracticeSession& session, f64 time_ms) {
    session.advance((time_ms - session.playhead_ms()) / session.config().tempo_factor);
}

class Player {
public:
    explicit Player(PracticeSession& session) : session_(session) {}

    void wait_until(f64 time_ms) { wait_for(session_, time_ms); }
    void press(u8 pitch, u8 velocity, f64 release_at_ms) {
        if (down_.erase(pitch)) send(pitch, 0);
        send(pitch, velocity);
        down_[pitch] = release_at_ms;
    }
    void release_until(f64 time_ms) {
        while (!down_.empty()) {
            const auto next = std::ranges::min_element(down_, {}, [](const auto& key) { return key.second; });
            const auto [pitch, release_at_ms] = *next;
            if (release_at_ms > time_ms) return;
            wait_until(release_at_ms);
            send(pitch, 0);
            down_.erase(pitch);
        }
    }

private:
    void send(u8 pitch, u8 velocity) {
        session_.handle_input({.timestamp_ms = std::max(session_.playhead_ms(), 0.0),
                               .pitch_midi = pitch,
                               .velocity = velocity,
                               .is_note_on = velocity > 0});
    }

    PracticeSession& session_;
    std::map<u8, f64> down_; // and when to let go
};

} // namespace

std::vector<Strike> strikes(const std::vector<NoteResult>& notes) {
    std::vector<Strike> strikes;
    u64 first = 0; // of the step
    for (const NoteResult& note : notes) {
        if (!strikes.empty() && strikes.back().step != note.step) first = strikes.size();
        const auto same_key =
            std::ranges::find(strikes.begin() + first, strikes.end(), note.pitch, &Strike::pitch);
        if (same_key == strikes.end())
            strikes.push_back({note.time_ms, note.duration_ms, note.pitch, note.velocity, note.step});
        else
            same_key->duration_ms = std::max(same_key->duration_ms, note.duration_ms);
    }
    return strikes;
}

void play(PracticeSession& session, std::vector<PlayedInputEvent> events) {
    std::ranges::sort(events, {},
                      [](const PlayedInputEvent& event) { // keys go up before they are struck again
                          return std::tuple(event.timestamp_ms, event.is_note_on, event.pitch_midi);
                      });
    for (const PlayedInputEvent& event : events) {
        wait_for(session, event.timestamp_ms);
        session.handle_input(event);
    }
    wait_for(session, session.duration_ms() + 1);
}

void play_through(PracticeSession& session, const PlayerHabits& habits, u64 seed) {
    std::mt19937_64 random(seed);
    std::normal_distribution<f64> lateness(habits.late_ms, std::max(habits.spread_ms, 1e-9));
    std::bernoulli_distribution slips(habits.wrong_share);
    Player player(session);
    const std::vector<Strike> keys = strikes(session.note_results());
    for (auto key = keys.begin(); key != keys.end();) {
        const f64 time_ms = key->time_ms;
        const f64 press_ms = time_ms + lateness(random);
        player.release_until(std::min(time_ms, press_ms));
        player.wait_until(press_ms);
        if (slips(random)) player.press(key->pitch + 1, key->velocity, press_ms + rules::short_press_ms);
        for (const u32 step = key->step; key != keys.end() && key->step == step; ++key)
            player.press(key->pitch, key->velocity, press_ms + 0.9 * key->duration_ms);
    }
    player.release_until(session.duration_ms());
    player.wait_until(session.duration_ms() + 1);
}

} // namespace zorv

#include "engine/simulated_player.hpp"

#include <algorithm>
#include <random>

namespace zorv {

namespace {

class Player {
public:
    explicit Player(PracticeSession& session) : session_(session) {}

    void wait_until(f64 time_ms) {
        due_.clear();
        session_.advance((time_ms - session_.playhead_ms()) / session_.config().tempo_factor, due_);
    }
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
    SessionEvents due_;
    std::map<u8, f64> down_; // and when to let go
};

} // namespace

void play_through(PracticeSession& session, const PlayerHabits& habits, u64 seed) {
    std::mt19937_64 random(seed);
    std::normal_distribution<f64> lateness(habits.late_ms, std::max(habits.spread_ms, 1e-9));
    std::bernoulli_distribution slips(habits.wrong_share);
    Player player(session);
    const std::vector<NoteResult> notes = session.note_results();
    for (auto note = notes.begin(); note != notes.end();) {
        const f64 time_ms = note->time_ms;
        const f64 press_ms = time_ms + lateness(random);
        player.release_until(std::min(time_ms, press_ms));
        player.wait_until(press_ms);
        if (slips(random)) player.press(note->pitch + 1, note->velocity, press_ms + rules::short_press_ms);
        for (; note != notes.end() && note->time_ms <= time_ms + rules::chord_width_ms; ++note)
            player.press(note->pitch, note->velocity, press_ms + 0.9 * note->duration_ms);
    }
    player.release_until(session.duration_ms());
    player.wait_until(session.duration_ms() + 1);
}

} // namespace zorv

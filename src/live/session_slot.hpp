#pragma once
// The practice session that is running: one at the most. The scheduler moves it on and handlers change it in
// place; whoever does holds the slot's lock, for a moment only.

#include "base/random.hpp"
#include "compose/wave.hpp"
#include "live/live_duel.hpp"
#include "live/telemetry.hpp"
#include "perform/activity_plan.hpp"
#include "perform/conductor.hpp"

#include <bitset>
#include <chrono>
#include <memory>
#include <mutex>

namespace zorv {

class LiveState;

struct LiveSession {
    /// Stands at its start, with its count-in, until `started` is set. The accompaniment gets channels of its
    /// own, where the player's voice and keys don't reach it. The score sounds as it stands.
    LiveSession(std::shared_ptr<const SongScore> score, const SessionConfig& config, MixLevels levels = {});

    /// From now on this sounds around the learner.
    void perform(Performance performance);
    /// From now on the lesson's own rules hold.
    void follow(ActivityPlan rules);

    /// The same piece anew from its start, with another configuration.
    void rebuild(const SessionConfig& config);

    bool is_playing() const { return started && !paused; }
    /// Gives what has to sound now. Call it after a change, too.
    void advance(f64 elapsed_ms, SessionEvents& due);
    /// The sound of the player's part from now on.
    void set_voice(u8 program);
    /// Grades what the player does, unless nothing is to be graded now.
    void hear(PlayedInputEvent event, f64 latency_ms);
    /// On these the player is heard, whatever voice the score gives them.
    bool is_players_channel(u8 channel) const;

    std::string id = new_uuid();
    std::string account_id;
    std::string source_type, source_id;
    InstrumentKind instrument{};
    u8 tone_program{};                  // the player's voice; while it runs, change it with set_voice()
    std::optional<u64> variant;         // the set of a designed lesson
    std::optional<WaveInfoDto> wave;    // of endless practice
    std::optional<BackingSpec> backing; // of a composed piece: what a band has to know
    std::optional<Duel> duel;           // against somebody
    bool free_play{};                   // played along with or listened to, never graded
    bool ranked{};
    bool band_enabled = true; // the account's wish

    PracticeSession session;
    Conductor conductor;
    std::optional<ActivityPlan> plan; // of a designed lesson
    bool started{}, paused{};
    bool used_sustain_pedal{};
    std::vector<NoteFlash> flashes; // the last 12, oldest first
    std::chrono::steady_clock::time_point opened_at = std::chrono::steady_clock::now();

private:
    void prepare();
    void collect_flashes();

    std::bitset<256> played_channels_;
};

class SessionSlot {
public:
    /// Calls `use(LiveSession*)`, with null when nobody practises. It must not wait for the store or a
    /// device.
    template <class F> auto with(F use) {
        std::lock_guard lock(mutex_);
        return use(live_.get());
    }

    /// Held by whoever ends a session, until what it has brought is stored and it is gone. Taken first.
    std::mutex ending;

private:
    std::mutex mutex_; // its place among all locks: AppState
    std::unique_ptr<LiveSession> live_;

    friend std::unique_ptr<LiveSession> replace_session(LiveState&, std::unique_ptr<LiveSession>,
                                                        std::optional<std::string_view>);
};

/// Puts a session, or none, in the place of the running one, which falls silent, lets go the keys held down
/// and is returned. The new one has the player's sound. This is the only way in and out of the slot. With an
/// account, nothing happens unless it is the one that practises.
std::unique_ptr<LiveSession> replace_session(LiveState& state, std::unique_ptr<LiveSession> next,
                                             std::optional<std::string_view> only_of = {});

/// Sounds what a session hands out, on the synthesiser and on the MIDI output. Call it with the slot's lock.
void sound(LiveState& state, const LiveSession& live, const SessionEvents& events);

} // namespace zorv

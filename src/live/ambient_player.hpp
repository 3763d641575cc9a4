#pragma once
// Quiet music while nobody practises. The interface chooses the scene, the account's settings how it sounds.

#include "core/instrument.hpp"
#include "live/ambient_pattern.hpp"
#include "live/audio/host.hpp"

#include <mutex>
#include <utility>

namespace zorv {

enum class AmbientScene : u8 { Silent, Title, Learn };
JSON_ENUM(AmbientScene, "silent", "title", "learn")

struct AmbientState {
    bool enabled = true;
    InstrumentKind instrument{};
    bool is_playing{};
    bool ok = true;
    u32 phase_order{}; // how far along the course the learner is
    AmbientScene scene = AmbientScene::Title;
};
JSON_RECORD(AmbientState, KEY(enabled), KEY(instrument), KEY(is_playing), KEY(ok), KEY(phase_order),
            KEY(scene))

/// What the interface tells of the screen it shows. What is not given stays as it is.
struct AmbientWish {
    std::optional<bool> active; // false: silence; true: music, if there was none
    std::optional<AmbientScene> scene;
    std::optional<InstrumentKind> instrument;
    std::optional<u32> phase_order;
};

struct AmbientSound {
    bool enabled = true;
    f64 volume = 0.28;
    InstrumentKind instrument{};
    u8 piano_program = 0, guitar_program = 24;
    u8 idle_gain = 127; // of its channels when it is silent: scores from files use them too
};

class AmbientPlayer {
public:
    explicit AmbientPlayer(AudioHost& audio) : audio_(audio) {}

    /// Plays what is due, and returns when the next note may be. Falls silent at once when somebody
    /// practises.
    f64 tick(f64 now_ms, bool practising);

    void set_sound(const AmbientSound& sound);
    AmbientState set_scene(const AmbientWish& wish);

private:
    const AmbientPattern* wanted_pattern() const; // null: silence
    void follow_wishes();
    void start(const AmbientPattern& pattern, f64 now_ms);
    void stop();
    f64 step_ms() const;
    void send_voices();
    void play_step(f64 begin_ms);
    void play_voice(u8 channel, const std::vector<AmbientNote>& notes);
    void note_on(u8 channel, u8 key, u8 velocity);
    void release(u8 channel);

    AudioHost& audio_;
    mutable std::mutex mutex_; // guards all below
    AmbientScene scene_ = AmbientScene::Title;
    u32 phase_ = 0;
    AmbientSound sound_;
    const AmbientPattern* pattern_ = nullptr; // the one that is playing
    u64 step_ = 0;
    f64 step_ends_ms_ = 0;
    std::vector<std::pair<u8, u8>> sounding_; // channel and key
};

} // namespace zorv

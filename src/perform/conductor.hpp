#pragma once
// The conductor plays a performance along a practice session: all that sounds beside the learner comes from
// here. It has no clock: the session tells it what has gone by since the last call. It belongs to one live
// session and is used under that session's lock.

#include "engine/session.hpp"
#include "engine/session_event.hpp"
#include "perform/performance.hpp"

#include <array>
#include <bitset>

namespace zorv {

struct MixLevels { // 0 to 1, as the learner has set them
    f64 instrument = 0.9, accompaniment = 0.78, metronome = 0.75;
    bool operator==(const MixLevels&) const = default;
};

/// The count-in with another number of bars. What completes the bar of an upbeat stays.
CountIn with_bars(const CountIn& count_in, u8 bars);

class Conductor {
public:
    Conductor(Performance performance, MixLevels levels);

    /// Appends what sounds now. `elapsed_ms` is wall time, `running` is false while the learner has paused.
    void advance(PracticeSession& session, f64 elapsed_ms, bool running, SessionEvents& due);

    // These take effect with the next call of `advance`, in the middle of what sounds.
    void set_levels(MixLevels levels);
    void set_program(u8 program); // the learner's voice
    void set_count_in(u8 bars);

    /// Ends everything, and leaves the channels as others expect them.
    void close(SessionEvents& due);

    const Performance& performance() const { return performance_; }
    MixLevels levels() const { return levels_; }

private:
    /// What decides who plays.
    struct Cast {
        PracticeMode mode{};
        HandFilter hands{};
        bool accompaniment{}, metronome{};
        bool operator==(const Cast&) const = default;
    };
    struct Sounding {
        f64 end_ms{};
        u8 channel{}, pitch{};
        bool is_pad{}; // held until the next step
    };

    void follow(const Passage& passage, const PracticeSession& session, SessionEvents& due);
    void count_in(const Passage& passage, const PracticeSession& session, SessionEvents& due);
    void take_place(f64 position_ms, SessionEvents& due);
    void skip_to(f64 position_ms);
    void set_up_channels(SessionEvents& due);
    void resume_long_notes(f64 from_ms, SessionEvents& due);
    void play_until(f64 end_ms, SessionEvents& due);
    void turn(const PerformanceControl& control, SessionEvents& due);
    void move_pedal(u8 channel, u8 value, SessionEvents& due);
    void hold_pad(f64 position_ms, f64 waited_ms, SessionEvents& due);

    bool is_heard(const PerformanceTrack& track, f64 at_ms) const;
    bool is_band_heard() const;
    bool waits() const { return cast_.mode == PracticeMode::WaitForNotes; }
    bool is_players(u8 channel) const;
    bool is_pads(u8 channel) const;
    u8 volume(u8 channel, f64 value) const;
    u8 metronome_volume() const;
    void start(const PerformanceNote& note, SessionEvents& due);
    void start(u8 channel, u8 pitch, u8 velocity, f64 end_ms, bool is_pad, SessionEvents& due);
    void end_notes(f64 until_ms, SessionEvents& due);
    void end_pad(SessionEvents& due);
    void stop(SessionEvents& due);
    void silence(SessionEvents& due);
    void forget_place();

    Performance performance_;
    CountIn count_in_;              // as composed
    std::vector<bool> shared_keys_; // for each note
    f64 longest_note_ms_{};
    MixLevels levels_;
    Cast cast_;

    Passages passages_; // of this call
    bool is_running_{};
    bool is_stopping_{};             // something was changed from outside: what sounds ends first
    std::optional<f64> position_ms_; // all up to here was played; none: take the place anew
    bool is_counting_in_{};
    u64 next_click_{}, next_note_{}, next_control_{}, next_beat_{};
    std::vector<Sounding> sounding_;
    std::array<std::optional<u8>, 256> voices_; // of each channel
    std::bitset<256> pedals_;                   // that are down
    f64 waited_ms_{};
    std::optional<u64> pad_step_;
    u8 pad_gain_{};
};

} // namespace zorv

#pragma once
// The conductor plays a performance along a practice session. It has no clock: every call tells it where the
// session stands, and it answers with what became due since the last one. Its events take the place of the
// session's own. It belongs to one live session and is used under that session's lock.

#include "engine/session.hpp"
#include "perform/performance.hpp"

namespace zorv {

struct MixLevels { // 0 to 1, as the learner has set them
    f64 instrument{}, accompaniment{}, metronome{};
    bool operator==(const MixLevels&) const = default;
};

/// The count-in with another number of bars. What completes the bar of an upbeat stays.
CountIn with_bars(const CountIn& count_in, u8 bars);

class Conductor {
public:
    Conductor(Performance performance, MixLevels levels);

    /// Appends what sounds now. `session_events` are those that the session has just handed out, `running` is
    /// false while the learner has paused.
    void advance(const PracticeSession& session, const SessionEvents& session_events, f64 elapsed_ms,
                 bool running, SessionEvents& due);

    // These take effect with the next call of `advance`, in the middle of what sounds.
    void set_levels(MixLevels levels);
    void set_program(u8 program); // the learner's voice
    void set_count_in(u8 bars);

    /// Ends everything, and leaves the channels as others expect them.
    void close(SessionEvents& due);

    const Performance& performance() const { return performance_; }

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

    void count_in(const PracticeSession& session, f64 step_ms, SessionEvents& due);
    /// Returns from where on something may be due.
    f64 find_place(const PracticeSession& session, f64 step_ms, SessionEvents& due);
    void skip_to(f64 position_ms);
    void set_up_channels(SessionEvents& due) const;
    void resume_long_notes(f64 from_ms, SessionEvents& due);
    void play_until(f64 end_ms, SessionEvents& pedal, SessionEvents& due);
    void hold_pad(f64 position_ms, f64 waited_ms, SessionEvents& due);

    bool is_heard(const PerformanceTrack& track, f64 at_ms) const;
    bool is_band_heard() const;
    bool waits() const { return cast_.mode == PracticeMode::WaitForNotes; }
    bool is_players(u8 channel) const;
    u8 volume(u8 channel, f64 value) const;
    u8 metronome_volume() const;
    void start(u8 channel, u8 pitch, u8 velocity, f64 end_ms, bool is_pad, SessionEvents& due);
    void end_notes(f64 until_ms, SessionEvents& due);
    void end_pad(SessionEvents& due);
    void stop(SessionEvents& due);
    void forget_place();

    Performance performance_;
    CountIn count_in_; // as composed
    f64 longest_note_ms_{};
    MixLevels levels_;
    Cast cast_;

    std::optional<f64> position_ms_;          // all before it was played; none: find the place anew
    std::optional<f64> count_in_position_ms_; // from the starting point, negative
    u64 next_note_{}, next_control_{}, next_beat_{};
    std::vector<Sounding> sounding_;
    bool is_stopping_{}; // something was changed from outside: what sounds ends first
    bool pedal_down_{};
    f64 waited_ms_{};
    std::optional<u64> pad_step_;
    u8 pad_gain_{};
};

} // namespace zorv

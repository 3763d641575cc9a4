#pragma once
// What a practice session sounds by itself: the notes and controls that the player leaves to the system, and
// the clicks. Cursors follow the playhead, so that a long piece costs no more than a short one.

#include "engine/session_config.hpp"
#include "engine/session_event.hpp"

#include "core/score.hpp"

namespace zorv {

class Playback {
public:
    Playback(const SongScore& score, HandFilter hands);

    f64 end_ms() const { return end_ms_; }           // of the last note
    f64 position_ms() const { return position_ms_; } // everything up to here has sounded
    bool is_sounding() const { return !sounding_.empty(); }

    /// Appends what falls due up to `to_ms`, instant by instant.
    void play(f64 to_ms, const SessionConfig& config, SessionEvents& due);
    /// Passes over the time up to `to_ms`. Only what lasts longer, or begins just there, is heard.
    void leap(f64 to_ms, const SessionConfig& config, SessionEvents& due);
    /// Goes on from another place. What sounded is forgotten, not ended.
    void jump(f64 to_ms);
    void set_count_in(const SongScore& score, u8 bars, f64 start_ms); // ends at `start_ms`
    f64 count_in_ms() const { return count_in_ms_; }
    void skip_count_in() { next_count_in_click_ = count_in_clicks_.size(); }
    void restate_programs(f64 at_ms, const SessionConfig& config, SessionEvents& due) const;

private:
    struct Note {
        f64 start_ms{};
        f64 end_ms{};
        SessionEvent on;
        bool players{};
    };
    struct Control {
        f64 time_ms{};
        SessionEvent event;
        bool players{}; // a pedal on a channel that the player plays
    };
    struct Click {
        f64 time_ms{};
        bool accent{};
    };
    struct Sounding {
        f64 end_ms{};
        SessionEvent off;
    };

    void leave_shared_keys();
    static std::vector<Click> beats(const SongScore& score);
    f64 next_due_ms() const;
    void sound(f64 at_ms, const SessionConfig& config, SessionEvents& due);
    void end_notes(f64 at_ms, SessionEvents& due);
    static void click(const std::vector<Click>& clicks, u64& next, f64 at_ms, bool audible,
                      SessionEvents& due);

    std::vector<Note> notes_;
    std::vector<Control> controls_;
    std::vector<Control> programs_; // those of the tracks, then every change
    std::vector<Click> beats_;
    std::vector<Click> count_in_clicks_;
    std::vector<Sounding> sounding_;
    u64 next_note_{};
    u64 next_control_{};
    u64 next_beat_{};
    u64 next_count_in_click_{};
    f64 position_ms_{};
    f64 count_in_ms_{};
    f64 end_ms_{};
};

} // namespace zorv

#pragma once
// A practice session follows one score in time for one player: it waits or marches on, grades every note that
// is played, and tells those who play along where the music is. It has no thread, lock or clock of its own.
// Its owner hands it the time that passed and the notes that were played, one after the other.

#include "base/enum_table.hpp"
#include "engine/live_score.hpp"
#include "engine/passage.hpp"
#include "engine/session_summary.hpp"

#include <bitset>
#include <map>
#include <memory>

namespace zorv {

/// A played note or a change of the sustain pedal. A note-on with velocity 0 is a note-off.
struct PlayedInputEvent {
    f64 timestamp_ms{};
    u8 pitch_midi{};
    u8 velocity{};
    bool is_note_on{};
    bool sustain_down{};
    std::optional<f64> cents_offset{}; // heard by the pitch detection

    bool operator==(const PlayedInputEvent&) const = default;
};
JSON_RECORD(PlayedInputEvent, KEY(timestamp_ms), KEY(pitch_midi), KEY(velocity), KEY(is_note_on),
            KEY(sustain_down, Dflt), KEY(cents_offset, Dflt))

/// A note as it was graded, for immediate feedback. A wrong note is a missed one with offset 0.
struct GradedEvent {
    f64 offset_ms{};
    f64 time_ms{};
    u8 pitch{};
    NoteGrade grade{};

    bool operator==(const GradedEvent&) const = default;
};

/// A stretch of the score in which the player may play anything.
struct FreeRegion {
    f64 start_ms{};
    f64 end_ms{};
};

/// The notes to be struck together next, as those who listen to a guitar or bass need them.
struct ChordTarget {
    f64 time_ms{};
    std::vector<u8> pitches; // ascending, each once
    u64 first_index{};       // in note_results()
    bool scratched = false;  // on damped strings: any stroke will do
};

/// How the player does so far.
struct SessionStatus {
    std::vector<u8> waiting_pitches; // in the order in which they are written
    u64 hits{};
    u64 missed{};
    f64 accuracy_pct{};
};

class PracticeSession {
public:
    /// Starts rewound, with its count-in.
    PracticeSession(std::shared_ptr<const SongScore> score, SessionConfig config);
    PracticeSession(SongScore score, SessionConfig config);

    // Time
    void advance(f64 elapsed_ms); // wall time, any length
    void seek(f64 to_ms);
    void restart();
    void restart(const SessionConfig& config); // with another mode, other hands or another count-in
    /// Moves what has gone by since the last call into `passages`, whose own content is dropped.
    void take_passages(Passages& passages);

    // The player. `latency_ms` is how long ago the note was really played.
    void handle_input(const PlayedInputEvent& event, f64 latency_ms = 0);
    /// How late notes arrive in general: no note is missed before it could have been heard.
    void expect_latency(f64 latency_ms);
    /// Moves the notes graded since the last call into `graded`, whose own content is dropped.
    void take_graded(std::vector<GradedEvent>& graded);

    // Settings that take effect at once.
    void set_tempo_factor(f64 factor);
    void set_loop(LoopRange loop);
    void set_metronome(bool on) { config_.metronome_enabled = on; }
    void set_accompaniment(bool on) { config_.accompaniment_enabled = on; }
    void set_start_position(f64 start_ms); // restarts there
    void set_free_regions(std::vector<FreeRegion> regions);
    void set_scratches(std::vector<f64> times_ms); // of steps on damped strings
    void extend_duration(f64 duration_ms);         // never shortens

    const SessionConfig& config() const { return config_; }
    Tempo tempo() const { return {config_.tempo_factor}; }
    const std::shared_ptr<const SongScore>& score() const { return score_; }
    f64 playhead_ms() const { return playhead_ms_; } // score time, negative during the count-in
    f64 duration_ms() const { return duration_ms_; }
    bool finished() const { return finished_; }
    bool waiting() const { return waiting_; } // for the player, in wait mode
    bool counting_in() const;
    bool is_free() const; // the player may play anything now
    f64 count_in_ms() const { return count_in_ms_; }
    f64 origin_ms() const { return origin_ms_; } // where playing began last, after the count-in
    u64 wrong_notes() const { return wrong_notes_; }
    u32 combo() const { return combo_; }
    u32 best_combo() const { return best_combo_; }
    /// Everything played since the last restart.
    const std::vector<PlayedInputEvent>& input_log() const { return input_log_; }

    /// One for each note to play, by time: with its id, its grade and how it was played.
    const std::vector<NoteResult>& note_results() const { return notes_; }
    SessionStatus status() const;
    LiveScore live_score() const;
    ScoreTimeline score_timeline() const;
    SessionSummary summary() const;
    DuelMeasures duel_measures() const;

    /// What a guitar or bass player should strike next: the current step and up to two more. None for piano.
    std::vector<ChordTarget> upcoming_steps(f64 lookahead_ms) const;

private:
    using Pitches = std::bitset<256>;
    static std::vector<u8> list(const Pitches& pitches);

    struct Press {
        f64 time_ms{}; // score time
        WallMs at, latency;
        u8 pitch{};
        u8 velocity{};
        bool is_sounding = true; // held by its finger or the pedal
    };

    /// The pending notes among notes_[first, end): to be played together.
    struct Step {
        u64 first{};
        u64 end{};
        f64 time_ms{};
        Pitches pitches{};
    };

    // The clock
    bool settle(f64 budget_ms);
    f64 run(f64 budget_ms);
    bool may_leap_to(f64 time_ms) const;
    void pass(Passage::Kind kind, f64 from_ms, f64 to_ms);
    void accompany(f64 to_ms);
    void miss_until(f64 time_ms);
    void finish();
    void wrap_loop();
    void jump(f64 to_ms);

    // The notes
    u64 index_at(f64 time_ms) const;
    u64 notes_end() const; // what lies behind the loop is out of the game
    void skip_graded();
    void set_grade(NoteResult& note, NoteGrade grade);
    void forget_grades(f64 from_ms, f64 to_ms);
    std::optional<Step> step_from(u64 index) const;
    std::optional<Step> awaited_step() const; // in wait mode
    std::vector<JudgedNote> judged_notes() const;

    // What is played
    void play_in_time(const Press& press);
    void play_for_step(const Press& press);
    bool keep_for_next_round(Press press, f64 window_ms);
    bool begin_next_round(const Press& press);
    void begin_round(const std::map<u8, Press>& early);
    void hit(NoteResult& note, f64 offset_ms, const Press& press, f64 heard_ms);
    bool resolve(const Step& step);
    bool is_recent(const Press& press) const;
    f64 reach_ms(const Step& step) const;
    const NoteResult* pending_near(u8 pitch, f64 time_ms) const;
    bool is_awaited(u8 pitch, f64 until_ms) const;
    bool count_wrong(u8 pitch, f64 time_ms);
    void release_key(u8 pitch);
    void move_pedal(bool down);
    void end_sounds();
    void end_ringing(bool released_only);
    void forget_playing();
    void forget_input(f64 from_ms);

    // Guitar and bass
    bool is_strum(const Step& step) const { return leniency_.strummed && step.pitches.count() > 1; }
    bool rings_along(u8 pitch) const;
    void remember_attempt(const Pitches& pitches);
    std::optional<Step> step_to_strike(f64 before_ms, f64 after_ms) const;

    std::shared_ptr<const SongScore> score_;
    SessionConfig config_;
    Leniency leniency_;
    std::vector<FreeRegion> free_regions_;
    std::vector<f64> scratches_ms_;
    f64 start_position_ms_{};
    f64 duration_ms_{};

    f64 playhead_ms_{};
    f64 music_ms_{};  // what accompanies the player; the playhead is ahead when it leapt at a free pace
    f64 origin_ms_{}; // where playing began last: notes before it were skipped, the count-in ends there
    f64 count_in_ms_{};
    WallMs elapsed_; // since the restart
    WallMs waited_;  // at the current step
    WallMs latency_; // of the player's input
    bool waiting_{};
    bool finished_{};
    Passages passages_;

    std::vector<NoteResult> notes_;
    u64 next_pending_{};               // the first note still to be played since the last jump
    EnumTable<NoteGrade, u64> grades_; // how many notes have each
    std::vector<u64> ringing_;         // notes hit whose sound has not ended
    u64 wrong_notes_{};
    u32 combo_{};
    u32 best_combo_{};

    bool sustain_down_{};
    Pitches held_keys_;
    std::vector<Press> presses_;     // for steps to come: first come, first served
    std::map<u8, Press> next_round_; // struck just before the loop wraps, for its first notes
    Pitches attempt_;                // the last chord or note struck on guitar or bass
    std::optional<WallMs> attempt_at_;
    std::map<u8, WallMs> struck_at_; // of each pitch struck so
    std::vector<PlayedInputEvent> input_log_;
    std::vector<GradedEvent> graded_log_;
};

} // namespace zorv

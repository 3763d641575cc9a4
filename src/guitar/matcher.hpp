#pragma once
// From sound to notes: which strings were just plucked, and are they what the lesson expects now?

#include "engine/session.hpp"
#include "guitar/judgement.hpp"

#include <memory>

namespace zorv {

struct MatcherEvent {
    enum class Kind {
        target_played, // the expected note or chord
        note_played,   // another note, or any when nothing is expected
        muted,         // a pluck that gave no note, and soon fell silent …
        buzz,          // … or did not
        release,       // what was played sounds no more
    };
    Kind kind{};
    std::vector<u8> notes{};
    f64 onset_ms{}; // or when it ended, in the time of the detections
    f64 cents{};    // out of tune
};

class StringMatcher {
public:
    StringMatcher();
    StringMatcher(StringMatcher&&) noexcept;
    StringMatcher& operator=(StringMatcher&&) noexcept;
    ~StringMatcher();

    /// A change of instrument begins anew; the settings below stay.
    void set_instrument(InstrumentKind instrument, const GuitarTuning& tuning);
    void set_forgiveness(Forgiveness forgiveness);
    void set_gate_db(f64 gate_db);

    /// `targets` are the step to play now and up to two more; none in free play.
    std::vector<MatcherEvent> evaluate(const GuitarDetection& now, std::span<const ChordTarget> targets);

    /// What a tuner shows.
    std::optional<PitchEstimate> pitch() const;

private:
    class Ear;
    class GuitarEar;
    class BassEar;
    struct Rules;

    struct Run { // of the same clear note
        std::optional<u8> note;
        f64 since_ms = 0;
        int hops = 0;
    };
    struct Seen {
        u64 step;
        f64 since_ms;
    };
    struct Reported {
        u8 note;
        f64 time_ms;
    };

    void follow_run();
    void notice(std::span<const ChordTarget> targets);
    std::optional<MatcherEvent> match(const ChordTarget& target, std::size_t place);
    bool is_strumming() const;
    bool is_struck_again(const PluckRecord& pluck) const;
    std::vector<PluckRecord*> open_plucks(f64 after_ms);
    std::vector<u8> ringing_before(const PluckRecord& pluck) const;
    std::optional<f64> slurred_at(u8 note) const;
    std::optional<MatcherEvent> free_note();
    std::optional<MatcherEvent> wrong_note(std::span<const ChordTarget> targets);
    std::optional<MatcherEvent> failed_pluck();
    std::optional<f64> faded_at();
    MatcherEvent report(MatcherEvent event);
    bool was_reported(u8 note, f64 before_ms) const;

    InstrumentKind instrument_ = InstrumentKind::Guitar;
    Forgiveness forgiveness_ = Forgiveness::Standard;
    f64 gate_db_ = -52;
    std::unique_ptr<Ear> ear_;

    f64 now_ms_ = 0;
    u64 calls_ = 0;
    Run run_;
    std::optional<Reported> ended_; // the note of the last run that was no mere moment
    std::vector<Seen> seen_;        // the steps among the targets
    std::optional<u64> first_step_, played_step_;
    f64 strum_spent_ms_ = -1;        // the strings of a strum up to then belong to a chord that was taken
    f64 played_until_ms_ = 0;        // plucks up to then are spent
    std::vector<Reported> reported_; // newest last
    std::optional<f64> sounding_db_, fading_since_ms_; // of what was reported last: its highest level
    f64 lately_db_ = 0;                                // and the one that it could have died away to
};

} // namespace zorv

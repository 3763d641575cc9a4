#pragma once
// One take as all judges see it: which notes were hit, what was struck and what sounded when.

#include "perform/activity_plan.hpp"

#include <span>

namespace zorv {

struct Onset {
    f64 time_ms{};
    u8 pitch{};
};

struct HeldKey {
    f64 start_ms{}, end_ms{}; // infinite while it sounds
    u8 pitch{};
};

struct Take {
    /// `final` when the take is over. Judged from `from_ms` on.
    Take(const PracticeSession& session, f64 from_ms, bool final);

    std::span<const NoteResult> notes; // by time
    std::vector<Onset> onsets;         // by time
    std::vector<HeldKey> held;         // by start
    std::vector<Span> sounding;        // the same without overlaps: between them it is silent
    f64 now_ms{};
    Tempo tempo;
    u64 wrong_notes{};
    bool final{}, waits{}, strings{};

    /// Whether a note at this time would have been heard by now, however late.
    bool is_past(f64 time_ms) const;
    std::span<const NoteResult> notes_in(Span span) const;
    /// What was struck for a span: from a little before it, and without what belongs to written notes around
    /// it.
    std::vector<Onset> played_for(Span span) const;
};

bool overlap(const Span& one, const Span& other);
/// Written, played, and without a wrong note before it.
bool is_clean(const NoteResult& note);

/// How close a played note came, from 0 to 1.
f64 timing_quality(const NoteResult& note, const Take& take, WallMs window);

/// The part of a stop in which nothing may sound: the old note has time to end, the new one may come early.
Span quiet_part(const Span& stop, f64 window_ms);
/// A stop counts when the note before it was played, and then nothing.
bool stop_kept(const Take& take, const Span& stop, WallMs window);

/// The longest time in a span without any sound.
f64 longest_silence(const Take& take, Span span);

/// What a stretch of a concert is worth.
Banked tally_window(const ActivityPlan& plan, const Take& take, Span window);
MatchPoints concert_points(const Banked& tally);

} // namespace zorv

#pragma once
// How a take stands against what its lesson asks for: shown while the learner plays, and kept with the
// result.

#include "core/wall_ms.hpp"
#include "curriculum/design.hpp"
#include "engine/duel.hpp"
#include "engine/session.hpp"

#include <optional>
#include <string>
#include <vector>

namespace zorv {

// clang-format off
enum class ActivityPhase : u8 { CountIn, Explore, Play, Listen, Answer, Free, Alone, Done };
JSON_ENUM(ActivityPhase, "count_in", "explore", "play", "listen", "answer", "free", "alone", "done")

enum class PartKind : u8 { Notes, Pulse, PulseAlone, Held, Stops, Handover, EchoShape, EchoNotes, Answers };
JSON_ENUM(PartKind, "notes", "pulse", "pulse_alone", "held", "stops", "handover", "echo_shape", "echo_notes",
          "answers")

enum class MarkState : u8 { Ahead, Now, Ok, Close, Missed };
JSON_ENUM(MarkState, "ahead", "now", "ok", "close", "missed")

enum class MarkHint : u8 {
    NothingPlayed, StartedLate, OtherKeys, NoRest, MoreKeys, WrongShape,
    WrongNote, Slip, OffBeat, FewNotes, TooShort, Ending
};
JSON_ENUM(MarkHint, "nothing_played", "started_late", "other_keys", "no_rest", "more_keys", "wrong_shape",
          "wrong_note", "slip", "off_beat", "few_notes", "too_short", "ending")
// clang-format on

struct PartProgress {
    PartKind kind{};
    u64 ok{}, due{}, of{};
    f64 pct{};
    std::optional<u8> need_pct;
};
JSON_RECORD(PartProgress, KEY(kind), KEY(ok), KEY(due), KEY(of), KEY(pct), KEY(need_pct))

/// One judged stretch of time.
struct Mark {
    f64 start_ms{}, end_ms{};
    MarkState state{};
    std::optional<MarkHint> hint;
};
JSON_RECORD(Mark, KEY(start_ms), KEY(end_ms), KEY(state), KEY(hint, Omit))

struct SectionMark {
    MarkState state{};
    std::optional<u32> points;
    bool banked{};
};
JSON_RECORD(SectionMark, KEY(state), KEY(points, Dflt | Omit), KEY(banked, Dflt | Omit))

struct ActivityStatus {
    ActivityPhase phase{};
    std::vector<PartProgress> parts;
    f64 pct{};
    bool counts{};
    std::vector<Mark> turns;
    std::vector<u32> hidden_note_ids;
    std::optional<std::string> cue;
    std::optional<MatchPoints> player_points, rival_points;
    std::optional<u64> section;
    std::vector<SectionMark> sections;
};
JSON_RECORD(ActivityStatus, KEY(phase), KEY(parts), KEY(pct), KEY(counts), KEY(turns), KEY(hidden_note_ids),
            KEY(cue), KEY(player_points, Omit), KEY(rival_points, Omit), KEY(section, Omit),
            KEY(sections, Omit))

/// What the sections of a concert that were played well are worth when it goes on from a later one.
struct Banked {
    f64 quality{};
    u32 notes{}, wrong{}, stops{}, clean{};

    Banked& operator+=(const Banked& more) {
        quality += more.quality;
        notes += more.notes;
        wrong += more.wrong;
        stops += more.stops;
        clean += more.clean;
        return *this;
    }
};
JSON_RECORD(Banked, KEY(quality), KEY(notes), KEY(wrong), KEY(stops), KEY(clean))

/// Where a concert goes on at the next try.
struct Checkpoint {
    u64 section{};
    std::string label;
    design::ConcertPart part{};
    f64 start_ms{};
    Banked banked;
    std::vector<SectionMark> marks;
};
JSON_RECORD(Checkpoint, KEY(section), KEY(label), KEY(part), KEY(start_ms), KEY(banked), KEY(marks))

/// What a character says. Only lines during the piece have a time.
struct PlacedLine {
    std::string speaker;
    design::Moment moment{};
    std::string text;
    std::optional<f64> at_ms;
};
JSON_RECORD(PlacedLine, KEY(speaker), KEY(moment), KEY(text), KEY(at_ms, Omit))

/// A text to be shown for a while.
struct ShownCue {
    std::string id;
    f64 from_ms{}, to_ms{};
    std::string text;
    std::optional<std::string> speaker;
};
JSON_RECORD(ShownCue, KEY(id), KEY(from_ms), KEY(to_ms), KEY(text), KEY(speaker, Omit))

/// What is asked of the learner.
struct ActivityRules {
    Activity activity{};
    SuccessMetric metric{};
    u8 target_pct{};
    f64 window_ms = 120; // on the wall
    bool timed{};        // answers by ear must be in time, too
    std::string goal;
    WaitPolicy wait_policy{};
    std::vector<PlacedLine> story;
    std::vector<ShownCue> cues;

    /// How close in time a learner has to come.
    WallMs window() const { return {window_ms}; }
};
JSON_RECORD(ActivityRules, KEY(activity), KEY(metric), KEY(target_pct), KEY(window_ms), KEY(timed), KEY(goal),
            KEY(wait_policy), KEY(story), KEY(cues))

/// What a learner made up in free bars, one window after the other.
struct KeptTune {
    std::vector<PlayedInputEvent> events;
    u64 note_count{};
    f64 duration_ms{};
};
JSON_RECORD(KeptTune, KEY(events), KEY(note_count), KEY(duration_ms))

struct TakeGrade {
    bool passed{};
    u8 stars{};
    ActivityStatus state;
    std::optional<MatchVerdict> verdict; // against a rival
    std::vector<PlacedLine> story;       // for the end
    std::optional<KeptTune> kept;
    std::optional<Checkpoint> checkpoint;
};
JSON_RECORD(TakeGrade, KEY(passed), KEY(stars), KEY(state), KEY(verdict, Omit), KEY(story), KEY(kept, Omit),
            KEY(checkpoint, Omit))

} // namespace zorv

#pragma once
// How one lesson is taught and played: its activity, its success rule, what the characters say, and its
// playable sets with everything a score cannot hold. Ticks count from the start of a set at 480 to a quarter
// note, bars from 0; an end bar is the bar after the last.

#include "curriculum/backing.hpp"

namespace zorv {

// clang-format off
enum class Activity : u8 {
    Discover, RhythmGroove, Song, Echo, Riff, Etude, Duet, ChordChart, SightRead, Memory, Improvise, Create, Concert
};
JSON_ENUM(Activity, "discover", "rhythm_groove", "song", "echo", "riff", "etude", "duet", "chord_chart",
          "sight_read", "memory", "improvise", "create", "concert")
// clang-format on

enum class WaitPolicy : u8 { Learn, Never, FreeTime };
JSON_ENUM(WaitPolicy, "learn", "never", "free_time")

enum class SuccessMetric : u8 { Notes, Pulse, Hold, Silence, Contour, Answers, BeatRival };
JSON_ENUM(SuccessMetric, "notes", "pulse", "hold", "silence", "contour", "answers", "beat_rival")

struct SuccessCriterion {
    SuccessMetric metric{};
    u8 target_pct{};
    std::optional<u32> window_ms; // timing tolerance, for the metrics that have one
    std::string text;             // the rule in words, for the player
    bool operator==(const SuccessCriterion&) const = default;
};
JSON_RECORD(SuccessCriterion, KEY(metric), KEY(target_pct), KEY(window_ms, Dflt | Omit), KEY(text))

/// Bars of an earlier lesson played again as a warm-up.
struct Recall {
    std::string lesson_id;
    u32 start_bar{}, end_bar{};
    bool operator==(const Recall&) const = default;
};
JSON_RECORD(Recall, KEY(lesson_id), KEY(start_bar), KEY(end_bar))

namespace design {

enum class Moment : u8 { Before, During, Win, Lose, After };
JSON_ENUM(Moment, "before", "during", "win", "lose", "after")

/// What a character says around the lesson. Riff is the guide, Bramble the rival.
struct StoryLine {
    std::string speaker;
    Moment moment{};
    std::string text;
    bool operator==(const StoryLine&) const = default;
};
JSON_RECORD(StoryLine, KEY(speaker), KEY(moment), KEY(text))

/// A prompt of the lesson, or a character's line, at a bar.
struct Cue {
    u32 bar{};
    std::string text;
    std::optional<std::string> speaker;
    bool operator==(const Cue&) const = default;
};
JSON_RECORD(Cue, KEY(bar), KEY(text), KEY(speaker, Dflt | Omit))

struct IdeaNote {
    u64 tick{}, duration_ticks{};
    u8 pitch_midi{};
    std::optional<u8> string_num, fret;
    bool operator==(const IdeaNote&) const = default;
};
JSON_RECORD(IdeaNote, KEY(tick), KEY(duration_ticks), KEY(pitch_midi), KEY(string_num, Dflt | Omit),
            KEY(fret, Dflt | Omit))

/// Bars that the player fills with notes of their own.
struct FreeRegion {
    u32 start_bar{}, end_bar{};
    std::vector<u8> allowed_pcs;
    std::string goal;
    std::vector<IdeaNote> idea; // a suggested phrase, heard in the demonstration only
    bool operator==(const FreeRegion&) const = default;
};
JSON_RECORD(FreeRegion, KEY(start_bar), KEY(end_bar), KEY(allowed_pcs), KEY(goal), KEY(idea))

struct EchoPair {
    u32 call_start_bar{}, answer_start_bar{}, bars{};
    bool operator==(const EchoPair&) const = default;
};
JSON_RECORD(EchoPair, KEY(call_start_bar), KEY(answer_start_bar), KEY(bars))

/// A silence that the player is to keep.
struct Stop {
    u64 tick{}, duration_ticks{};
    bool operator==(const Stop&) const = default;
};
JSON_RECORD(Stop, KEY(tick), KEY(duration_ticks))

enum class StrumDirection : u8 { Down, Up };
JSON_ENUM(StrumDirection, "down", "up")

/// A chord played as one stroke, spread over its strings.
struct Strum {
    u64 tick{};
    StrumDirection direction{};
    u32 spread_ms{};
    bool operator==(const Strum&) const = default;
};
JSON_RECORD(Strum, KEY(tick), KEY(direction), KEY(spread_ms))

/// An articulation or a technique on one note, such as "staccato" or "pm".
struct NoteMark {
    u64 tick{};
    u8 pitch_midi{};
    std::string mark;
    bool operator==(const NoteMark&) const = default;
};
JSON_RECORD(NoteMark, KEY(tick), KEY(pitch_midi), KEY(mark))

enum class ConcertPart : u8 { You, Bramble, Together, Finale };
JSON_ENUM(ConcertPart, "you", "bramble", "together", "finale")

/// Whose turn a section of a concert is, and how tense it is (1 to 10).
struct ConcertSection {
    std::string label;
    ConcertPart part{};
    u8 tension{};
    u32 start_bar{}, end_bar{};
    bool operator==(const ConcertSection&) const = default;
};
JSON_RECORD(ConcertSection, KEY(label), KEY(part), KEY(tension), KEY(start_bar), KEY(end_bar))

/// One playable set of a lesson: the whole piece, or an alternative version of it.
struct Variant {
    std::string score_rel_path, midi_rel_path;
    BackingSpec backing;
    std::vector<Cue> cues; // by bar
    std::vector<FreeRegion> free_regions;
    std::vector<EchoPair> echoes;
    std::vector<Stop> stops;
    std::vector<Strum> strums;
    std::vector<NoteMark> marks;
    std::vector<ConcertSection> sections; // empty outside concerts
    bool operator==(const Variant&) const = default;
};
JSON_RECORD(Variant, KEY(score_rel_path), KEY(midi_rel_path), KEY(backing), KEY(cues), KEY(free_regions),
            KEY(echoes), KEY(stops), KEY(strums), KEY(marks), KEY(sections, Dflt | Omit))

} // namespace design

struct LessonDesign {
    Activity activity{};
    std::vector<std::string> skills_new, skills_review;
    std::string purpose, different_because, arrangement;
    SuccessCriterion success;
    std::string tone; // the player's sound: an id of the lesson text format, or a program number
    u8 tone_program{};
    u8 count_in_bars{};
    WaitPolicy wait_policy{};
    std::optional<Recall> warmup_recall;
    std::vector<design::StoryLine> story;
    u8 pickup_beats{};
    u8 capo{};
    std::vector<design::Variant> variants; // set 1 first
    std::string spec_note;                 // why the lesson departs from its plan
    bool operator==(const LessonDesign&) const = default;
};
JSON_RECORD(LessonDesign, KEY(activity), KEY(skills_new), KEY(skills_review), KEY(purpose),
            KEY(different_because), KEY(arrangement), KEY(success), KEY(tone), KEY(tone_program),
            KEY(count_in_bars), KEY(wait_policy), KEY(warmup_recall, Dflt | Omit), KEY(story),
            KEY(pickup_beats, Dflt), KEY(capo, Dflt), KEY(variants), KEY(spec_note, Dflt | Omit))

} // namespace zorv

#pragma once
// The text format in which lessons and songs are written (.qv): what a file says, as plain records. A unit
// file holds the lessons of one course unit, a songs file songs of the library; both write music in the same
// way.

#include "curriculum/error.hpp"
#include "curriculum/notation.hpp"
#include "curriculum/records.hpp"

namespace zorv {

struct Bar {
    std::size_t line{};      // of the text
    std::vector<Item> items; // together exactly as long as the bar
};

struct ChordAt {
    u64 offset{}; // ticks from the start of the bar
    ChordSymbol chord;
};
using ChordBar = std::vector<ChordAt>;

/// A stretch of music under one head. Its bars are counted from 1.
struct Section {
    struct Ramp {
        BarSpan bars;
        f64 target_bpm{};
    };
    struct Echo {
        std::size_t bars{}; // of a call, and of its answer
        std::string voice;  // that answers
    };
    struct Lyric {
        std::size_t bar{};
        std::vector<std::string> syllables; // "_" is a note without one
    };
    struct Speech {
        std::size_t bar{};
        std::string speaker; // none for a prompt of the lesson itself
        std::string text;
    };
    struct Free {
        BarSpan bars;
        std::string goal;
    };

    std::string name;
    std::size_t line{};
    std::size_t bars{};
    std::optional<u8> density;
    std::optional<char> kind; // decides the role of the section; else its name does
    std::optional<Echo> echo;
    std::optional<BarSpan> drop; // the band is silent
    std::optional<f64> tempo;
    std::optional<Metre> metre;
    std::optional<Key> key;
    std::optional<Ramp> ramp;
    // How the rival errs.
    f64 rush_ms{}, drag_ms{};
    bool ring{};
    // Of concerts.
    std::optional<design::ConcertPart> part;
    std::optional<u8> tension;

    std::map<std::string, std::vector<Bar>, std::less<>> voices;
    std::vector<ChordBar> chords;
    // For each bar: 0 none, 1 one for the bar, 2 one for each half, 3 the one before is held on; or empty.
    std::vector<u8> pedal;
    std::vector<Lyric> lyrics;
    std::vector<Speech> prompts, speech;
    std::vector<Free> free;
};

struct Tone {
    std::string id;
    u8 program{};
};

/// Of an older lesson, which says itself what its voices sound like.
struct TrackSrc {
    std::string voice;
    u8 channel{}, program{};
    std::string name;
};

/// One lesson, or one song of the library.
struct LessonSrc {
    std::string id, title;
    std::size_t line{};
    Activity activity{};
    std::map<std::string, std::string, std::less<>> fields; // the header as written
    std::vector<std::string> skills_new, skills_review;
    Key key;
    Metre metre;
    f64 tempo{};
    f32 swing = 0.5F;
    u8 pickup{}, capo{};
    u32 spread_ms{}; // of a strummed chord
    GuitarTuning tuning;
    Tone tone, tune_tone, rival_tone;
    std::string band;
    u8 density{};
    u8 count_in{};
    WaitPolicy wait{};
    std::optional<Recall> recall;
    SuccessCriterion success;
    std::vector<TheoryCard> cards;
    std::vector<TrackSrc> tracks;
    std::vector<design::StoryLine> story;
    std::map<std::string, std::pair<u8, u8>, std::less<>> ranges; // voice: lowest and highest note
    std::vector<u8> free_pcs;
    std::vector<std::string> form;          // names of sections in playing order
    std::vector<std::vector<Section>> sets; // each holds all sections

    /// The header's text under this key, or nothing.
    std::string_view field(std::string_view key) const;
};

struct UnitSrc {
    std::string file, id;
    InstrumentKind instrument{};
    std::map<std::string, std::string, std::less<>> fields;
    std::vector<LessonSrc> lessons;
};

struct SongsSrc {
    InstrumentKind instrument{};
    std::vector<LessonSrc> songs;
};

/// `file` is only named in messages. The first fault ends the reading: "file:line: message".
Result<UnitSrc, CurriculumError> parse_unit(std::string_view file, std::string_view text,
                                            Edition edition = Edition::Current);
Result<SongsSrc, CurriculumError> parse_songs(std::string_view file, std::string_view text,
                                              Edition edition = Edition::Current);

/// Whether the learner plays this voice.
bool is_player_voice(std::string_view voice);

CurriculumError source_error(std::string_view file, std::size_t line, std::string_view message);

} // namespace zorv

#pragma once
// The records of courses and of the song library, as the data folder and the interface hold them.

#include "core/score.hpp"
#include "curriculum/design.hpp"

namespace zorv {

struct TheoryCard {
    std::string title, body;
    std::string diagram_kind; // a word for the interface, such as "keyboard"
    std::vector<u8> highlight_midis;
    std::vector<std::pair<u8, u8>> highlight_frets; // string (1 the thinnest), fret
    std::vector<u8> preview_notes;                  // played one after the other
    bool operator==(const TheoryCard&) const = default;
};
JSON_RECORD(TheoryCard, KEY(title, Dflt), KEY(body, Dflt), KEY(diagram_kind, Dflt),
            KEY(highlight_midis, Dflt), KEY(highlight_frets, Dflt), KEY(preview_notes, Dflt))

enum class NodeKind : u8 { Lesson, MiniPractice, Review, Concert };
JSON_ENUM(NodeKind, "lesson", "mini_practice", "review", "concert")

// clang-format off
enum class ChallengeFormat : u8 {
    GuidedPlay, TheoryInteractive, EarTraining, FlashcardBlitz, RhythmGroove, MemoryFade, BossConcert
};
JSON_ENUM(ChallengeFormat, "guided_play", "theory_interactive", "ear_training", "flashcard_blitz",
          "rhythm_groove", "memory_fade", "boss_concert")
// clang-format on

struct LessonDef {
    std::string id, unit_id;
    u32 order_in_unit{}; // from 1
    std::string title, subtitle;
    NodeKind kind{};
    ChallengeFormat challenge_format{};
    std::vector<TheoryCard> theory_cards;
    InstrumentKind instrument{};
    std::string skill_level, objective, tip_title, tip_body;
    std::vector<std::string> prerequisites;
    f64 pass_threshold_pct{};
    std::string default_hand; // "left", "right" or "both"
    f64 recommended_tempo_bpm{};
    std::string midi_rel_path;
    std::optional<std::string> musicxml_rel_path;
    u32 xp_reward{}, coin_reward{};
    std::vector<std::string> tags;
    bool requires_sustain{}, experimental_chord_mode{};
    std::optional<u8> recommended_program;
    std::optional<std::string> rival_bot_id;
    std::optional<LessonDesign> design; // lessons of the older courses have none
    bool operator==(const LessonDef&) const = default;
};
JSON_RECORD(LessonDef, KEY(id), KEY(unit_id), KEY(order_in_unit), KEY(title), KEY(subtitle), KEY(kind),
            KEY(challenge_format, Dflt), KEY(theory_cards, Dflt), KEY(instrument), KEY(skill_level),
            KEY(objective), KEY(tip_title), KEY(tip_body), KEY(prerequisites), KEY(pass_threshold_pct),
            KEY(default_hand), KEY(recommended_tempo_bpm), KEY(midi_rel_path), KEY(musicxml_rel_path),
            KEY(xp_reward), KEY(coin_reward), KEY(tags), KEY(requires_sustain), KEY(experimental_chord_mode),
            KEY(recommended_program, Dflt), KEY(rival_bot_id, Dflt), KEY(design, Dflt | Omit))

struct UnitDef {
    std::string id;
    u32 order{}; // in the course, from 1
    std::string title, description, skill_tier, color_hex;
    std::string phase_id; // a phase is a stretch of the course with a place and a story of its own
    u32 phase_order{};
    std::string phase_title, phase_theme, phase_story;
    InstrumentKind instrument{};
    bool optional{}; // open to play, but the trail leads past it
    std::vector<LessonDef> lessons;
    bool operator==(const UnitDef&) const = default;
};
JSON_RECORD(UnitDef, KEY(id), KEY(order), KEY(title), KEY(description), KEY(skill_tier), KEY(color_hex),
            KEY(phase_id, Dflt), KEY(phase_order, Dflt), KEY(phase_title, Dflt), KEY(phase_theme, Dflt),
            KEY(phase_story, Dflt), KEY(instrument), KEY(optional, Dflt | Omit), KEY(lessons))

struct CourseManifest {
    u32 schema_version{};
    InstrumentKind instrument{};
    std::string title;
    std::vector<UnitDef> units;
    bool operator==(const CourseManifest&) const = default;
};
JSON_RECORD(CourseManifest, KEY(schema_version), KEY(instrument), KEY(title), KEY(units))

/// A song as the library screens and the shop present it.
struct LibraryEntryDef {
    std::string id, title, composer;
    InstrumentKind instrument{};
    std::string genre, skill_level;
    u8 difficulty_tier{};
    f64 difficulty_mu{}, duration_ms{};
    std::string midi_rel_path;
    std::optional<std::string> musicxml_rel_path;
    std::string license_notice;
    std::vector<std::string> tags;
    std::optional<std::string> unlock_lesson_id;
    std::optional<u32> shop_cost_coins; // none and 0 are both free
    bool operator==(const LibraryEntryDef&) const = default;
};
JSON_RECORD(LibraryEntryDef, KEY(id), KEY(title), KEY(composer), KEY(instrument), KEY(genre, Dflt),
            KEY(skill_level), KEY(difficulty_tier), KEY(difficulty_mu), KEY(duration_ms), KEY(midi_rel_path),
            KEY(musicxml_rel_path), KEY(license_notice), KEY(tags), KEY(unlock_lesson_id),
            KEY(shop_cost_coins))

/// The older song library.
struct LibraryManifest {
    u32 schema_version{};
    std::vector<LibraryEntryDef> entries;
    bool operator==(const LibraryManifest&) const = default;
};
JSON_RECORD(LibraryManifest, KEY(schema_version), KEY(entries))

/// Where a song comes from and why it may be used everywhere.
struct Rights {
    std::string status; // "original" or "public_domain"
    std::string evidence, source;
    bool operator==(const Rights&) const = default;
};
JSON_RECORD(Rights, KEY(status), KEY(evidence), KEY(source))

struct SongEntry {
    LibraryEntryDef base;
    u8 level{}; // 1 to 5
    std::string blurb, key, metre;
    f64 tempo_bpm{};
    u32 bars{};
    std::string score_rel_path;
    std::optional<std::string> version_of; // the same song at another level
    std::vector<std::string> replaces;     // older songs whose place this one takes
    Rights rights;
    std::string tip_title, tip_body;
    LessonDesign design;
    bool operator==(const SongEntry&) const = default;
};
JSON_RECORD(SongEntry, KEY(base, Flat), KEY(level), KEY(blurb), KEY(key), KEY(metre), KEY(tempo_bpm),
            KEY(bars), KEY(score_rel_path), KEY(version_of), KEY(replaces), KEY(rights), KEY(tip_title),
            KEY(tip_body), KEY(design))

struct SongManifest {
    std::string schema;
    u32 schema_version{};
    std::vector<SongEntry> entries;
    bool operator==(const SongManifest&) const = default;
};
JSON_RECORD(SongManifest, KEY(schema), KEY(schema_version), KEY(entries))

/// What became of a song of the older library.
struct IdMapping {
    std::string old_id;
    std::string decision; // "extend", "replace" or "retire"
    std::optional<std::string> new_id;
    std::string reason;
    bool operator==(const IdMapping&) const = default;
};
JSON_RECORD(IdMapping, KEY(old_id), KEY(decision), KEY(new_id), KEY(reason))

} // namespace zorv

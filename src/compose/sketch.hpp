#pragma once
// The plan of a piece, settled before its first note. Rhythm, melody and all instruments read it.

#include "base/dice.hpp"
#include "compose/piece.hpp"
#include "core/chords.hpp"

#include <array>

namespace zorv {

enum class Feel : u8 { Straight, Swing, Compound };

/// Bit k: pitch class k.
using PitchClasses = u16;
constexpr PitchClasses pitch_classes(u8 root, PitchClasses above_root) {
    return static_cast<PitchClasses>((above_root << root | above_root >> (12 - root)) & 0xFFF);
}
constexpr bool holds(PitchClasses classes, int pitch) { return classes >> pitch % 12 & 1; }

struct SketchChord {
    u64 start{}, duration{};
    u8 root{};
    ChordQuality quality{};
    PitchClasses tones{};

    SketchChord(u64 start, u64 duration, u8 root, ChordQuality quality);
    u64 end() const { return start + duration; }
};

/// What a bar of the tune is made from: one of the twelve ideas of a piece, or an end of the phrase.
struct BarPlan {
    enum Kind : u8 { Idea, Variation, Sequence, Close, Final } kind{};
    u8 idea{};
};

enum class PhraseRole : u8 { Opening, Middle, Closing };

/// Four bars.
struct PhrasePlan {
    std::array<BarPlan, 4> bars;
    u8 section{}; // 0 or 1: the verse or the contrast to it
    PhraseRole role{};
};

struct Sketch {
    const PieceRequest& request;
    /// What parts are written for. Beside the demand where earlier candidates came out too easy or too hard.
    PieceDifficulty aim{};
    PracticeStyle style{};
    Metre metre{};
    Feel feel{};
    u64 form{}; // a seed of its own for what several candidates share
    std::vector<PhrasePlan> phrases{};
    Key key{};
    std::vector<PlanTempo> tempo{}; // the first at tick 0
    std::vector<SketchChord> chords{};

    bool has(Skill skill) const { return request.skills.has(skill); }
    u64 bar() const { return bar_ticks(metre); }
    u64 bar_count() const { return 4 * phrases.size(); }
    u64 end() const { return bar_count() * bar(); }
    bool is_last_bar(u64 tick) const { return tick / bar() + 1 >= bar_count(); }
    const PhrasePlan& phrase_at(u64 tick) const { return phrases[tick / bar() / 4]; }
    f64 bpm() const { return tempo.back().bpm; } // the fastest: everything must be playable in it

    u8 tonic() const;
    /// All seven notes of the key; minor is natural.
    PitchClasses key_scale() const;
    /// What melodies use: the same, or five notes of it that always sound well.
    PitchClasses tune_scale() const;
    /// Whether the learner is to meet this note.
    bool wants(u8 pitch) const;
    /// The last chord that starts at or before the tick, else the first.
    const SketchChord& chord_at(u64 tick) const;

    bool is_strong(u64 tick) const;
    /// A phrase swells up to its third bar; strong beats stand out.
    u8 melody_velocity(u64 tick) const;
    u8 phrase_swell(u64 tick) const;
};

u8 tonic_of(Key key);
PitchClasses scale_of(Key key); // minor is natural
PitchClasses blues_scale_of(Key key);

/// The notes of a newcomer who has only a handful of them, and no chords. None for all others, and for stored
/// seeds.
PitchClasses first_notes(const PieceRequest& request);

std::string_view pitch_name(u8 pitch_class, Key key); // as the key writes it
std::string note_name(u8 pitch, Key key);             // "Bb3"

/// A note of the learner's part.
struct PartNote {
    u64 start{}, duration{};
    u8 pitch{}, velocity{};
    Hand hand = Hand::Right;
    std::optional<StringPosition> place{}; // on strings
};
struct Part {
    std::vector<PartNote> notes{};
    u32 unshaped_chords{};
    bool has_chords{}; // strummed or picked: what comes again there, or leaps, is no bad tune
};

Part piano_part(const Sketch& sketch, Dice& dice);
Part guitar_part(const Sketch& sketch, Dice& dice);
Part bass_part(const Sketch& sketch, Dice& dice);
Part frozen_bass_part(const Sketch& sketch, Dice& dice); // for stored seeds

} // namespace zorv

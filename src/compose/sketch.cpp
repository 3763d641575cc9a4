/*
 * Answers what the composers ask about keys, chords and beats while they write a piece. Scales are
 * sets of twelve bits, built as steps above a root and turned to the tonic by `pitch_classes`. The
 * other questions start from a tick, which gives the chord in force, the weight of the beat and
 * the loudness within a phrase of four bars.
 */
#include "compose/sketch.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr PitchClasses scale(std::initializer_list<int> steps) {
    PitchClasses classes = 0;
    for (const int step : steps) classes |= 1 << step;
    return classes;
}
constexpr PitchClasses major = scale({0, 2, 4, 5, 7, 9, 11}), minor = scale({0, 2, 3, 5, 7, 8, 10});
constexpr PitchClasses minor_five = scale({0, 3, 5, 7, 10});
constexpr PitchClasses black_keys = scale({1, 3, 6, 8, 10});

} // namespace

SketchChord::SketchChord(u64 start, u64 duration, u8 root, ChordQuality quality)
    : start(start), duration(duration), root(root), quality(quality),
      tones(pitch_classes(root, chord_tone_set(quality))) {}

// A fifth is seven semitones, and 84 keeps the sum from going negative in flat keys. Three flats
// give -21 + 84 = 63, so 3, E flat; their minor adds 9 and lands on 0, C.
u8 tonic_of(Key key) { return static_cast<u8>((key.fifths * 7 + 84 + (key.minor ? 9 : 0)) % 12); }

u8 Sketch::tonic() const { return tonic_of(key); }

PitchClasses scale_of(Key key) { return pitch_classes(tonic_of(key), key.minor ? minor : major); }
PitchClasses blues_scale_of(Key key) { return pitch_classes(tonic_of(key), minor_five); }

PitchClasses first_notes(const PieceRequest& request) {
    if (request.frozen) return 0;
    if (request.instrument == InstrumentKind::Piano) {
        if (request.skills.has(Skill::HandsTogether) || request.skills.has(Skill::CScale)) return 0;
        return request.skills.has(Skill::WhiteKeys) ? scale({0, 2, 4, 5, 7}) : black_keys;
    }
    if (request.skills.has(Skill::Fretted)) return 0;
    const std::span<const u8> open = request.tuning.open_midi;
    const bool is_guitar = request.instrument == InstrumentKind::Guitar; // sings on the upper four
    PitchClasses notes = 0;
    // The smaller count keeps `last` within a tuning of fewer than four strings.
    for (const u8 pitch : is_guitar ? open.last(std::min<std::size_t>(open.size(), 4)) : open)
        notes |= 1 << pitch % 12;
    return notes;
}

PitchClasses Sketch::key_scale() const { return scale_of(key); }

PitchClasses Sketch::tune_scale() const {
    // On the black keys alone there is one scale, whatever the style.
    if (request.instrument == InstrumentKind::Piano && !has(Skill::WhiteKeys)) return black_keys;
    if (style == PracticeStyle::Blues ||
        (style == PracticeStyle::Rock && key.minor && has(Skill::BluesScale)))
        return pitch_classes(tonic(), minor_five);
    return key_scale();
}

bool Sketch::wants(u8 pitch) const {
    return std::ranges::find(request.focus_pitches, pitch) != request.focus_pitches.end();
}

// The chords must be sorted by start, and there must be at least one: a tick before them all gets
// the first.
const SketchChord& Sketch::chord_at(u64 tick) const {
    const auto after = std::ranges::upper_bound(chords, tick, {}, &SketchChord::start);
    return after == chords.begin() ? *after : *(after - 1);
}

bool Sketch::is_strong(u64 tick) const {
    // In other metres the step is the whole bar, so only its first tick is strong.
    const u64 step = metre == Metre{4, 4} ? 960 : metre == Metre{6, 8} ? 720 : bar();
    return tick % bar() % step == 0;
}

u8 Sketch::phrase_swell(u64 tick) const {
    constexpr std::array<u8, 4> swell = {0, 4, 7, 2};
    return swell[tick / bar() % 4];
}

// The loudest is the start of a phrase's third bar: 76 + 7 + 8 = 91.
u8 Sketch::melody_velocity(u64 tick) const {
    return static_cast<u8>(76 + phrase_swell(tick) + (tick % bar() == 0 ? 8 : is_strong(tick) ? 4 : 0));
}

} // namespace zorv

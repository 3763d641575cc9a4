#include "compose/band_tune.hpp"

#include "base/enum_table.hpp"
#include "compose/phrases.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum Skill;

/// No note is too fast for a band; only how many there are depends on the tempo.
constexpr f64 unhurried_bpm = 60;

/// What every band can play, however new the learner is.
PieceRequest singers_request(const Sketch& sketch) {
    PieceRequest request;
    request.skills = {WhiteKeys, Skips, Eighths, DottedQuarters, ThreeFour, SixEight, Swing, BluesScale};
    if (sketch.has(Syncopation)) request.skills |= {Syncopation};
    // The faster the beat, the fewer notes a voice has for it.
    request.demand = {1250, std::clamp(1500 - 4 * sketch.bpm(), 1020.0, 1230.0)};
    return request;
}

/// Where a song has a flat seventh in its chords, so has the tune.
PitchClasses sung_scale(const Sketch& sketch) {
    const auto has_flat_seventh = [&](const SketchChord& chord) {
        return holds(chord.tones, sketch.tonic() + 10);
    };
    const PitchClasses scale = sketch.tune_scale(), seventh = pitch_classes(sketch.tonic(), 1 << 11);
    if (!(scale & seventh) || std::ranges::none_of(sketch.chords, has_flat_seventh)) return scale;
    return (scale & ~seventh) | pitch_classes(sketch.tonic(), 1 << 10);
}

/// An octave and a third. Home lies at its lower end, or a fourth above that.
PitchPool singers_range(const Sketch& sketch, int above) {
    const int lowest = std::max(above + 1, 60);
    const auto from_there = [&](int pitch_class) { return lowest + (pitch_class + 120 - lowest) % 12; };
    const int low = std::min(from_there(sketch.tonic()), from_there(sketch.tonic() + 7));
    return pitches_within(low, low + 16, sung_scale(sketch));
}

/// Under a chord that has it, the seventh is raised all the same. Blue notes stay blue.
void keep_sevenths_with_chords(const Sketch& sketch, std::vector<MelodyNote>& notes) {
    if (sketch.style == PracticeStyle::Blues) return;
    for (MelodyNote& note : notes) {
        const bool is_flat_seventh = note.pitch % 12 == (sketch.tonic() + 10) % 12;
        const PitchClasses chord = sketch.chord_at(note.start).tones;
        if (is_flat_seventh && !holds(chord, note.pitch) && holds(chord, note.pitch + 1)) ++note.pitch;
    }
}

} // namespace

std::vector<MelodyNote> band_tune(const Sketch& sketch, int above, Dice& dice) {
    const PieceRequest request = singers_request(sketch);
    const Sketch sung{.request = request,
                      .aim = request.demand,
                      .style = sketch.style,
                      .metre = sketch.metre,
                      .feel = sketch.feel,
                      .form = sketch.form,
                      .phrases = plan_phrases(sketch.phrases.size(), sketch.style, request, dice),
                      .key = sketch.key,
                      .tempo = {{0, unhurried_bpm}},
                      .chords = sketch.chords};
    const std::vector pools(sung.phrases.size(), singers_range(sung, above));
    std::vector<MelodyNote> notes = compose_melody(sung, pools, dice);
    keep_sevenths_with_chords(sung, notes);
    return notes;
}

u8 band_tune_voice(const Sketch& sketch) {
    constexpr u8 overdrive = 29, fiddle = 40, trumpet = 56, muted_trumpet = 59, sax = 66, oboe = 68,
                 clarinet = 71, flute = 73, accordion = 21, harmonica = 22, oohs = 53;
    constexpr EnumTable<PracticeStyle, std::array<u8, 4>> voices{{
        {fiddle, flute, accordion, clarinet},
        {oboe, clarinet, flute, fiddle},
        {fiddle, flute, oboe, harmonica},
        {oohs, trumpet, sax, flute},
        {overdrive, sax, fiddle, harmonica},
        {harmonica, sax, muted_trumpet, trumpet},
        {sax, flute, muted_trumpet, clarinet},
        {oboe, fiddle, flute, clarinet},
    }};
    const auto& suiting = voices[sketch.style];
    return suiting[sketch.request.seed % suiting.size()];
}

} // namespace zorv

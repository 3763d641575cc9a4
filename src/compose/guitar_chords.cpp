/*
 * Writes a guitar accompaniment for a row of chords as timed notes that carry their string and
 * fret. One Accompaniment serves the whole call: it draws its patterns from the dice at the start,
 * then play handles the chords one by one. For each chord play first sets the bar start and the
 * grip, then passes control to one of five ways of playing, which read that state and put their
 * notes into the part through sound. The last sung note is kept from chord to chord, so chords
 * should come in the order of time.
 */
#include "compose/guitar_chords.hpp"

#include "compose/chord_shapes.hpp"
#include "compose/rhythm.hpp"

#include <algorithm>
#include <utility>

namespace zorv {

namespace {

using enum Skill;

/// Where the strokes of a bar begin.
using Strokes = std::vector<u16>;
using StrokeChoices = std::vector<Strokes>;

// Each choice lists ticks from the start of the bar and begins at 0. The level decides how busy
// the choices are, and missing skills hold it back: a high level without Eighths still gets
// strokes on quarters only. A focus on rhythm adds 60, so an aim of 1290 passes the step at 1320.
StrokeChoices strum_patterns(const Sketch& sketch) {
    const f64 level = sketch.aim.rhythm + (sketch.request.focus == WaveFocus::RhythmGroove ? 60 : 0);
    const bool eighths = sketch.has(Eighths);
    const StrokeChoices beginner = {{0}, {0, 960}};
    if (sketch.metre.numerator == 3) {
        if (level < 1150) return beginner;
        if (eighths && level >= 1250) return {{0, 480, 960}, {0, 480, 720, 960}, {0, 480, 960, 1200}};
        return {{0, 480, 960}, {0, 960}};
    }
    if (sketch.metre.numerator == 6) return {{0, 720}, {0, 480, 720, 1200}, {0, 480, 720}};
    // Offbeats lie 320 ticks after the beat, as in 480 + 320 = 800. These choices come before the
    // tests of level, so they hold for all levels.
    if (sketch.feel == Feel::Swing)
        return {{0, 480, 960, 1440}, {0, 480, 800, 960, 1440, 1760}, {0, 480, 960, 1280}};
    if (level < 1080) return beginner;
    if (!eighths || level < 1180) return {{0, 960}, {0, 480, 960, 1440}, {0, 960, 1440}};
    if (level < 1320 || !sketch.has(Syncopation))
        return {{0, 480, 960, 1200, 1440},
                {0, 480, 720, 960, 1440},
                {0, 480, 960, 1440, 1680},
                {0, 480, 720, 960, 1440, 1680}};
    // From here on every choice leaves out the stroke at 480, at 960 or at both, which is why
    // Syncopation is asked for first.
    if (level < 1560 || !sketch.has(Sixteenths))
        return {{0, 480, 720, 1200, 1440, 1680},
                {0, 720, 1200, 1440},
                {0, 240, 720, 960, 1440, 1680},
                {0, 720, 1440, 1680}};
    return {{0, 360, 480, 720, 1080, 1200, 1440, 1680},
            {0, 240, 360, 720, 960, 1320, 1440, 1680, 1800},
            {0, 480, 600, 840, 1080, 1440, 1560, 1680}};
}

/// 0: the bass string, 4: the other bass, 1 to 3: upper voices, 3 the highest.
using Picking = std::span<const u8>;
// Returns a view into static tables, so it may be kept after the call. Metres other than four get
// six steps, which fill a bar of 1440 ticks in eighths.
Picking pick_pattern(const Sketch& sketch, Dice& dice) {
    constexpr static u8 of_eight[4][8] = {{0, 3, 2, 1, 4, 3, 2, 3},
                                          {0, 3, 2, 3, 1, 3, 2, 3},
                                          {0, 1, 2, 3, 2, 1, 2, 3},
                                          {0, 2, 3, 1, 4, 2, 3, 1}};
    constexpr static u8 of_six[2][6] = {{0, 3, 2, 1, 2, 3}, {0, 1, 2, 3, 2, 1}};
    if (sketch.metre.numerator == 4) return of_eight[dice.below(4)];
    return of_six[dice.below(2)];
}

/// Chords, grip after grip, in one way for the whole piece; the contrast has another pattern.
class Accompaniment {
public:
    // First gives both sections the same patterns, then, unless the request is frozen, draws new
    // ones for the second. The draws share one dice, so changing their order or number changes
    // what comes out of all later ones.
    Accompaniment(const Sketch& sketch, ChordPlay way, Part& part, Dice& dice)
        : sketch_(sketch), way_(way), part_(part) {
        strums_.fill(dice.pick(strum_patterns(sketch)));
        picking_.fill(pick_pattern(sketch, dice));
        const RhythmMaker rhythms(sketch);
        riff_.fill(rhythms.whole_bar(dice));
        riff_end_ = rhythms.closing_bar(false, dice);
        if (sketch.request.frozen) return;
        strums_[1] = dice.pick(strum_patterns(sketch));
        picking_[1] = pick_pattern(sketch, dice);
        riff_[1] = rhythms.whole_bar(dice);
        for (auto& section : rises_)
            for (bool& rises : section) rises = dice.chance(0.5);
    }

    // The grip has to be taken before anything is sounded. Where not even a root can be found the
    // chord stays silent, and in the last bar each chord is struck once and held, whatever the way
    // of playing.
    void play(const SketchChord& chord) {
        chord_ = &chord;
        bar_start_ = chord.start / sketch_.bar() * sketch_.bar();
        take_shape();
        if (shape_.empty()) return;
        if (sketch_.is_last_bar(chord.start)) return sound(shape_, chord.start, chord.duration, 84);
        // A root without its chord rings: struck like a chord it would hammer.
        if (shape_.size() == 1 && !sketch_.request.frozen) {
            // Rings in halves with the remainder at the end: a chord of 1440 ticks gives notes of
            // 960 and 480.
            for (u64 start = 0; start < chord.duration; start += 960)
                sound(shape_, chord.start + start, std::min<u64>(chord.duration - start, 960), 80);
            return;
        }
        switch (way_) {
        case ChordPlay::BoomChick: return boom_chick();
        case ChordPlay::Pick: return pick();
        case ChordPlay::Riff: return riff();
        case ChordPlay::Samba: return samba();
        default: return strum();
        }
    }

private:
    using Grip = std::span<const StringPosition>;

    // Riff takes power chords from the start, while Strum falls back on them when there is no full
    // shape. If there is still nothing, the chord is counted as unshaped, even if its root can
    // then be played alone.
    void take_shape() {
        const PieceRequest& request = sketch_.request;
        const auto power = [&] {
            return power_chord(chord_->root, sketch_.aim.pitch >= 1330, request.tuning);
        };
        shape_ = way_ == ChordPlay::Riff ? power() : chord_shape(*chord_, request.skills, request.tuning);
        const bool has_fifth = holds(chord_->tones, chord_->root + 7); // a diminished chord has none
        if (shape_.empty() && way_ == ChordPlay::Strum && has_fifth && sketch_.has(PowerChords))
            shape_ = power();
        if (!shape_.empty()) return;
        ++part_.unshaped_chords;
        const auto& open = request.tuning.open_midi;
        for (std::size_t i = 0; i < open.size(); ++i) // its root alone, as low as it can be had
            if (const int fret = (chord_->root + 120 - open[i]) % 12; fret <= 3) {
                shape_ = {{static_cast<u8>(open.size() - i), static_cast<u8>(fret)}};
                return;
            }
    }

    // Gives 0 for the first section and 1 for any other, as an index into the pairs of patterns.
    std::size_t section() const { return sketch_.phrase_at(chord_->start).section != 0; }
    // A shape runs from its lowest string to its highest, so the end holds the upper strings. A
    // grip of three or fewer is returned whole, bass included.
    Grip top() const { return Grip(shape_).last(std::min<std::size_t>(shape_.size(), 3)); }
    Grip bass() const { return Grip(shape_).first(1); }
    // Only a grip of five or more strings can spare its second one as another bass; smaller grips
    // repeat the first.
    Grip other_bass() const { return shape_.size() >= 5 ? Grip(shape_).subspan(1, 1) : bass(); }

    // Strings are numbered from the highest, which is 1, while the open pitches begin with the
    // lowest, so the index counts from the end.
    void sound(Grip grip, u64 start, u64 duration, u8 velocity) {
        const auto& open = sketch_.request.tuning.open_midi;
        for (const StringPosition place : grip)
            part_.notes.push_back({start, duration,
                                   static_cast<u8>(open[open.size() - place.string_num] + place.fret),
                                   velocity, Hand::Right, place});
    }

    void strum() {
        // Every fourth bar in 4/4, counted from the start of the piece, gets two long strokes in
        // place of the pattern.
        const bool ends_phrase = sketch_.metre == Metre{4, 4} && chord_->start / sketch_.bar() % 4 == 3;
        const Strokes strokes = ends_phrase ? Strokes{0, 960} : strums_[section()];
        for (std::size_t i = 0; i < strokes.size(); ++i) {
            const u64 start = bar_start_ + strokes[i];
            const u64 end = i + 1 < strokes.size() ? bar_start_ + strokes[i + 1] : bar_start_ + sketch_.bar();
            // The pattern belongs to the bar, so chords that share one divide it: with strokes at
            // 0, 480, 960, 1200 and 1440, a chord that starts at 960 gets the last three.
            if (start < chord_->start || start >= chord_->end()) continue;
            const bool up = strokes[i] % 480 != 0;
            sound(up ? top() : Grip(shape_), start, std::min(end, chord_->end()) - start, up ? 70 : 80);
        }
    }

    // Beats count from the start of the chord, so each chord opens with its bass even in the
    // middle of a bar. The other bass sounds on the third beat, but not in three-time, where that
    // beat is a chord.
    void boom_chick() {
        for (u64 beat = 0; beat < chord_->duration / 480; ++beat) {
            const bool is_chord = sketch_.metre.numerator == 3 ? beat != 0 : beat % 2 == 1;
            sound(is_chord    ? top()
                  : beat == 2 ? other_bass()
                              : bass(),
                  chord_->start + 480 * beat, 480, is_chord ? 70 : 82);
        }
    }

    void pick() {
        const bool in_eighths =
            (sketch_.has(Eighths) && sketch_.aim.rhythm >= 1120) || sketch_.metre.numerator == 6;
        const u64 step = in_eighths ? 240 : 480;
        const int count = static_cast<int>(shape_.size());
        const Picking picking = picking_[section()];
        bool begins = true;
        for (u64 i = 0; i < chord_->duration / step; ++i) {
            // The place in the pattern follows the bar, not the chord: a chord that enters at 960
            // in eighths begins with the fifth step. In quarters a bar of four uses only the first
            // four steps.
            const u8 voice = picking[((chord_->start - bar_start_) / step + i) % picking.size()];
            // Counts voices down from the top string: with six strings voice 3 is index 5 and
            // voice 1 is index 3. With three strings voice 1 would land on the bass and is lifted
            // to index 1. The inner minimum keeps the lower bound from passing the upper one when
            // there is a single string.
            const int upper = std::clamp(voice + count - 4, std::min(1, count - 1), count - 1);
            const Grip string = voice == 0   ? bass()
                                : voice == 4 ? other_bass()
                                             : Grip(shape_).subspan(static_cast<std::size_t>(upper), 1);
            const bool sings = voice == 3 && count >= 4 && !sketch_.request.frozen;
            const u64 at = chord_->start + step * i;
            // The tune picks a note at its first turn and moves again only in the second half of
            // the chord; in between the note is repeated. In a chord of 1920 ticks with the
            // pattern 0 3 2 1 4 3 2 3, it is chosen at step 1 and moves at steps 5 and 7.
            if (sings && (begins || 2 * step * i >= chord_->duration)) sing(std::exchange(begins, false));
            sound(sings ? Grip(&sung_, 1) : string, at, step, i == 0 ? 82 : sings ? 76 : 70);
        }
    }

    /// While the fingers go round, the highest string has a tune: first a note of the chord, then one beside
    /// it. In the same bar of each verse it goes the same way.
    void sing(bool begins) {
        const StringPosition own = shape_.back();
        const auto& open = sketch_.request.tuning.open_midi;
        const int string = open[open.size() - own.string_num];
        // Has to be read before the sung note is reset below, since it carries the tune over from
        // the chord before. On another string the tune starts again from the grip.
        const int from = sung_.string_num == own.string_num ? string + sung_.fret : string + own.fret;
        const int wanted = from + (rises_[section()][chord_->start / sketch_.bar() % 4] ? 2 : -2);
        // Chord notes outside the key. A passing note a semitone from one of them is refused: over
        // D7 in C major, the F sharp rules out both F and G.
        const PitchClasses altered = chord_->tones & ~sketch_.key_scale();
        int least = 100;
        // Falls back on the note of the grip, which remains if no fret below fits.
        if (begins || sung_.string_num != own.string_num) sung_ = own;
        for (u8 fret = 0; fret <= 12; ++fret) {
            const int pitch = string + fret;
            const bool is_home = holds(chord_->tones, pitch);
            const bool fits = is_home || (!begins && holds(sketch_.key_scale(), pitch) &&
                                          !holds(altered, pitch + 1) && !holds(altered, pitch + 11));
            if (!fits || !reaches(fret) || (!begins && (pitch == from || std::abs(pitch - from) > 2)))
                continue;
            // A strict comparison, so of two frets equally far from the wish the lower one stays.
            if (const int off = std::abs(pitch - wanted); off < least) least = off, sung_.fret = fret;
        }
    }

    /// The hand keeps its grip and has a finger left for this fret.
    bool reaches(u8 fret) const {
        // An open top string is allowed only if the grip already has an open string.
        if (fret == 0) return std::ranges::count(shape_, 0, &StringPosition::fret) > 0;
        // The last place is left out because its finger is the one that moves; the other fretted
        // notes must lie within three frets.
        return std::ranges::all_of(Grip(shape_).first(shape_.size() - 1), [&](StringPosition place) {
            return place.fret == 0 || std::abs(place.fret - fret) <= 3;
        });
    }

    void riff() {
        const bool ends_phrase = chord_->start / sketch_.bar() % 4 == 3;
        for (const RhythmBeat& beat : ends_phrase ? riff_end_ : riff_[section()]) {
            const u64 start = bar_start_ + beat.start;
            if (beat.rest || start < chord_->start || start >= chord_->end()) continue;
            // Short notes off the beat get the bass alone, so that full chords fall on beats or on
            // longer notes.
            const bool is_push = beat.start % 480 != 0 && beat.duration < 480;
            const u8 velocity = beat.start == 0 ? 84 : sketch_.is_strong(start) ? 80 : 76;
            sound(is_push ? bass() : Grip(shape_), start, std::min(beat.duration, chord_->end() - start),
                  velocity);
        }
    }

    void samba() {
        const u64 start = chord_->start, span = chord_->duration;
        for (u64 beat = 0; beat < span / 480; beat += 2)
            sound(beat == 2 ? other_bass() : bass(), start + 480 * beat, 960, 78);
        // A higher number means a lower string. If the upper strings would take in the bass, as in
        // a grip of three, only the bass plays.
        if (top().front().string_num >= other_bass().front().string_num) return;
        // Starts and lengths in ticks from the start of the chord, one row for even bars and one
        // for odd bars.
        constexpr std::pair<u64, u64> hits[2][4] = {{{480, 240}, {720, 720}, {1440, 240}, {1680, 240}},
                                                    {{240, 240}, {480, 720}, {1200, 240}, {1440, 480}}};
        const bool pushes =
            !sketch_.request.frozen && bar_start_ / sketch_.bar() % 2 == 1; // every second bar
        // A stroke that would outlast the chord is left out whole, not shortened: a chord of 960
        // ticks in an even bar keeps only the one at 480.
        for (const auto& [at, length] : hits[pushes])
            if (at + length <= span) sound(top(), start + at, length, 66);
    }

    const Sketch& sketch_;
    ChordPlay way_;
    Part& part_;
    std::array<Strokes, 2> strums_; // for the verse and for the contrast
    std::array<Picking, 2> picking_;
    std::array<std::array<bool, 4>, 2> rises_{}; // the picked tune, bar by bar of a phrase
    // Not reset between chords, so that sing can go on from the last note.
    StringPosition sung_;
    std::array<Rhythm, 2> riff_;
    Rhythm riff_end_;
    // Set by play and read by everything it calls; it points at the caller's chord, so the helpers
    // are of use only during play.
    const SketchChord* chord_{};
    u64 bar_start_{};
    ChordShape shape_;
};

} // namespace

// Adds to the notes already in the part and does not sort them.
void add_guitar_chords(const Sketch& sketch, ChordPlay way, std::span<const SketchChord> chords, Part& part,
                       Dice& dice) {
    Accompaniment accompaniment(sketch, way, part, dice);
    for (const SketchChord& chord : chords) accompaniment.play(chord);
}

} // namespace zorv

// The bass lines of the first day: stored seeds of duels and races must give what was played.

#include "compose/bass_neck.hpp"
#include "compose/rhythm.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

// `Tune` takes its notes from a melody over the whole piece; the others build theirs from the
// tones of each chord.
enum class Line : u8 { Roots, WithFifth, WithOctave, Arpeggio, QuarterArpeggio, BossaFigure, Tune };

// The choices for this sketch, never an empty list, because the constructor picks from it twice.
// The early returns rank the conditions: an echo piece gets a tune even without the Fretted skill.
// An entry that stands twice weighs double in an even draw.
std::vector<Line> lines(const Sketch& sketch) {
    using enum Line;
    const WaveFocus focus = sketch.request.focus;
    if (sketch.request.echo) return {Tune};
    if (!sketch.has(Fretted)) return {Roots};
    if (focus == SightReading) return {Tune};
    if (sketch.style == PracticeStyle::Blues && sketch.has(Walking) && sketch.metre.numerator == 4)
        return {QuarterArpeggio, QuarterArpeggio, Arpeggio};
    if (sketch.style == PracticeStyle::Bossa) return {BossaFigure};
    std::vector<Line> list;
    if (sketch.has(Fifths)) list.push_back(WithFifth);
    if (sketch.has(Octaves)) list.push_back(WithOctave);
    if (sketch.has(Approaches)) {
        list.push_back(focus == RhythmGroove ? Roots : Arpeggio);
        if (focus == RhythmGroove) return list;
    }
    if (sketch.has(Walking) && sketch.metre.numerator == 4 && focus == TransitionsAndChords &&
        sketch.feel != Feel::Compound)
        list.push_back(QuarterArpeggio);
    // Groove gets plain roots as a choice in any case, the rest only to fill up a short list: with
    // Fifths and Octaves alone there are already two.
    if (focus == RhythmGroove || list.size() < 2) list.push_back(Roots);
    return list;
}

// The constructor settles lines, rhythms and the tune for the whole piece, then `play` goes
// through the chords. Both draw from the same dice, so one draw more, less or in another order
// changes what a stored seed gives. The sketch and the dice are held by reference and must outlive
// the object.
class BassLine {
public:
    BassLine(const Sketch& sketch, Dice& dice) : sketch_(sketch), dice_(dice), neck_(known_neck(sketch)) {
        const auto& open = sketch.request.tuning.open_midi;
        // The middle of the line's range: a first open string of 28 gives 36, the same as with no
        // strings at all.
        home_ = last_ = open.empty() ? 36 : open.front() + 8;
        const auto known = lines(sketch);
        verse_ = dice.pick(known);
        contrast_ = dice.pick(known);
        const RhythmMaker rhythms(sketch);
        verse_rhythm_ = rhythms.whole_bar(dice);
        // Without Eighths the contrast takes over the verse's rhythm, and no bar is composed for
        // it.
        contrast_rhythm_ = sketch.has(Eighths) ? rhythms.whole_bar(dice) : verse_rhythm_;
        end_rhythm_ = rhythms.whole_bar(dice);
        short_notes_ = sketch.has(ShortNotes) && dice.chance(0.45);
        if (verse_ == Line::Tune || contrast_ == Line::Tune) compose_tune();
    }

    // Each chord also sees its successor, so that its last note can lead there. The notes are
    // moved out, so this works once per object.
    std::vector<PartNote> play() {
        for (std::size_t i = 0; i < sketch_.chords.size(); ++i)
            play_chord(sketch_.chords[i], i + 1 < sketch_.chords.size() ? &sketch_.chords[i + 1] : nullptr);
        return std::move(notes_);
    }

private:
    struct Tones {
        int root{}, third{}, fifth{}, top{}, low_fifth{}, octave{};
    };

    // The first match is the closest one only while the neck's pitches ascend.
    int next_above(int pitch, int pitch_class, int otherwise) const {
        for (const int above : neck_.pitches)
            if (above > pitch && above % 12 == pitch_class % 12) return above;
        return otherwise;
    }

    // All phrases share one window of at most nine neighbouring scale notes. With twelve notes on
    // the neck the window starts at one of the first four.
    void compose_tune() {
        PitchPool scale;
        for (const u8 pitch : neck_.pitches)
            if (holds(sketch_.tune_scale(), pitch)) scale.push_back(pitch);
        const std::size_t size = std::min<std::size_t>(9, scale.size());
        const auto first = scale.begin() + static_cast<std::ptrdiff_t>(dice_.below(scale.size() - size + 1));
        const std::vector<PitchPool> pools(sketch_.phrases.size(),
                                           PitchPool(first, first + static_cast<std::ptrdiff_t>(size)));
        tune_ = compose_melody(sketch_, pools, dice_);
    }

    void add(u64 start, u64 duration, int pitch) {
        const auto place = lowest_position(sketch_.request.tuning, static_cast<u8>(pitch));
        // A pitch without a place on the strings is left out, and `last_` keeps the note before
        // it.
        if (!place) return;
        notes_.push_back(
            {start, duration, static_cast<u8>(pitch), sketch_.melody_velocity(start), Hand::Right, place});
        last_ = pitch;
    }

    // One chord: a held root in the last bar, the tune's notes where the line is a tune, otherwise
    // the rhythm's beats with a pitch for each. A chord whose root the neck lacks stays silent.
    void play_chord(const SketchChord& chord, const SketchChord* next) {
        const auto root = root_of(chord);
        if (!root) return;
        if (sketch_.is_last_bar(chord.start)) return add(chord.start, chord.duration, *root);
        const bool contrast = sketch_.phrase_at(chord.start).section != 0;
        const Line line = contrast ? contrast_ : verse_;
        if (line == Line::Tune) return play_tune(chord, *root);

        const Rhythm rhythm = rhythm_of(line, chord, contrast);
        const Tones tones = tones_of(chord, *root);
        const int target = next ? neck_.nearest(next->root, *root).value_or(*root) : *root;
        for (std::size_t k = 0; k < rhythm.size(); ++k) {
            const RhythmBeat& beat = rhythm[k];
            const bool last = k > 0 && k + 1 == rhythm.size();
            int pitch = pitch_of(line, k, rhythm.size(), tones);
            // Only a note of a quarter or less may lead to the next root, and never the chord's
            // first, which has to state the root. With the same root ahead there is nothing to
            // approach.
            if (last && target != *root && sketch_.has(Approaches) && beat.duration <= 480)
                pitch = neck_.approach(sketch_, sketch_.key_scale(), *root, target, dice_);
            // Comes after the approach and so wins over it; the first note is again spared.
            if (k > 0) pitch = focus_pitch(chord).value_or(pitch);
            // Halves what is longer than an eighth: 480 ticks become 240. The last note keeps its
            // length up to the next chord.
            const bool is_cut = short_notes_ && line != Line::QuarterArpeggio && beat.duration > 240 && !last;
            add(beat.start, is_cut ? beat.duration / 2 : beat.duration, pitch);
        }
    }

    // Looks halfway between the last note and home, which pulls the line back to its middle: after
    // 48 with home at 36 it takes the root nearest to 42.
    std::optional<int> root_of(const SketchChord& chord) const {
        return neck_.nearest(chord.root, (last_ + home_) / 2);
    }

    // A tune note on the chord's start gives way to the closest root; those after it stay as
    // composed.
    void play_tune(const SketchChord& chord, int root) {
        for (const MelodyNote& note : tune_)
            if (note.start >= chord.start && note.start < chord.end())
                add(note.start, note.duration,
                    note.start == chord.start ? neck_.nearest(chord.root, note.pitch).value_or(root)
                                              : note.pitch);
    }

    /// Of one chord, in ticks of the piece; the first note is on the chord's start.
    Rhythm rhythm_of(Line line, const SketchChord& chord, bool contrast) const {
        Rhythm rhythm;
        if (line == Line::QuarterArpeggio) {
            for (u64 i = 0; i < chord.duration / 480; ++i) rhythm.push_back({chord.start + 480 * i, 480});
            return rhythm;
        }
        // Cells are written for a whole bar, and a chord takes the part that lies within it. In a
        // bar of 1920 ticks, a bossa chord from 960 on gets the beats at 960 and 1680.
        const u64 bar = chord.start / sketch_.bar(), bar_start = bar * sketch_.bar();
        static const Rhythm bossa = {{0, 720}, {720, 240}, {960, 720}, {1680, 240}};
        const bool ends_phrase = bar % 4 == 3 && sketch_.has(Eighths);
        const Rhythm& cell = line == Line::BossaFigure ? bossa
                             : ends_phrase             ? end_rhythm_
                             : contrast                ? contrast_rhythm_
                                                       : verse_rhythm_;
        for (RhythmBeat beat : cell) {
            beat.start += bar_start;
            if (beat.start < chord.start || beat.start >= chord.end()) continue;
            beat.duration =
                std::min(beat.duration, chord.end() - beat.start); // the next root needs the string
            rhythm.push_back(beat);
        }
        if (line == Line::BossaFigure) return rhythm;
        const bool starts = !rhythm.empty() && rhythm.front().start == chord.start;
        if (starts && rhythm.front().rest) rhythm.erase(rhythm.begin());
        // Rests are dropped, and a chord start left bare gets a note that lasts until the next
        // one: a rest at 0 and a note at 480 become notes at 0 and 480. Hence the first beat in
        // `play_chord` lies on the chord's start.
        std::erase_if(rhythm, &RhythmBeat::rest);
        if (rhythm.empty() || rhythm.front().start != chord.start) {
            const u64 end = rhythm.empty() ? chord.end() : rhythm.front().start;
            rhythm.insert(rhythm.begin(), {chord.start, end - chord.start});
        }
        return rhythm;
    }

    // Pitches for one chord, each with a fallback where the neck ends, down to the root itself.
    // Needs a quality with at least three tones.
    Tones tones_of(const SketchChord& chord, int root) {
        const auto steps = chord_tones(chord.quality);
        const int fifth_class = chord.root + steps[2];
        std::optional<int> below, above;
        for (const int pitch : neck_.pitches)
            if (pitch % 12 == fifth_class % 12) {
                if (pitch < root)
                    below = pitch;
                else if (pitch > root && !above)
                    above = pitch;
            }
        // Drawn even when there is a fifth on one side only, so the number of draws doesn't depend
        // on the neck.
        const bool prefers_below = dice_.chance(0.4);
        Tones tones{.root = root};
        tones.low_fifth = (prefers_below && below ? below : above ? above : below).value_or(root);
        tones.octave = neck_.can_reach(root + 12) ? root + 12 : root;
        // Each tone is sought above the one before, so the arpeggio climbs: from root 36 with
        // steps of 4 and 7 come 40 and 43, then 48 as top if the neck reaches it.
        tones.third = next_above(root, chord.root + steps[1], root);
        tones.fifth = next_above(tones.third, fifth_class, tones.low_fifth);
        tones.top =
            steps.size() > 3 ? next_above(tones.fifth, chord.root + steps[3], tones.octave) : tones.octave;
        return tones;
    }

    int pitch_of(Line line, std::size_t k, std::size_t count, const Tones& tones) const {
        switch (line) {
        case Line::WithFifth:
        case Line::BossaFigure: return k % 2 ? tones.low_fifth : tones.root;
        case Line::WithOctave: return k % 2 ? tones.octave : tones.root;
        case Line::Arpeggio:
        case Line::QuarterArpeggio: {
            // Up to four notes go root, third, fifth, third; a longer bar reaches the top tone on
            // every fourth note.
            const int cycle[] = {tones.root, tones.third, tones.fifth, count <= 4 ? tones.third : tones.top};
            return cycle[k % 4];
        }
        default: return tones.root;
        }
    }

    /// The notes to work in come where the chord has them, in turns from bar to bar.
    std::optional<int> focus_pitch(const SketchChord& chord) const {
        const auto& wanted = sketch_.request.focus_pitches;
        if (wanted.empty()) return {};
        // Zero or one: how many fitting pitches to pass over. With three wanted pitches, bars 0 to
        // 3 pass over 0, 1, 0 and 0. If one is to be passed over and no second fits, the line
        // keeps its own note.
        std::size_t skip = chord.start / sketch_.bar() % wanted.size() % 2;
        for (const u8 pitch : wanted)
            if (holds(chord.tones, pitch) && neck_.can_reach(pitch) && skip-- == 0) return pitch;
        return {};
    }

    const Sketch& sketch_;
    Dice& dice_;
    BassNeck neck_;
    int home_{}, last_{};
    Line verse_{}, contrast_{};
    Rhythm verse_rhythm_, contrast_rhythm_, end_rhythm_;
    bool short_notes_{};
    std::vector<MelodyNote> tune_;
    std::vector<PartNote> notes_;
};

} // namespace

Part frozen_bass_part(const Sketch& sketch, Dice& dice) { return {BassLine(sketch, dice).play(), 0}; }

} // namespace zorv

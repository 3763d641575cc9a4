// A bass line: the root of every chord, and between the roots a groove of the style that answers the tune
// above it.

#include "compose/band_tune.hpp"
#include "compose/bass_neck.hpp"
#include "compose/grooves.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

class BassLine {
public:
    BassLine(const Sketch& sketch, Dice& dice) : sketch_(sketch), dice_(dice), neck_(known_neck(sketch)) {
        const auto& open = sketch.request.tuning.open_midi;
        home_ = open.empty() ? 36 : open.front() + 8;
        settle_hand();
        const WaveFocus focus = sketch.request.focus;
        const bool is_melodic = focus == BalancedFlow && Dice(sketch.request.seed).chance(share_of_tunes());
        if ((focus == SightReading || is_melodic) && sketch.has(Fretted)) {
            compose_tune();
            find_roots();
            return;
        }
        above_ = band_tune(sketch, dice);
        choose_grooves(GrooveBook(sketch));
        find_roots();
        short_notes_ = sketch.has(ShortNotes) && dice.chance(0.3);
        fifth_is_below_ = dice.chance(0.5);
    }

    std::vector<PartNote> play() {
        for (std::size_t i = 0; i < sketch_.chords.size(); ++i)
            if (roots_[i]) play_chord(sketch_.chords[i], *roots_[i], next_root(i));
        for (const MelodyNote& note : above_)
            notes_.push_back({note.start, note.duration, note.pitch, sketch_.melody_velocity(note.start),
                              Hand::Accompaniment});
        return std::move(notes_);
    }

private:
    /// How often the bass has the tune to itself, once it has more than a few notes to tell it with.
    f64 share_of_tunes() const { return sketch_.aim.pitch > 1500 ? 0.4 : sketch_.has(Fifths) ? 0.1 : 0; }

    /// Who wants more finds it up the neck, where everything lies under one hand.
    void settle_hand() {
        const int highest = sketch_.has(HighNeck) ? 15 : sketch_.has(Positions) ? 5 : 0;
        hand_ = std::clamp(static_cast<int>((sketch_.aim.pitch - 1300) / 45), 0, highest);
        if (hand_ == 0) return;
        neck_ = neck_under_hand(sketch_.request.tuning, hand_);
        home_ = neck_.pitches.front() + 7;
    }

    /// Settled before the first note, so that what leads to a root leads to where it will be.
    void find_roots() {
        int last = home_;
        for (const SketchChord& chord : sketch_.chords) {
            auto root = root_of(chord, last);
            if (root && !neck_.can_reach(*root + climb(chord)) && neck_.can_reach(*root - 12)) *root -= 12;
            roots_.push_back(root);
            last = root.value_or(last);
        }
    }
    /// How far the groove rises above the root.
    int climb(const SketchChord& chord) const {
        if (grooves_.empty() || sketch_.is_last_bar(chord.start)) return 0;
        int highest = 0;
        for (const GrooveNote& note : groove_of(chord)) highest = std::max(highest, above_root(note.role));
        return highest;
    }
    int next_root(std::size_t chord) const {
        const std::size_t next = std::min(chord + 1, roots_.size() - 1);
        return roots_[next].value_or(*roots_[chord]);
    }

    /// The verse comes again with another answer; every phrase ends in its own way.
    void choose_grooves(const GrooveBook& book) {
        std::array<Groove, 2> firsts; // of the verse, and of the contrast to it
        for (std::size_t phrase = 0; phrase < sketch_.phrases.size(); ++phrase) {
            Groove& first = firsts[sketch_.phrases[phrase].section];
            if (first.empty()) first = book.pick(tune_in(4 * phrase), dice_);
            const Groove second = dice_.chance(0.6) ? book.pick(tune_in(4 * phrase + 1), dice_) : first;
            grooves_.insert(grooves_.end(),
                            {first, second, first, book.pick_fill(tune_in(4 * phrase + 3), dice_)});
        }
    }

    Beats tune_in(u64 bar) const {
        const u64 beat = sketch_.feel == Feel::Compound ? 720 : 480, start = bar * sketch_.bar();
        unsigned beats = 0;
        for (const MelodyNote& note : above_)
            if (note.start >= start && note.start < start + sketch_.bar())
                beats |= 1u << (note.start - start) / beat;
        return static_cast<Beats>(beats);
    }

    std::optional<StringPosition> place_of(int pitch) const {
        const auto& open = sketch_.request.tuning.open_midi;
        for (std::size_t string = 1; hand_ > 0 && string <= open.size(); ++string)
            if (const int fret = pitch - open[open.size() - string]; fret >= hand_ && fret < hand_ + 5)
                return StringPosition{static_cast<u8>(string), static_cast<u8>(fret)};
        return lowest_position(sketch_.request.tuning, static_cast<u8>(pitch));
    }

    void add(u64 start, u64 duration, int pitch) {
        const auto place = place_of(pitch);
        if (!place) return;
        notes_.push_back(
            {start, duration, static_cast<u8>(pitch), sketch_.melody_velocity(start), Hand::Right, place});
    }

    /// A few notes of the scale around home.
    void compose_tune() {
        PitchPool scale;
        for (const u8 pitch : neck_.pitches)
            if (holds(sketch_.tune_scale(), pitch)) scale.push_back(pitch);
        const auto wanted =
            static_cast<std::size_t>(std::clamp(5 + (sketch_.aim.pitch - 950) / 50, 5.0, 9.0));
        const std::size_t size = std::min(wanted, scale.size());
        std::vector<PitchPool> windows;
        for (auto first = scale.begin(); scale.end() - first >= static_cast<std::ptrdiff_t>(size); ++first) {
            const PitchPool window(first, first + static_cast<std::ptrdiff_t>(size));
            const auto is_home = [&](u8 pitch) { return pitch % 12 == sketch_.tonic(); };
            if (std::ranges::any_of(window, is_home)) windows.push_back(window);
        }
        if (windows.empty()) windows.push_back(scale);
        const std::vector<PitchPool> pools(sketch_.phrases.size(), dice_.pick(windows));
        tune_ = compose_melody(sketch_, pools, dice_);
    }

    void play_tune(const SketchChord& chord, int root) {
        for (std::size_t i = 0; i < tune_.size(); ++i) {
            const MelodyNote& note = tune_[i];
            if (note.start < chord.start || note.start >= chord.end()) continue;
            const int between = (note.pitch + tune_[std::min(i + 1, tune_.size() - 1)].pitch) / 2;
            add(note.start, note.duration,
                note.start == chord.start ? neck_.nearest(chord.root, between).value_or(root) : note.pitch);
        }
    }

    void play_chord(const SketchChord& chord, int root, int next) {
        if (sketch_.is_last_bar(chord.start)) return add(chord.start, chord.duration, root);
        if (!tune_.empty()) return play_tune(chord, root);

        const Groove groove = groove_of(chord);
        const auto rises = [](char role) { return role == '3' || role == '6' || role == '7' || role == '8'; };
        goes_up_ = std::ranges::any_of(groove, rises, &GrooveNote::role);
        const auto worked_in = focus_pitch(chord, root);
        const std::size_t spot = spot_to_work_in(groove);
        for (std::size_t k = 0; k < groove.size(); ++k) {
            const GrooveNote& note = groove[k];
            const bool last = k + 1 == groove.size();
            const bool leads_on = note.role == 'a' && last && next != root;
            int pitch = leads_on ? lead_on(chord, root, next) : pitch_of(note.role, chord, root);
            if (!leads_on && rubs(pitch, note)) pitch = root;
            const bool repairs = sketch_.request.focus == WeakSpotRepair && k % 2 == 1;
            if (worked_in && (k == spot || repairs)) pitch = *worked_in;
            const bool is_cut = short_notes_ && note.duration > 240 && !last;
            add(note.start, is_cut ? note.duration / 2 : note.duration, pitch);
        }
    }

    std::optional<int> root_of(const SketchChord& chord, int last) const {
        if (sketch_.aim.pitch < 1000) // an open string, if there is one
            for (const u8 open : sketch_.request.tuning.open_midi)
                if (open % 12 == chord.root) return open;
        return neck_.nearest(chord.root, (last + home_) / 2);
    }

    /// In ticks of the piece; it begins with the chord's root.
    Groove groove_of(const SketchChord& chord) const {
        const u64 bar = chord.start / sketch_.bar(), bar_start = bar * sketch_.bar();
        const Groove& whole = grooves_[bar];
        Groove groove;
        for (GrooveNote note : whole) {
            note.start += bar_start;
            if (note.start < chord.start || note.start >= chord.end()) continue;
            note.duration =
                std::min(note.duration, chord.end() - note.start); // the next root needs the string
            groove.push_back(note);
        }
        if (groove.empty() || groove.front().start != chord.start) {
            const u64 end = groove.empty() ? chord.end() : groove.front().start;
            groove.insert(groove.begin(), {chord.start, end - chord.start});
        }
        groove.front().role = 'R';
        return groove;
    }

    /// To the next root, unless that is so far from the last note that it would lead nowhere.
    int lead_on(const SketchChord& chord, int root, int next) {
        // What the chord has raised or lowered leads best.
        const int lead = neck_.approach(sketch_, sketch_.key_scale() | chord.tones, root, next, dice_);
        return std::abs(lead - notes_.back().pitch) > 9 ? root : lead;
    }

    /// A note that the band sings a semitone above it.
    bool rubs(int pitch, const GrooveNote& note) const {
        return std::ranges::any_of(above_, [&](const MelodyNote& sung) {
            return (sung.pitch - pitch) % 12 == 1 && sung.start < note.start + note.duration &&
                   note.start < sung.start + sung.duration;
        });
    }

    int pitch_of(char role, const SketchChord& chord, int root) const {
        // What is out of reach above the root comes from below it.
        const auto above = [&](int step) {
            return neck_.can_reach(root + step)        ? root + step
                   : neck_.can_reach(root + step - 12) ? root + step - 12
                                                       : root;
        };
        switch (role) {
        case '3': return above(chord_tones(chord.quality)[1]);
        case '6': return above(9);
        case '7': return above(10);
        case '8': return above(12);
        case '5':
        case 'a': return fifth_of(chord, root);
        case 'o': return open_fifth_of(chord, root);
        default: return root;
        }
    }

    int fifth_of(const SketchChord& chord, int root) const {
        const int above = root + chord_tones(chord.quality)[2], below = above - 12;
        const bool is_below = fifth_is_below_ && !goes_up_;
        const std::array ways = {is_below ? below : above, is_below ? above : below};
        const auto fifth = std::ranges::find_if(ways, [&](int pitch) { return neck_.can_reach(pitch); });
        return fifth == ways.end() ? root : *fifth;
    }

    int open_fifth_of(const SketchChord& chord, int root) const {
        const auto& open = sketch_.request.tuning.open_midi;
        const int fifth = root + chord_tones(chord.quality)[2] - 12;
        const auto is_open = [&](int pitch) { return std::ranges::find(open, pitch) != open.end(); };
        return is_open(root) && is_open(fifth) ? fifth : root;
    }

    /// The notes to work in come where the chord has them, in turns from bar to bar.
    std::optional<int> focus_pitch(const SketchChord& chord, int root) const {
        const auto& wanted = sketch_.request.focus_pitches;
        if (wanted.empty()) return {};
        const int reach = sketch_.request.focus == WeakSpotRepair ? 12 : 8;
        std::size_t skip = chord.start / sketch_.bar() % wanted.size() % 2;
        for (const u8 pitch : wanted)
            if (holds(chord.tones, pitch) && neck_.can_reach(pitch) && std::abs(pitch - root) <= reach &&
                skip-- == 0)
                return pitch;
        return {};
    }

    /// One for each chord, where the bass leaves the root anyway, else at the end.
    static std::size_t spot_to_work_in(const Groove& groove) {
        const auto away =
            std::ranges::find_if(groove, [](const GrooveNote& note) { return note.role != 'R'; });
        if (away != groove.end()) return static_cast<std::size_t>(away - groove.begin());
        return groove.size() > 1 ? groove.size() - 1 : groove.size();
    }

    const Sketch& sketch_;
    Dice& dice_;
    BassNeck neck_;
    int home_{};
    int hand_{};                            // its fret; 0: as low as can be
    std::vector<std::optional<int>> roots_; // of each chord
    std::vector<MelodyNote> above_;         // what the band sings to it
    std::vector<Groove> grooves_;           // of each bar
    bool short_notes_{}, fifth_is_below_{};
    bool goes_up_{};               // through the chord: then its fifth lies on the way
    std::vector<MelodyNote> tune_; // in place of grooves
    std::vector<PartNote> notes_;
};

} // namespace

Part bass_part(const Sketch& sketch, Dice& dice) {
    if (sketch.request.frozen) return frozen_bass_part(sketch, dice);
    return {BassLine(sketch, dice).play(), 0};
}

} // namespace zorv

// What a bass player gets to play, and the tune that the band sings to it.

#include "compose/band_tune.hpp"
#include "compose/bass_neck.hpp"
#include "compose/bass_solo.hpp"
#include "compose/grooves.hpp"

#include <algorithm>
#include <map>

namespace zorv {

namespace {

using enum Skill;
using enum WaveFocus;

/// The root of every chord, and between the roots a groove that answers the tune.
class BassLine {
public:
    BassLine(const Sketch& sketch, const BassNecks& necks, std::span<const MelodyNote> tune, Dice& dice)
        : sketch_(sketch), necks_(necks), tune_(tune), dice_(dice),
          short_notes_(sketch.has(ShortNotes) && dice.chance(0.3)), fifth_is_below_(dice.chance(0.5)) {
        choose_grooves(GrooveBook(sketch));
        find_roots();
    }

    std::vector<MelodyNote> play() {
        for (std::size_t i = 0; i < sketch_.chords.size(); ++i) {
            neck_ = &necks_.at(sketch_, sketch_.chords[i].start);
            if (roots_[i]) play_chord(sketch_.chords[i], *roots_[i], next_root(i));
        }
        return std::move(notes_);
    }

private:
    void add(u64 start, u64 duration, int pitch) {
        notes_.push_back({start, duration, static_cast<u8>(pitch)});
    }

    /// Settled before the first note, so that what leads to a root leads to where it will be. A chord keeps
    /// its place where that is no leap, as long as the hand keeps its own.
    void find_roots() {
        std::array<int, 12> climbs{};
        for (const SketchChord& chord : sketch_.chords)
            climbs[chord.root] = std::max(climbs[chord.root], climb(chord));
        std::map<std::pair<int, u8>, std::optional<int>> places; // by hand and root
        int last = necks_.verse.centre();
        for (const SketchChord& chord : sketch_.chords) {
            neck_ = &necks_.at(sketch_, chord.start);
            const auto [place, is_new] = places.try_emplace({neck_->hand, chord.root});
            if (is_new || std::abs(place->second.value_or(last) - last) > 9)
                place->second = root_of(chord, last, climbs[chord.root]);
            roots_.push_back(place->second);
            last = place->second.value_or(last);
        }
    }
    /// How far the groove rises above the root.
    int climb(const SketchChord& chord) const {
        if (sketch_.is_last_bar(chord.start)) return 0;
        int highest = 0;
        for (const GrooveNote& note : groove_of(chord)) highest = std::max(highest, above_root(note.role));
        return highest;
    }
    int next_root(std::size_t chord) const {
        const std::size_t next = std::min(chord + 1, roots_.size() - 1);
        return roots_[next].value_or(*roots_[chord]);
    }

    /// A groove belongs to its section; the second bar of a phrase may turn elsewhere, the last one does, and
    /// so does the way home.
    void choose_grooves(const GrooveBook& book) {
        std::map<u64, Groove> known; // by section or phrase
        for (u64 bar = 0; bar < sketch_.bar_count(); ++bar) {
            const u64 phrase = bar / 4, section = sketch_.phrases[phrase].section;
            const Beats tune = tune_in(bar);
            if (bar % 4 == 3 || bar + 2 == sketch_.bar_count()) {
                grooves_.push_back(book.pick_fill(tune, dice_));
                continue;
            }
            const bool turns = bar % 4 == 1 && dice_.chance(0.6);
            Groove& groove = known[turns ? 2 + phrase : section];
            if (groove.empty()) groove = book.pick(tune, dice_);
            grooves_.push_back(groove);
        }
    }

    Beats tune_in(u64 bar) const {
        const u64 beat = sketch_.feel == Feel::Compound ? 720 : 480, start = bar * sketch_.bar();
        unsigned beats = 0;
        for (const MelodyNote& note : tune_)
            if (note.start >= start && note.start < start + sketch_.bar())
                beats |= 1u << (note.start - start) / beat;
        return static_cast<Beats>(beats);
    }

    void play_chord(const SketchChord& chord, int root, int next) {
        if (sketch_.is_last_bar(chord.start)) return add(chord.start, chord.duration, root);

        const Groove groove = groove_of(chord);
        const auto rises = [](char role) { return role == '3' || role == '6' || role == '7' || role == '8'; };
        goes_up_ = std::ranges::any_of(groove, rises, &GrooveNote::role);
        const std::size_t first = notes_.size();
        for (std::size_t k = 0; k < groove.size(); ++k) {
            const GrooveNote& note = groove[k];
            const bool last = k + 1 == groove.size();
            const bool leads_on = note.role == 'a' && last && next != root;
            int pitch = leads_on ? lead_on(chord, root, next) : pitch_of(note.role, chord, root);
            if (!leads_on && rubs(pitch, note)) pitch = root;
            const bool is_cut = short_notes_ && note.duration > 240 && !last;
            add(note.start, is_cut ? note.duration / 2 : note.duration, pitch);
        }
        if (const auto wanted = focus_pitch(chord)) work_in(std::span(notes_).subspan(first), *wanted, next);
    }

    std::optional<int> root_of(const SketchChord& chord, int last, int climb) const {
        auto root = neck_->nearest(chord.root, (last + neck_->centre()) / 2);
        if (sketch_.request.demand.pitch < 1000) // an open string, if one is near
            for (const u8 open : sketch_.request.tuning.open_midi)
                if (open % 12 == chord.root && (std::abs(open - last) < 10 || !sketch_.has(Fretted)))
                    root = open;
        const bool is_too_high = root && !neck_->can_reach(*root + climb) && neck_->can_reach(*root - 12);
        return is_too_high ? *root - 12 : root;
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

    /// To the next root, from the side where the line is; not where that takes a leap that leads nowhere.
    int lead_on(const SketchChord& chord, int root, int next) {
        const int last = notes_.back().pitch;
        if (!sketch_.has(Fretted)) return open_lead(chord, root, next);
        // What the chord has raised or lowered leads best.
        const int lead = neck_->approach(sketch_, sketch_.key_scale() | chord.tones, last, next, dice_);
        const int leap = std::abs(lead - last);
        return leap > 7 || leap == 6 ? root : lead;
    }

    /// The open string from which the next root is a fourth up.
    int open_lead(const SketchChord& chord, int root, int next) const {
        for (const int lead : {next - 5, next + 7})
            if (is_open(lead) && lead != root && std::abs(lead - notes_.back().pitch) <= 10) return lead;
        return open_fifth_of(chord, root);
    }

    /// A note that the band sings a semitone above it.
    bool rubs(int pitch, const GrooveNote& note) const {
        return std::ranges::any_of(tune_, [&](const MelodyNote& sung) {
            return (sung.pitch - pitch) % 12 == 1 && sung.start < note.start + note.duration &&
                   note.start < sung.start + sung.duration;
        });
    }

    int pitch_of(char role, const SketchChord& chord, int root) const {
        switch (role) {
        case '3': return nearest(root, chord_tones(chord.quality)[1]);
        case '6': // in some keys the seventh fits where a sixth would not
            return nearest(root, holds(sketch_.key_scale(), root + 9) ? 9 : 10);
        case '7': return nearest(root, 10);
        case '8': return octave_of(chord, root);
        case '5': return fifth_of(chord, root);
        case 'a': return sketch_.has(Fifths) ? fifth_of(chord, root) : open_fifth_of(chord, root);
        case 'o': return open_fifth_of(chord, root);
        default: return root;
        }
    }

    /// A note of the chord above or below its root, wherever the line is.
    int nearest(int root, int step) const {
        const int last = notes_.back().pitch;
        int best = root;
        for (const int pitch : {root + step, root + step - 12})
            if (neck_->can_reach(pitch) && (best == root || std::abs(pitch - last) < std::abs(best - last)))
                best = pitch;
        return best;
    }

    /// Out of reach, the fifth stands in for it; a line that comes from there turns back.
    int octave_of(const SketchChord& chord, int root) const {
        if (neck_->can_reach(root + 12)) return root + 12;
        const int fifth = sketch_.has(Fifths) ? fifth_of(chord, root) : root;
        const int third = root + chord_tones(chord.quality)[1];
        if (notes_.back().pitch != fifth) return fifth;
        return sketch_.has(Approaches) && neck_->can_reach(third) ? third : root;
    }

    int fifth_of(const SketchChord& chord, int root) const {
        const int above = root + chord_tones(chord.quality)[2], below = above - 12;
        const bool is_below = fifth_is_below_ && !goes_up_;
        const std::array ways = {is_below ? below : above, is_below ? above : below};
        const auto fifth = std::ranges::find_if(ways, [&](int pitch) { return neck_->can_reach(pitch); });
        return fifth == ways.end() ? root : *fifth;
    }

    bool is_open(int pitch) const {
        const auto& open = sketch_.request.tuning.open_midi;
        return std::ranges::find(open, pitch) != open.end();
    }
    int open_fifth_of(const SketchChord& chord, int root) const {
        const int fifth = root + chord_tones(chord.quality)[2];
        return is_open(fifth - 12) ? fifth - 12 : is_open(fifth) ? fifth : root;
    }

    /// The notes to work in come where the chord has them, in turns from bar to bar.
    std::optional<u8> focus_pitch(const SketchChord& chord) const {
        const auto& wanted = sketch_.request.focus_pitches;
        if (wanted.empty()) return {};
        std::size_t skip = chord.start / sketch_.bar() % wanted.size() % 2;
        for (const u8 pitch : wanted)
            if (holds(chord.tones, pitch) && neck_->can_reach(pitch) && skip-- == 0) return pitch;
        return {};
    }

    /// One for each chord, where it lies best in the line; every other note for who practises nothing else.
    void work_in(std::span<MelodyNote> line, u8 pitch, int next) const {
        const auto leap = [&](std::size_t k) {
            const int after = k + 1 < line.size() ? line[k + 1].pitch : next;
            return std::max(std::abs(line[k - 1].pitch - pitch), std::abs(after - pitch));
        };
        const bool repairs = sketch_.request.focus == WeakSpotRepair;
        std::size_t best = 0;
        for (std::size_t k = 1; k < line.size(); ++k) {
            if (best == 0 || leap(k) < leap(best)) best = k;
            if (repairs && k % 2 == 1 && leap(k) <= 12) line[k].pitch = pitch;
        }
        if (best != 0 && leap(best) <= (repairs ? 12 : 7)) line[best].pitch = pitch;
    }

    const Sketch& sketch_;
    const BassNecks& necks_;
    const BassNeck* neck_{};                 // under the hand
    const std::span<const MelodyNote> tune_; // above it
    Dice& dice_;
    const bool short_notes_, fifth_is_below_;
    std::vector<Groove> grooves_;           // of each bar
    std::vector<std::optional<int>> roots_; // of each chord
    bool goes_up_{};                        // through the chord: then its fifth lies on the way
    std::vector<MelodyNote> notes_;
};

/// Once it has enough notes to tell one with, the bass has a tune to itself now and then.
bool is_solo(const Sketch& sketch) {
    if (!sketch.has(Fretted)) return false;
    const f64 share = sketch.aim.pitch > 1500 ? 0.4 : sketch.aim.pitch > 1250 ? 0.1 : 0;
    return sketch.request.focus == SightReading ||
           (sketch.request.focus == BalancedFlow && Dice(sketch.request.seed).chance(share));
}

} // namespace

Part bass_part(const Sketch& sketch, Dice& dice) {
    if (sketch.request.frozen) return frozen_bass_part(sketch, dice);
    BassNecks necks = wanted_necks(sketch);
    std::vector<MelodyNote> line, tune;
    if (is_solo(sketch)) {
        necks.verse = necks.contrast;
        line = bass_solo(sketch, necks.contrast, dice);
    } else {
        tune = band_tune(sketch, necks.contrast.pitches.back(), dice);
        line = BassLine(sketch, necks, tune, dice).play();
    }
    Part part;
    const auto add = [&](const MelodyNote& note, Hand hand, std::optional<StringPosition> place) {
        part.notes.push_back(
            {note.start, note.duration, note.pitch, sketch.melody_velocity(note.start), hand, place});
    };
    for (const MelodyNote& note : line)
        if (const auto place = necks.at(sketch, note.start).place_of(note.pitch, sketch.request.tuning))
            add(note, Hand::Right, place);
    for (const MelodyNote& note : tune) add(note, Hand::Accompaniment, {});
    return part;
}

} // namespace zorv

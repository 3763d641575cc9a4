/*
 * Finds the chords that best go with a tune, one for each slot. find_key() settles the key,
 * candidates_in() rates each chord in that key before any note is heard, and listen() gathers the
 * weight of the notes in each slot. find_harmony() then looks for the best path through all the
 * slots at once, weighing how well a chord fits against the cost of changing it. At the end
 * lead_home() may put a dominant before the last tonic, and equal neighbours are joined into one
 * chord.
 */
#include "perform/harmony.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace zorv {

namespace {

using band::BandKey;
using PitchClasses = std::array<f64, 12>; // a weight for each

struct Shape {
    PlanQuality quality;
    std::array<i8, 4> tones; // above the root; -1: none
    // Taken off the chord's prior, so that a rarer or richer chord has to be earned by the notes.
    f64 penalty;
};
// The order matters: lead_home() reaches the minor chord and the dominant seventh of a root as the
// first and second after its major chord.
constexpr Shape shapes[] = {
    {PlanQuality::Major, {0, 4, 7, -1}, 0},       {PlanQuality::Minor, {0, 3, 7, -1}, 0},
    {PlanQuality::Dominant7, {0, 4, 7, 10}, 0.1}, {PlanQuality::Minor7, {0, 3, 7, 10}, 0.12},
    {PlanQuality::Major7, {0, 4, 7, 11}, 0.15},   {PlanQuality::Diminished, {0, 3, 6, -1}, 0.45},
};
// Six shapes on twelve roots make 72 candidates, numbered root * shape_count + shape. Paths store
// these numbers as u8, so there may be no more than 256.
constexpr std::size_t shape_count = std::size(shapes), candidate_count = 12 * shape_count;
constexpr f64 impossible = -1e9;

/// What can be heard in one slot.
struct Heard {
    PitchClasses weights{};
    // The sum of all the weights, kept so that fit() can work with shares and long slots do not
    // count for more.
    f64 total{};
    // Empty if nothing low enough sounds; then no chord gets the bonus for its bass.
    std::optional<u8> bass; // pitch class
};

struct Candidate {
    const Shape* shape{};
    u8 root{};
    u16 tones{}, above{}, below{}; // pitch classes, as bits: those of the chord, and what clashes with it
    f64 prior{};
    // 0 if the chord has no seventh or may do without hearing it.
    u16 seventh{}; // that has to be heard
};

// Moves each pitch class up by a number of semitones and wraps at the octave: 0, 4, 7 turned by 2
// gives 2, 6, 9. To go down by one, turn by 11.
constexpr u16 turned(u16 classes, int by) {
    return static_cast<u16>((classes << by | classes >> (12 - by)) & 0xfff);
}

/// The weight of any set of pitch classes in two looks.
class WeightOf {
public:
    explicit WeightOf(const PitchClasses& weights) {
        // Each set is a smaller one plus its lowest member, and the smaller one is already filled
        // in: {0, 2} is {2} plus the weight of 0. The empty set stays 0.
        for (u16 set = 1; set < 64; ++set) {
            const int lowest = std::countr_zero(set);
            low_[set] = low_[set & (set - 1)] + weights[lowest];
            high_[set] = high_[set & (set - 1)] + weights[lowest + 6];
        }
    }
    // Six bits for each table, so no bit above the twelfth may be set.
    f64 operator()(u16 classes) const { return low_[classes & 63] + high_[classes >> 6]; }

private:
    std::array<f64, 64> low_{}, high_{};
};

// How well each degree fits a key, from the tonic up, as listeners have rated it.
constexpr PitchClasses major_profile{6.35, 2.23, 3.48, 2.33, 4.38, 4.09, 2.52, 5.19, 2.39, 3.66, 2.29, 2.88};
constexpr PitchClasses minor_profile{6.33, 2.68, 3.52, 5.38, 2.60, 3.53, 2.54, 4.75, 3.98, 2.69, 3.34, 3.17};

// Compares the shapes of two profiles, not their sizes, from -1 to 1, so the length of a piece
// does not matter. The heard weights are read from the tonic up. If all weights are equal or there
// are none, the lower bound on the divisor makes this 0.
f64 correlation(const PitchClasses& heard, const PitchClasses& profile, u8 tonic) {
    f64 mean = 0, profile_mean = 0;
    for (int i = 0; i < 12; ++i) mean += heard[i] / 12, profile_mean += profile[i] / 12;
    f64 both = 0, spread = 0, profile_spread = 0;
    for (int i = 0; i < 12; ++i) {
        const f64 off = heard[(i + tonic) % 12] - mean, profile_off = profile[i] - profile_mean;
        both += off * profile_off;
        spread += off * off;
        profile_spread += profile_off * profile_off;
    }
    return both / std::max(std::sqrt(spread * profile_spread), 1e-9);
}

BandKey find_key(const SongScore& score) {
    PitchClasses heard{};
    const NoteEvent* last = nullptr;
    for (const NoteEvent& note : score.notes) {
        heard[note.pitch_midi % 12] += static_cast<f64>(note.duration_ticks);
        // Looks for the note that starts last, and the lowest if several do, as that one is most
        // likely the tonic.
        if (!last || note.start_tick > last->start_tick ||
            (note.start_tick == last->start_tick && note.pitch_midi < last->pitch_midi))
            last = &note;
    }
    const int final_pc = last ? last->pitch_midi % 12 : 0;
    const auto& signatures = score.tempo_map.key_sigs;
    const KeySigEvent written = signatures.empty() ? KeySigEvent{} : signatures.front();
    const int fifths = written.fifths;
    const bool is_known = fifths != 0 || written.is_minor; // C major is what files say that know no key
    // A fifth is seven semitones. The second remainder brings flats back above zero: one flat
    // gives -7, then 5, which is F, and its relative minor is 2, which is D.
    const int written_major = ((fifths * 7) % 12 + 12) % 12, written_minor = (written_major + 9) % 12;

    BandKey best;
    f64 best_score = impossible;
    for (u8 tonic = 0; tonic < 12; ++tonic)
        for (const bool minor : {false, true}) {
            f64 fit = correlation(heard, minor ? minor_profile : major_profile, tonic);
            if (tonic == final_pc) fit += 0.15;
            // The written signature helps both its major key and the relative minor, so the notes
            // choose between them. It is a strong hint, but a clearly better fit can still win.
            if (is_known && tonic == (minor ? written_minor : written_major)) fit += 0.4;
            // Equal fits keep the first key. Without any notes this leaves the written key, or C
            // major if none is known.
            if (fit > best_score) {
                best = {minor, tonic};
                best_score = fit;
            }
        }
    return best;
}

// Degrees are semitones above the tonic. The tonic, fourth and fifth lead in both modes; the sixth
// at 9 is favoured in major, the third and sixth at 3 and 8 in minor.
f64 weight_of_degree(int degree, bool minor) {
    switch (degree) {
    case 0: return 0.3;
    case 5: return 0.18;
    case 7: return 0.22;
    case 9: return minor ? -0.06 : 0.06;
    case 3:
    case 8: return minor ? 0.06 : -0.06;
    default: return -0.06;
    }
}

/// A minor blues touches neither the major third nor the sixth.
bool is_major_blues(const SongScore& score, BandKey key) {
    return std::ranges::any_of(score.notes, [&](const NoteEvent& note) {
        const int degree = (note.pitch_midi + 12 - key.tonic) % 12;
        return degree == 4 || degree == 9;
    });
}

std::array<Candidate, candidate_count> candidates_in(BandKey key, bool sevenths, bool blues) {
    // Bit n stands for n semitones above the tonic, so the lowest bit is the tonic itself.
    constexpr u16 major_scale = 0b101010110101, minor_scale = 0b010110101101;
    std::array<Candidate, candidate_count> candidates;
    for (u8 root = 0; root < 12; ++root)
        for (std::size_t i = 0; i < shape_count; ++i) {
            const Shape& shape = shapes[i];
            u16 tones = 0;
            for (const i8 tone : shape.tones)
                if (tone >= 0) tones |= 1 << (root + tone) % 12;
            const int degree = (root - key.tonic + 12) % 12;
            // In a blues the dominant sevenths on the tonic, fourth and fifth are at home,
            // although they leave the scale.
            const bool is_blue = blues && shape.quality == PlanQuality::Dominant7 &&
                                 (degree == 0 || degree == 5 || degree == 7);
            // The minor third joins the major one as a tone of the chord, so singing it is
            // rewarded instead of counted as a clash.
            if (is_blue) tones |= 1 << (root + 3) % 12; // which the tune sings above it
            u16 scale = turned(key.minor ? minor_scale : major_scale, key.tonic);
            // Without it the major dominant of a minor key would pay as a chord outside the scale.
            if (key.minor && degree == 7) scale |= 1 << (key.tonic + 11) % 12; // the leading note
            // A major seventh colours its chord.
            const u16 colour = shape.tones[1] == 4 ? 1 << (root + 11) % 12 : 0;
            // above and below hold the notes a semitone over or under a chord tone, without the
            // chord's own tones. fit() takes off only for above; below counts just in the share of
            // clashes that is reported.
            Candidate& candidate = candidates[root * shape_count + i];
            candidate = {&shape,
                         root,
                         tones,
                         static_cast<u16>(turned(tones, 1) & ~tones),
                         static_cast<u16>(turned(tones, 11) & ~(tones | colour)),
                         weight_of_degree(degree, key.minor) - shape.penalty,
                         static_cast<u16>(shape.tones[3] >= 0 ? 1 << (root + shape.tones[3]) % 12 : 0)};
            if (is_blue) {
                candidate.prior += 0.15;
                candidate.seventh = 0;
            } else if (tones & ~scale) {
                // High enough that a chord outside the scale needs much of the slot's weight to
                // win.
                candidate.prior -= 0.9;
            }
            const bool is_seventh =
                shape.quality == PlanQuality::Major7 || shape.quality == PlanQuality::Minor7;
            // Without sevenths these two are ruled out, but the dominant seventh stays. The value
            // is finite, so it can still be added to like any other score.
            if (is_seventh && !sevenths) candidate.prior = impossible;
        }
    return candidates;
}

/// The one that a tick lies in. An upbeat belongs to the first.
u64 slot_at(const std::vector<ChordSlot>& slots, u64 tick) {
    // The slots have to be sorted by start. With starts at 0, 480 and 960, tick 480 already
    // belongs to the second. The bounds keep a tick before the first slot at 0.
    const auto after = std::ranges::upper_bound(slots, tick, {}, &ChordSlot::start);
    return std::max<i64>(after - slots.begin(), 1) - 1;
}

/// What a listener keeps of each slot: long notes and those on the beat.
std::vector<Heard> listen(const SongScore& score, const HarmonySearch& search) {
    const auto& slots = search.slots;
    std::vector<u64> bars; // where the bar of each slot begins
    for (const ChordSlot& slot : slots)
        bars.push_back(slot.begins_bar || bars.empty() ? slot.start : bars.back());
    const auto end_of = [&](u64 slot) {
        return slot + 1 < slots.size() ? slots[slot + 1].start : search.end;
    };
    u8 lowest = 255;
    for (const NoteEvent& note : score.notes) lowest = std::min(lowest, note.pitch_midi);
    // A tune that never goes down to 55 has no bass, so its lowest notes are not taken for roots.
    const bool has_bass = lowest <= 55;

    std::vector<Heard> heard(slots.size());
    std::vector<u8> basses(slots.size(), 255);
    const f64 quarter = score.ppqn;
    for (const NoteEvent& note : score.notes) {
        const u64 end = end_tick(note);
        // A long note counts in each slot it sounds in, with only the part that lies there.
        for (u64 i = slot_at(slots, note.start_tick); i < slots.size() && slots[i].start < end; ++i) {
            const u64 from = std::max(note.start_tick, slots[i].start), until = std::min(end, end_of(i));
            if (from >= until) continue;
            // Firm is a note held over from before the bar, or one that starts a whole number of
            // quarters after its beginning.
            const bool is_firm = note.start_tick < bars[i] || (note.start_tick - bars[i]) % score.ppqn == 0;
            // A half note on the beat weighs 2 * 1.35 = 2.7, an eighth off the beat 0.5 * 0.8 =
            // 0.4. Beyond two quarters length adds nothing, so one held note cannot drown the
            // others.
            const f64 weight = std::min((until - from) / quarter, 2.0) * (is_firm ? 1.35 : 0.8);
            heard[i].weights[note.pitch_midi % 12] += weight;
            heard[i].total += weight;
            if (has_bass && note.pitch_midi < lowest + 16) basses[i] = std::min(basses[i], note.pitch_midi);
        }
    }
    for (u64 i = 0; i < heard.size(); ++i) {
        // A bass on the first beat is meant for the chords on the others, too.
        constexpr int fifth = 7;
        constexpr f64 remembered = 0.4;
        // Taken over if this slot has no bass, which is 255, or one at least a fifth higher. Going
        // forward, it carries through to the end of the bar. If the slot before has none, the
        // condition cannot hold.
        if (i > 0 && !slots[i].begins_bar && basses[i] >= basses[i - 1] + fifth) {
            basses[i] = basses[i - 1];
            heard[i].weights[basses[i] % 12] += remembered;
            heard[i].total += remembered;
        }
        if (basses[i] < 255) heard[i].bass = basses[i] % 12;
    }
    return heard;
}

f64 fit(const Candidate& candidate, const Heard& heard, const WeightOf& weight_of) {
    // In a silent slot only the key speaks for a chord.
    if (heard.total <= 0) return candidate.prior;
    // The weights are taken as shares. A tonic triad with prior 0.3 that covers all the notes,
    // with its root heard in the bass, gets 0.3 + 2.2 + 0.35 + 0.5 = 3.35.
    f64 score =
        candidate.prior + (2.2 * weight_of(candidate.tones) - 0.7 * weight_of(candidate.above)) / heard.total;
    if (heard.weights[candidate.root] > 0) score += 0.35;
    if (heard.bass == candidate.root) score += 0.5;
    // A seventh that nobody plays costs more than it could gain, so the plain triad wins.
    if (candidate.seventh && weight_of(candidate.seventh) <= 0) score -= 0.6;
    return score;
}

/// Home is reached from the dominant, if the notes before it can bear that: just before the last note, or
/// else where the last tonic begins.
void lead_home(std::vector<u8>& path, const std::array<Candidate, candidate_count>& candidates, BandKey key,
               const std::vector<Heard>& heard, std::size_t last_note) {
    constexpr f64 bearable = 1.5;
    constexpr int fifth = 7, natural_seventh = 10;
    const std::size_t major = (key.tonic + fifth) % 12 * shape_count, minor = major + 1, seventh = major + 2;
    // Goes back to where the last run of chords on the tonic begins, of whatever quality.
    std::size_t home = path.size();
    while (home > 0 && candidates[path[home - 1]].root == key.tonic) --home;
    // Nothing to do if the piece is all tonic, does not end on it, or already has its major or
    // seventh dominant there.
    if (home == 0 || home == path.size() || path[home - 1] == major || path[home - 1] == seventh) return;
    // If the last tonic begins at slot 6 and the last note at 7, slot 6 is tried first, which
    // splits the run, and then slot 5. The larger of the two is used because the last note may lie
    // before the run.
    for (const std::size_t slot : {std::max(home, last_note), home}) {
        const Heard& before = heard[slot - 1];
        const WeightOf weight_of(before.weights);
        const auto fit_of = [&](std::size_t chord) { return fit(candidates[chord], before, weight_of); };
        // If the tune has the natural seventh, the leading note of a major dominant would rub
        // against it, so the minor chord is tried.
        const bool is_modal = before.weights[(key.tonic + natural_seventh) % 12] > 0;
        const std::size_t dominant = is_modal ? minor : fit_of(seventh) > fit_of(major) ? seventh : major;
        // The dominant may fit somewhat worse than the chord it replaces, but by less than 1.5.
        // Otherwise the next place is tried, and if neither can bear it the path stays.
        if (fit_of(dominant) <= fit_of(path[slot - 1]) - bearable) continue;
        path[slot - 1] = static_cast<u8>(dominant);
        return;
    }
}

} // namespace

u64 last_onset(const SongScore& score) {
    u64 last = 0;
    for (const NoteEvent& note : score.notes) last = std::max(last, note.start_tick);
    return last;
}

Harmony find_harmony(const SongScore& score, const HarmonySearch& search) {
    const BandKey key = find_key(score);
    // Blue chords need both the wish for a blues and a tune with a major third or sixth in it.
    const auto candidates = candidates_in(key, search.sevenths, search.blues && is_major_blues(score, key));
    const std::vector<Heard> heard = listen(score, search);

    // The best way to each candidate of each slot, and the candidate that it comes from.
    std::vector<std::array<u8, candidate_count>> came_from(heard.size());
    std::array<f64, candidate_count> scores{}, before{};
    // Used for the way to a slot and for the end of the path, so both settle ties alike.
    const auto best_of = [](const auto& scores) { // the last among equals
        u8 best = 0;
        for (u8 i = 1; i < candidate_count; ++i)
            if (scores[i] >= scores[best]) best = i;
        return best;
    };
    for (u64 slot = 0; slot < heard.size(); ++slot) {
        std::swap(scores, before);
        const WeightOf weight_of(heard[slot].weights);
        const u8 best = best_of(before);
        // A change costs the same whatever the two chords are, so only the best chord before has
        // to be looked at, not each pair. Changing at a bar line has its own fixed price.
        const f64 moved = before[best] - (search.slots[slot].begins_bar ? 0.12 : search.cost_within_bar);
        for (u8 i = 0; i < candidate_count; ++i) {
            const bool is_tonic = candidates[i].root == key.tonic;
            const f64 own =
                fit(candidates[i], heard[slot], weight_of) + (slot + 1 == heard.size() && is_tonic ? 0.8 : 0);
            // With 5.1 for the best chord before and a price of 0.12, moving is worth 4.98, so a
            // chord that already has 5.0 stays. This keeps the harmony from changing for small
            // gains.
            const bool stays = slot == 0 || before[i] >= moved;
            came_from[slot][i] = stays ? i : best;
            // The first slot has nothing before it and leans towards the tonic by 0.3, as the last
            // one does by 0.8 above.
            scores[i] = own + (slot == 0 ? (is_tonic ? 0.3 : 0) : stays ? before[i] : moved);
        }
    }

    std::vector<u8> path(heard.size());
    u8 at = best_of(scores);
    // The best score is known only at the end, so the path is read backwards through the noted
    // origins.
    for (u64 slot = heard.size(); slot-- > 0; at = came_from[slot][at]) path[slot] = at;

    // Works on the finished path, so it has to come before the chords are gathered from it.
    lead_home(path, candidates, key, heard, slot_at(search.slots, last_onset(score)));

    Harmony harmony{.chords = {}, .key = key};
    f64 total = 0;
    for (u64 slot = 0; slot < heard.size(); ++slot) {
        const Candidate& chord = candidates[path[slot]];
        const WeightOf weight_of(heard[slot].weights);
        total += heard[slot].total;
        harmony.covered += weight_of(chord.tones);
        harmony.clashing += weight_of(chord.above | chord.below);
        // A new chord begins only where the candidate changes. The same root with another quality
        // counts as a change.
        if (slot == 0 || path[slot] != path[slot - 1])
            harmony.chords.push_back({search.slots[slot].start, chord.root, chord.shape->quality, {}, {}});
    }
    // Sums become shares of all that was heard. Both stay 0 if there was nothing.
    harmony.covered /= std::max(total, 1e-9);
    harmony.clashing /= std::max(total, 1e-9);
    return harmony;
}

} // namespace zorv

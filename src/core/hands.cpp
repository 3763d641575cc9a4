/*
 * Decides which hand plays a note and where a note lies on the neck. For hands, the learner's
 * overrides and percussion come first; what is still unassigned is split by track if exactly two
 * tracks are left, else by following both hands from stroke to stroke. For strings, it builds a
 * chain with the possible positions of each note and the cheapest way to reach them, then walks
 * back from the cheapest end. Both work on pointers into the score's notes, so that vector must
 * not grow or be reordered meanwhile.
 */
#include "core/hands.hpp"

#include "core/difficulty.hpp"

#include <cmath>
#include <limits>

namespace zorv {
namespace {

using Notes = std::vector<NoteEvent*>;

// An override replaces even a hand that is already set, while drums become accompaniment only
// where the hand is open. An override of Unassigned therefore reopens a track's notes for the
// split that follows.
void take_overrides_and_percussion(SongScore& score, const std::map<u64, Hand>& overrides) {
    for (NoteEvent& note : score.notes) {
        const bool drums = note.channel == percussion_channel || (note.track_idx < score.tracks.size() &&
                                                                  score.tracks[note.track_idx].is_percussion);
        if (const auto chosen = overrides.find(note.track_idx); chosen != overrides.end())
            note.hand = chosen->second;
        else if (note.hand == Hand::Unassigned && drums)
            note.hand = Hand::Accompaniment;
    }
    for (TrackInfo& track : score.tracks) {
        if (const auto chosen = overrides.find(track.index); chosen != overrides.end())
            track.default_hand = chosen->second;
        else if (track.is_percussion)
            track.default_hand = Hand::Accompaniment;
    }
}

/// Two tracks are the two staves of a piano: the lower one is the left hand's.
void split_by_track(SongScore& score, const std::map<u64, Notes>& tracks) {
    // The order of the members is the order of comparison: the mean decides between equal medians,
    // the index between equal means.
    struct Track {
        f64 median, mean;
        u64 index;
        auto operator<=>(const Track&) const = default;
    };
    std::vector<Track> by_pitch;
    for (const auto& [index, notes] : tracks) {
        std::vector<u8> pitches;
        f64 sum = 0;
        for (const NoteEvent* note : notes) {
            pitches.push_back(note->pitch_midi);
            sum += note->pitch_midi;
        }
        std::ranges::sort(pitches);
        const std::size_t count = pitches.size();
        // With an even count the two middle pitches are averaged: 40, 43, 50, 52 give (43 + 50) /
        // 2 = 46.5. With an odd count both places are the same one.
        by_pitch.push_back(
            {(pitches[(count - 1) / 2] + pitches[count / 2]) / 2.0, sum / static_cast<f64>(count), index});
    }
    std::ranges::sort(by_pitch);
    for (const Hand hand : {Hand::Left, Hand::Right}) {
        // The value of the hand is the place in by_pitch, so Left has to be 0 and Right 1.
        const u64 index = by_pitch[static_cast<u8>(hand)].index;
        for (NoteEvent* note : tracks.at(index)) note->hand = hand;
        const auto track = std::ranges::find(score.tracks, index, &TrackInfo::index);
        if (track != score.tracks.end()) track->default_hand = hand;
    }
}

/// Follows where the two hands are and gives what is struck together to the nearer one, or splits it.
class HandTracker {
public:
    // Before the first stroke the hands are assumed around the split: for 60 the right one is at
    // 67 and the left one at 48. The limits keep both on the keys of a piano.
    explicit HandTracker(u8 split)
        : split_(split), right_at_(std::min(split + 7, 108)), left_at_(std::max(split - 12, 21)) {}

    /// `chord` is in ascending order of pitch.
    void assign(std::span<NoteEvent*> chord) {
        if (chord.back()->pitch_midi - chord.front()->pitch_midi > octave) return split(chord);
        const f64 centre = mean(chord);
        // Each hand pays for its way to the chord and, more dearly, for being on the wrong side of
        // the split. With the split at 60 and fresh hands, a chord around 62 costs the right hand
        // 0.6 * 5 = 3 and the left one 0.6 * 14 + 3 * 3 = 17.4. Equal costs go to the right hand.
        const f64 right = 0.6 * std::abs(centre - right_at_) + (centre < split_ ? 3 * (split_ - centre) : 0);
        const f64 left =
            0.6 * std::abs(centre - left_at_) + (centre < split_ ? 0 : 3 * (centre - split_ + 1));
        if (right > left)
            give(chord, Hand::Left);
        else
            give(chord, Hand::Right);
    }

private:
    static constexpr int octave = 12; // the widest chord that is left to one hand

    static f64 pitch_sum(std::span<NoteEvent*> notes) {
        f64 sum = 0;
        for (const NoteEvent* note : notes) sum += note->pitch_midi;
        return sum;
    }
    static f64 mean(std::span<NoteEvent*> notes) { return pitch_sum(notes) / static_cast<f64>(notes.size()); }

    static int beyond_octave(const NoteEvent* low, const NoteEvent* high) {
        return std::max(high->pitch_midi - low->pitch_midi - octave, 0);
    }

    // Also moves the hand to the middle of these notes, from where its way to the next stroke is
    // measured. `notes` must not be empty.
    void give(std::span<NoteEvent*> notes, Hand hand) {
        for (NoteEvent* note : notes) note->hand = hand;
        (hand == Hand::Left ? left_at_ : right_at_) = mean(notes);
    }

    // Tries each cut between two neighbours, so both hands get at least one note. Cost is the way
    // of both hands, notes across the split and, heaviest, each semitone by which a hand must
    // reach beyond an octave. Fresh hands around 60 with the chord 40, 52, 64: cutting after 40
    // costs 10.2 + 24 = 34.2, cutting after 52 costs 3, so the left hand takes two notes.
    void split(std::span<NoteEvent*> chord) {
        const f64 size = static_cast<f64>(chord.size()), sum = pitch_sum(chord);
        f64 lower_sum = 0, lowest_cost = std::numeric_limits<f64>::infinity();
        std::size_t best_cut = 1;
        for (std::size_t cut = 1; cut < chord.size(); ++cut) {
            const NoteEvent *below = chord[cut - 1], *above = chord[cut];
            lower_sum += below->pitch_midi;
            const f64 lower = lower_sum / static_cast<f64>(cut);
            const f64 upper = (sum - lower_sum) / (size - static_cast<f64>(cut));
            const f64 cost =
                0.6 * (std::abs(upper - right_at_) + std::abs(lower - left_at_)) +
                3 * (std::max(split_ - above->pitch_midi, 0) + std::max(below->pitch_midi - split_, 0)) +
                20 * beyond_octave(above, chord.back()) + 20 * beyond_octave(chord.front(), below);
            if (cost < lowest_cost) {
                lowest_cost = cost;
                best_cut = cut;
            }
        }
        give(chord.first(best_cut), Hand::Left);
        give(chord.subspan(best_cut), Hand::Right);
    }

    int split_;
    f64 right_at_, left_at_;
};

// All open tracks go into one list, because a stroke may be spread over several of them.
void split_by_pitch(const SongScore& score, const std::map<u64, Notes>& tracks, u8 split) {
    Notes notes;
    for (const auto& [index, of_track] : tracks) notes.insert(notes.end(), of_track.begin(), of_track.end());
    HandTracker hands(split);
    visit_strokes(notes, score.ppqn, [&](std::span<NoteEvent*> stroke) { hands.assign(stroke); });
}

// A price rather than a ban: a chord with more notes than strings still gets positions.
constexpr f64 same_string_cost = 1'000'000; // for two notes struck together: nobody can
constexpr f64 hopeless_cost = 100; // above the cheapest way: more than the longest jump could win back

/// The cheapest way to play everything up to a note so that it lies here and these strings are taken.
struct Way {
    f64 cost;
    u32 previous; // among the ways to the note before
    StringPosition at;
    u8 taken; // by its chord so far, a bit for each string
};

// `previous` in these ways counts places in the step before, so the ways of a step must not change
// once it is in the chain.
struct Step {
    NoteEvent* note;
    std::vector<Way> ways;
};

// Strings 1 to 7 have bits 1 to 7 and string 8 has bit 0, so eight strings can be told apart.
u8 string_bit(const StringPosition& at) { return static_cast<u8>(1 << at.string_num % 8); }

// An open string needs no finger, so it costs little from anywhere. Otherwise more than four frets
// is a stretch: from fret 3 to 10 costs (7 - 4) * 50 = 150 within a chord, but 7 * 1.6 + 3 * 4 =
// 23.2 plus the change of strings from one stroke to the next.
f64 move_cost(const StringPosition& from, const StringPosition& to, bool struck_together) {
    const f64 distance = std::abs(to.fret - from.fret);
    const bool open = from.fret == 0 || to.fret == 0;
    if (struck_together) return open ? distance * 0.1 : distance > 4 ? (distance - 4) * 50 : distance * 0.8;
    const f64 strings = 0.9 * std::abs(to.string_num - from.string_num);
    return strings + (open ? distance * 0.35 : distance * 1.6 + std::max(distance - 4, 0.0) * 4);
}

void add_ways(std::vector<Way>& ways, const StringPosition& at, const Step& before, bool struck_together) {
    const std::size_t first = ways.size();
    for (u32 i = 0; i < before.ways.size(); ++i) {
        const Way& from = before.ways[i];
        // A new stroke finds all strings free again.
        const u8 taken = struck_together ? from.taken : 0;
        const f64 cost = from.cost + 0.15 * at.fret + move_cost(from.at, at, struck_together) +
                         (taken & string_bit(at) ? same_string_cost : 0);
        const Way way{cost, i, at, static_cast<u8>(taken | string_bit(at))};
        // What follows depends on the position and the taken strings alone, so of several ways
        // with the same strings the cheapest is enough. The search starts at `first` because
        // earlier ways belong to other positions of this note.
        const auto same = std::ranges::find(ways.begin() + first, ways.end(), way.taken, &Way::taken);
        if (same == ways.end())
            ways.push_back(way);
        else if (way.cost < same->cost)
            *same = way;
    }
}

std::vector<StringPosition> positions(const NoteEvent& note, const GuitarTuning& tuning) {
    const auto fits = [&](u8 string, int fret) {
        const auto open = open_midi_for_string(tuning, string);
        return open && fret >= 0 && fret <= top_fret && *open + fret == note.pitch_midi;
    };
    // A position that fits is the only one offered, so the notes around it adapt to it.
    if (note.string_num && note.fret && fits(*note.string_num, *note.fret))
        return {{*note.string_num, *note.fret}};
    std::vector<StringPosition> found;
    for (u8 string = 1; const auto open = open_midi_for_string(tuning, string); ++string)
        if (const int fret = note.pitch_midi - *open; fits(string, fret))
            found.push_back({string, static_cast<u8>(fret)});
    return found;
}

} // namespace

void apply_hand_config(SongScore& score, const HandAssignmentConfig& config) {
    take_overrides_and_percussion(score, config.track_overrides);
    std::map<u64, Notes> open;
    for (NoteEvent& note : score.notes)
        if (note.hand == Hand::Unassigned) open[note.track_idx].push_back(&note);
    if (open.size() == 2)
        split_by_track(score, open);
    else
        split_by_pitch(score, open, config.split_midi);
    compute_score_difficulty(score);
}

void assign_string_frets(SongScore& score, const GuitarTuning& tuning) {
    if (tuning.open_midi.empty()) return;
    Notes notes;
    for (NoteEvent& note : score.notes)
        if (is_played(note)) notes.push_back(&note);

    std::vector<Step> chain;
    std::vector<Way> ways;
    visit_strokes(notes, score.ppqn, [&](std::span<NoteEvent*> stroke) {
        bool struck_together = false; // with the note before
        for (NoteEvent* note : stroke) {
            ways.clear();
            for (const StringPosition& at : positions(*note, tuning))
                if (chain.empty())
                    ways.push_back({0.25 * at.fret, 0, at, string_bit(at)});
                else
                    add_ways(ways, at, chain.back(), struck_together);
            // No string reaches this pitch. The note stays out of the chain and keeps the string
            // and fret it had.
            if (ways.empty()) continue;
            const f64 cheapest = std::ranges::min(ways, {}, &Way::cost).cost;
            // Has to happen before the step is stored, as the next note will refer to places in
            // the thinned list.
            std::erase_if(ways, [&](const Way& way) { return way.cost > cheapest + hopeless_cost; });
            chain.push_back({note, ways});
            // Set only once a note of this stroke is in the chain; until then the last step
            // belongs to an earlier stroke.
            struck_together = true;
        }
    });

    if (!chain.empty()) {
        const auto& last = chain.back().ways;
        auto chosen = static_cast<u32>(std::ranges::min_element(last, {}, &Way::cost) - last.begin());
        // Each way names the one it came from, so the whole path is known only from its end.
        for (auto step = chain.rbegin(); step != chain.rend(); ++step) {
            const Way& way = step->ways[chosen];
            step->note->string_num = way.at.string_num;
            step->note->fret = way.at.fret;
            chosen = way.previous;
        }
    }
    score.tuning = tuning;
}

} // namespace zorv

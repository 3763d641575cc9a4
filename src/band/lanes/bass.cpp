#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/steps.hpp"
#include "band/voicing.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

namespace zorv::band {

namespace {

/// An interval above the root, or the same tone below it: whichever is nearer to the note before. So a line
/// goes up to the third and down to the fifth, and on from there.
int beside(int before, int interval) {
    const int below = interval - 12;
    const bool is_octave = interval == 12 && before == 0; // that is what it is written for
    return !is_octave && std::abs(below - before) < std::abs(interval - before) ? below : interval;
}

/// How far a lane goes above its roots.
int reach_of(const Lane& lane) {
    constexpr int semitones[] = {0, 0, 2, 4, 5, 7, 9, 10, 12, 14};
    int place = 0, reach = 0;
    for (const PatternBar& bar : lane.bars)
        for (const PatternBeat& beat : bar)
            for (const char symbol : beat) {
                if (symbol < '1' || symbol > '9') continue;
                place = symbol == '1' ? 0 : beside(place, semitones[symbol - '0']);
                reach = std::max(reach, place);
            }
    return reach;
}

/// The same in every section, so that a root has one place.
int reach_above(const LanePart& part) {
    int reach = 0;
    for (const auto& [groove, lane] : lanes_of_player(part)) reach = std::max(reach, reach_of(*lane));
    return reach;
}

class BassPlayer {
public:
    explicit BassPlayer(const LanePart& part)
        : part_(part), plan_(part.plan), instrument_(part.instrument()), learner_(part.plan.long_notes),
          strokes_(part.plan.request.player_notes),
          previous_key_((instrument_.lowest + instrument_.highest) / 2 - 2) {
        const int highest = std::max(instrument_.highest - reach_above(part), instrument_.lowest + 11);
        roots_.highest = std::min(instrument_.highest, static_cast<u8>(highest));
    }

    /// The hit itself, then the root of every chord that comes before the next hit.
    void play(const LaneHit& hit, const LaneHit* next) {
        is_heard_ = is_own(part_, hit);
        const u64 hit_end = hit.start + hit.length;
        const u64 limit = next ? std::min(next->start, end_of_playing(hit.bar)) : plan_.bars[hit.bar].end;
        std::size_t chord = plan_.chord_at(hit.start);
        segment(hit, hit.start, std::min(hit_end, plan_.chord_end(chord)), chord);
        for (u64 tick = plan_.chord_end(chord); tick < limit; tick = plan_.chord_end(chord)) {
            const u64 held = std::max(tick + plan_.request.ppqn / 2, hit_end);
            segment(hit, tick, std::min({held, limit, plan_.chord_end(++chord)}), chord);
        }
    }

private:
    /// Where the lane next falls silent. Chords that change later are for another lane to play.
    u64 end_of_playing(u64 bar) const {
        while (bar + 1 < plan_.bars.size() && plays_in(plan_, plan_.bars[bar + 1], part_.groove, part_.lane))
            ++bar;
        return plan_.bars[bar].end;
    }

    u8 root_key(std::size_t chord) const {
        return pick_key(plan_.chords[chord].sounding_bass(), static_cast<f32>(previous_key_), roots_,
                        part_.kept_free(chord));
    }

    /// Where the chord's degrees count from: its root, also when another of its notes lies below.
    int degree_root(std::size_t chord) const {
        const BandChord& sounding = plan_.chords[chord];
        return chords_key_ + (sounding.root + 12 - sounding.sounding_bass()) % 12;
    }

    void segment(const LaneHit& hit, u64 start, u64 end, std::size_t chord) {
        const bool is_hit = start == hit.start, first = is_hit && hit.on_beat && hit.beat == 0;
        const bool changes =
            chord != previous_chord_ || (hit.symbol == 'w' && first && start == plan_.chords[chord].tick);
        if (changes) chords_key_ = root_key(chord);
        const bool is_high = is_hit && hit.symbol == '8' && chords_key_ + 12 <= instrument_.highest;
        written_key_ = !changes ? key_for(hit, chord) : is_high ? chords_key_ + 12 : chords_key_;
        const int key = beside_the_tune(written_key_, start, chord);
        before_previous_ = std::exchange(previous_key_, key);
        previous_chord_ = chord;

        const bool ghost = hit.symbol == 'g';
        const u64 length = until_clash(key, start, end) - start;
        if (!is_heard_) return;
        const f32 weight = changes ? 100 : is_hit && hit.on_beat ? 5 : ghost ? 0.5f : 2.5f;
        part_.add(start, ghost ? std::min<u64>(plan_.request.ppqn / 8, length) : length * 92 / 100, key,
                  ghost   ? 46
                  : first ? 92
                          : 84,
                  weight);
    }

    /// The key itself, or another of the chord if it clashes with a long note of the learner's: the root for
    /// the root, and on the way the one that is nearest.
    int beside_the_tune(int key, u64 start, std::size_t chord) {
        const auto& held = learner_.during(start, start + plan_.request.ppqn / 4);
        if (!clashes_with(key, held)) return key;
        std::array others = {
            fold(key - 12, instrument_), chords_key_,          fold(degree_root(chord), instrument_),
            degree_key(5, chord),        degree_key(3, chord), degree_key(7, chord)};
        if (key != chords_key_)
            std::ranges::stable_sort(others, {}, [&](int other) { return std::abs(other - key); });
        for (const int other : others)
            if (is_chord_tone(other, plan_.chords[chord]) && !clashes_with(other, held)) return other;
        return key;
    }

    /// A bass note ends where the learner begins a long one that it would clash with.
    u64 until_clash(int key, u64 start, u64 end) const {
        const auto& notes = plan_.long_notes;
        const u64 soon = start + plan_.request.ppqn / 4;
        for (auto note = std::ranges::lower_bound(notes, soon, {}, &PlayerNote::tick);
             note != notes.end() && note->tick < end; ++note)
            if (clashes(key, note->key)) return note->tick;
        return end;
    }

    int key_for(const LaneHit& hit, std::size_t chord) {
        switch (hit.symbol) {
        case '1':
        case 'g': return chords_key_;
        case 'a': return approach(hit, chord);
        case 'w': return walk(hit, chord);
        default: return degree_key(hit.symbol - '0', chord);
        }
    }

    int degree_key(int degree, std::size_t chord) const {
        const auto interval = [&](int number) {
            return int{line_interval(plan_.chords[chord], static_cast<u8>(number), plan_.key)};
        };
        const int root = degree_root(chord);
        return fold(root + beside(written_key_ - root, degree == 9 ? 12 + interval(2) : interval(degree)),
                    instrument_);
    }

    /// A note that leads into the next chord; the fifth, if that is still a while away or has the same bass.
    int approach(const LaneHit& hit, std::size_t chord) {
        const bool is_near = hit.start + part_.beat_of(hit).length >= plan_.chord_end(chord);
        if (!is_near || chord + 1 == plan_.chords.size() ||
            plan_.chords[chord + 1].sounding_bass() == plan_.chords[chord].sounding_bass())
            return degree_key(5, chord);
        const int target = root_key(chord + 1);
        const bool from_below = previous_key_ < target;
        const f64 draw = plan_.chance(Draw::Approach, part_.ordinal, hit.start);
        int key = target - 5;
        if (draw < 0.45 && from_below)
            key = in_scale(target - 2, plan_.key) ? target - 2 : target - 1;
        else if (draw < 0.45)
            key = in_scale(target + 1, plan_.key) ? target + 1 : target + 2;
        else if (draw < 0.8)
            key = from_below ? target - 1 : target + 1;
        const auto& struck = strokes_.during(hit.start, hit.start + 1);
        for (const int other : {key, target - 1, target + 1, target - 5})
            if (fold(other, instrument_) == other && !clashes_with(other, struck)) return other;
        return fold(key, instrument_);
    }

    /// Whether a walking line may rest there. A bare fifth leaves it the third and the seventh of the key.
    bool stands(int key, std::size_t chord) const {
        const BandChord& sounding = plan_.chords[chord];
        const int above = (key + 12 - sounding.root) % 12;
        return is_chord_tone(key, sounding) ||
               (sounding.quality == ChordQuality::Power && in_scale(key, plan_.key) &&
                (above == 3 || above == 4 || above == 10));
    }

    /// A step of a walking bass, on its way to the next chord.
    int walk(const LaneHit& hit, std::size_t chord) {
        const u64 beat = std::max<u64>(part_.beat_of(hit).length, 1);
        const bool has_next = chord + 1 < plan_.chords.size();
        const u64 until = plan_.chord_end(chord);
        if (has_next && hit.start + beat >= until) return approach(hit, chord);

        const u64 beats_left = std::max<u64>((until - hit.start) / beat, 1);
        const f32 from = static_cast<f32>(previous_key_);
        const f32 goal = from + (static_cast<f32>(root_key(has_next ? chord + 1 : chord)) - from) /
                                    static_cast<f32>(beats_left);
        const bool is_passing = !stands(previous_key_, chord);
        const auto& struck = strokes_.during(hit.start, hit.start + 1);
        int best = -1;
        f64 best_cost = std::numeric_limits<f64>::max();
        const int lowest = std::max<int>(instrument_.lowest, previous_key_ - 7);
        const int highest = std::min<int>(instrument_.highest, previous_key_ + 7);
        for (int key = lowest; key <= highest; ++key) {
            const bool fits = stands(key, chord) || (hit.beat % 2 == 1 && in_scale(key, plan_.key));
            if (key == previous_key_ || !fits) continue;
            // What lies between the tones of the chord only leads from one to the next.
            const bool leaves_passing = is_passing && std::abs(key - previous_key_) > 2;
            // A line goes somewhere: it neither turns back to where it was nor changes its mind at each step.
            const bool turns = (key > previous_key_) != (previous_key_ > before_previous_);
            const f64 cost = (key == before_previous_ ? 6 : 0) + (turns ? 2 : 0) + (leaves_passing ? 3 : 0) +
                             (clashes_with(key, struck) ? 8 : 0) + std::abs(static_cast<f32>(key) - goal) +
                             0.4 * std::abs(key - previous_key_) +
                             3.5 * plan_.chance(Draw::Walk, static_cast<u64>(key), hit.start);
            if (cost >= best_cost) continue;
            best = key;
            best_cost = cost;
        }
        return best < 0 ? root_key(chord) : best;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    const BandInstrument instrument_;
    BandInstrument roots_ = instrument_; // low enough for what the lane plays above them
    SoundingKeys learner_, strokes_;     // their long notes, and all
    int previous_key_, before_previous_ = 0, chords_key_ = 0;
    int written_key_ = 0; // the note before, or what would have stood there
    std::optional<std::size_t> previous_chord_;
    bool is_heard_ = true; // what other grooves have for the player only leads there
};

} // namespace

void play_bass(const LanePart& part) {
    BassPlayer player(part);
    const std::vector<LaneHit> hits = through_all_grooves(part);
    for (std::size_t i = 0; i < hits.size(); ++i)
        player.play(hits[i], i + 1 < hits.size() ? &hits[i + 1] : nullptr);
}

} // namespace zorv::band

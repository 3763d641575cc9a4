// Chords in all forms: struck, strummed, broken into single notes, and held by pads.

#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace zorv::band {

namespace {

constexpr std::string_view plucked[] = {"harp",     "koto",      "banjo",        "ukulele",
                                        "mandolin", "nylon_gtr", "twelve_string"};
constexpr f64 strum_ms = 7; // from string to string

class ChordPlayer {
public:
    explicit ChordPlayer(const LanePart& part)
        : part_(part), plan_(part.plan), held_(part.lane.kind == LaneKind::Pad),
          strummed_(part.lane.voicing == Voicing::Gtr ||
                    std::ranges::find(plucked, part.instrument().name) != std::end(plucked)),
          sixteenth_(part.plan.request.ppqn / 4), learner_(part.plan.long_notes),
          player_(part.plan.request.player_notes) {
        // Lanes of one register spread out a little.
        const f64 draw = plan_.chance(Draw::ChordHeight, part.ordinal);
        centre_shift_ = static_cast<f32>(static_cast<f64>(part.ordinal % 3) * 1.5 + (draw - 0.5) * 5);
    }

    /// Once for each chord that the hit lasts into.
    void play(const LaneHit& hit) {
        const u64 hit_end = hit.start + hit.length;
        for (u64 tick = hit.start; tick == hit.start || tick + sixteenth_ <= hit_end;) {
            const std::size_t chord = plan_.chord_at(tick);
            if (!voice(chord)) return;
            const u64 end = std::max(std::min(hit_end, plan_.chord_end(chord)), tick + 1);
            strike(hit, tick, end - tick, part_.kept_free(chord));
            tick = end;
        }
    }

private:
    bool voice(std::size_t chord) {
        if (chord == voiced_) return true;
        const BandInstrument instrument = part_.instrument();
        const VoicingRequest request{
            plan_.chords[chord],    part_.lane.voicing, part_.lane.reg,         instrument, chord_,
            part_.kept_free(chord), centre_shift_,      plan_.rough_keys[chord]};
        std::vector<u8> whole = voice_chord(request);
        if (whole.empty()) return false;
        keys_ = beside_the_learner(whole, request);
        softness_ = 1;
        if (keys_.empty()) {
            keys_ = whole = among_the_learners(whole, request);
            softness_ = 0.75f;
        }
        chord_ = std::move(whole);
        voiced_ = chord;
        return true;
    }

    /// What there is room for: where the whole chord has none, two tones of it may do.
    std::vector<u8> beside_the_learner(std::vector<u8> keys, const VoicingRequest& request) const {
        const std::size_t enough = std::min<std::size_t>(keys.size(), 2);
        std::erase_if(keys, [&](u8 key) { return is_in_any(request.avoid, key); });
        const bool is_thin = keys.size() < enough;
        if (!is_thin && !is_far(keys)) return keys;
        auto pair = voice_pair(request);
        return is_thin || (!pair.empty() && !is_far(pair)) ? pair : keys;
    }

    static std::vector<u8> among_the_learners(const std::vector<u8>& whole, const VoicingRequest& request) {
        BandInstrument instrument = request.instrument;
        instrument.lowest = std::max(instrument.lowest, lowest_chord_key);
        const auto keys = voice_chord({request.chord,
                                       request.voicing,
                                       request.reg,
                                       instrument,
                                       request.previous,
                                       {},
                                       request.centre_shift});
        return keys.empty() ? whole : keys;
    }

    /// Whether the hands would have to leap over the learner's.
    bool is_far(const std::vector<u8>& keys) const {
        const auto middle = [](const std::vector<u8>& all) { return (all.front() + all.back()) / 2; };
        return !keys_.empty() && std::abs(middle(keys) - middle(keys_)) > 8;
    }

    void strike(const LaneHit& hit, u64 tick, u64 length, std::span<const KeyRange> avoid) {
        const char symbol = hit.symbol;
        const bool ghost = symbol == 'g', up = symbol == 'u';
        f32 velocity = symbol == 'X' ? 104 : ghost ? 44 : 84;
        if (hit.beat == 0) velocity *= 1.04f;
        if (up) velocity *= 0.86f;
        velocity *= softness_;
        const f32 weight = (hit.on_beat ? 2.6f : 1.6f) - (ghost ? 1.5f : 0) + (held_ ? 50 : 0);
        const u64 duration = held_           ? length
                             : symbol == 's' ? std::min(sixteenth_, length)
                                             : length * 94 / 100;

        std::bitset<128> taken = keys_rubbing(learner_.during(tick, tick + duration));
        if (softness_ < 1) { // among the learner's keys, but never on the same
            const auto& played = player_.during(tick, tick + duration);
            for (std::size_t key = 0; key < taken.size(); ++key)
                if (played[key] > 0) taken.set(key);
        }
        if (symbol >= '1' && symbol <= '8') {
            last_ = broken(static_cast<std::size_t>(symbol - '1'), taken, avoid);
            part_.add(tick, duration, last_, velocity, weight);
            return;
        }
        std::vector<u8> keys = keys_;
        std::erase_if(keys, [&](u8 key) { return taken[key]; });
        if (keys.empty()) keys.push_back(static_cast<u8>(instead_of(keys_.back(), taken, avoid)));
        // Up strokes reach the upper strings only, the highest first.
        const std::size_t count = keys.size(), struck = up ? std::min<std::size_t>(count, 3) : count;
        for (std::size_t i = 0; i < struck; ++i)
            part_.add(tick, duration, keys[up ? count - 1 - i : i], velocity, weight,
                      strummed_ ? strum_ms * static_cast<f64>(i) : 0);
    }

    /// A single key of the chord; beyond the last it goes on an octave higher, if there is room. A broken
    /// chord moves on: where a key is taken, another stands in, but not the one before.
    int broken(std::size_t index, const std::bitset<128>& taken, std::span<const KeyRange> avoid) {
        const int key = chord_[index % chord_.size()];
        const int raised = key + 12 * static_cast<int>(index / chord_.size());
        const bool is_same = std::exchange(last_index_, index) == index;
        for (const int wanted : {raised, key})
            if (wanted <= part_.instrument().highest && (is_same || wanted != last_) &&
                !is_in_any(avoid, wanted) && !taken[static_cast<std::size_t>(wanted)])
                return wanted;
        return instead_of(raised, taken, avoid);
    }

    /// The nearest tone of the chord that is free.
    int instead_of(int key, const std::bitset<128>& taken, std::span<const KeyRange> avoid) const {
        const BandInstrument instrument = part_.instrument();
        int best = chord_.back(), least = 1000;
        for (int other = std::max(instrument.lowest, lowest_chord_key); other <= instrument.highest;
             ++other) {
            if (!is_chord_tone(other, plan_.chords[voiced_]) || taken[static_cast<std::size_t>(other)])
                continue;
            const int leap = last_ > 0 ? std::abs(other - last_) : 0;
            const int cost =
                std::abs(other - key) + leap + (other == last_ ? 24 : 0) + (is_in_any(avoid, other) ? 40 : 0);
            if (cost >= least) continue;
            best = other;
            least = cost;
        }
        return best;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    const bool held_, strummed_;
    const u64 sixteenth_;
    SoundingKeys learner_, player_;
    f32 centre_shift_;
    std::size_t voiced_ = ~std::size_t{0}; // the chord that `chord_` is for
    std::vector<u8> chord_, keys_;         // whole, and what there is room for
    f32 softness_ = 1;
    int last_ = 0; // the key before, of a broken chord
    std::size_t last_index_ = 0;
};

} // namespace

void play_chords(const LanePart& part) {
    ChordPlayer player(part);
    for (const LaneHit& hit : part.hits) player.play(hit);
}

} // namespace zorv::band

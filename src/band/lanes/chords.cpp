// Chords in all forms: struck, strummed, broken into single notes, and held by pads.

#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"

#include <algorithm>
#include <cstdlib>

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
          sixteenth_(part.plan.request.ppqn / 4), learner_(part.plan.long_notes) {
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
        auto keys = voice_chord({plan_.chords[chord], part_.lane.voicing, part_.lane.reg, part_.instrument(),
                                 keys_, part_.kept_free(chord), centre_shift_, plan_.rough_keys[chord]});
        if (keys.empty()) return false;
        keys_ = std::move(keys);
        voiced_ = chord;
        return true;
    }

    /// The voicing without what would rub against a long note of the learner's, if anything is left.
    std::vector<u8> without(const std::bitset<128>& rubbing) const {
        std::vector<u8> keys = keys_;
        std::erase_if(keys, [&](u8 key) { return rubbing[key]; });
        return keys.empty() ? keys_ : keys;
    }

    void strike(const LaneHit& hit, u64 tick, u64 length, std::span<const KeyRange> avoid) {
        const char symbol = hit.symbol;
        const bool ghost = symbol == 'g', up = symbol == 'u';
        f32 velocity = symbol == 'X' ? 104 : ghost ? 44 : 84;
        if (hit.beat == 0) velocity *= 1.04f;
        if (up) velocity *= 0.86f;
        const f32 weight = (hit.on_beat ? 2.6f : 1.6f) - (ghost ? 1.5f : 0) + (held_ ? 50 : 0);
        const u64 duration = held_           ? length
                             : symbol == 's' ? std::min(sixteenth_, length)
                                             : length * 94 / 100;

        const std::bitset<128> rubbing = keys_rubbing(learner_.during(tick, tick + duration));
        const std::vector<u8> keys = without(rubbing);
        if (symbol >= '1' && symbol <= '8') {
            int key = broken(static_cast<std::size_t>(symbol - '1'), avoid);
            if (rubbing[static_cast<std::size_t>(key)])
                key = *std::ranges::min_element(keys, {}, [&](int other) { return std::abs(other - key); });
            part_.add(tick, duration, key, velocity, weight);
            return;
        }
        // Up strokes reach the upper strings only, the highest first.
        const std::size_t count = keys.size(), struck = up ? std::min<std::size_t>(count, 3) : count;
        for (std::size_t i = 0; i < struck; ++i)
            part_.add(tick, duration, keys[up ? count - 1 - i : i], velocity, weight,
                      strummed_ ? strum_ms * static_cast<f64>(i) : 0);
    }

    /// A single key of the voicing; beyond the last it goes on an octave higher, if there is room.
    int broken(std::size_t index, std::span<const KeyRange> avoid) const {
        const int key = keys_[index % keys_.size()];
        const int raised = key + 12 * static_cast<int>(index / keys_.size());
        return raised <= part_.instrument().highest && !is_in_any(avoid, raised) ? raised : key;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    const bool held_, strummed_;
    const u64 sixteenth_;
    SoundingKeys learner_;
    f32 centre_shift_;
    std::size_t voiced_ = ~std::size_t{0}; // the chord that `keys_` play
    std::vector<u8> keys_;
};

} // namespace

void play_chords(const LanePart& part) {
    ChordPlayer player(part);
    for (const LaneHit& hit : part.hits) player.play(hit);
}

} // namespace zorv::band

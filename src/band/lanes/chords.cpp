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
        : part_(part), plan_(part.plan), instrument_(part.instrument()),
          held_(part.lane.kind == LaneKind::Pad),
          strummed_(part.lane.voicing == Voicing::Gtr ||
                    std::ranges::find(plucked, instrument_.name) != std::end(plucked)),
          sixteenth_(part.plan.request.ppqn / 4), chords_(voice_all()), strokes_(plan_.request.player_notes),
          taken_(plan_.request.player_notes, plan_.long_notes) {}

    /// Once for each chord that the hit lasts into.
    void play(const LaneHit& hit) {
        const u64 hit_end = hit.start + hit.length;
        for (u64 tick = hit.start; tick == hit.start || tick + sixteenth_ <= hit_end;) {
            chord_ = plan_.chord_at(tick);
            const u64 end = std::max(std::min(hit_end, plan_.chord_end(chord_)), tick + 1);
            if (!keys().empty()) strike(hit, tick, end - tick);
            tick = end;
        }
    }

private:
    /// The keys of every chord, also those of other sections: no hand leaps because another groove begins.
    std::vector<std::vector<u8>> voice_all() const {
        // Players of one register spread out a little.
        const f64 draw = plan_.chance(Draw::ChordHeight, instrument_.program);
        const f32 centre_shift = static_cast<f32>(1.5 + (draw - 0.5) * 8);
        std::vector<VoicingRequest> requests;
        for (std::size_t i = 0; i < plan_.chords.size(); ++i)
            requests.push_back({plan_.chords[i], part_.lane.voicing, part_.lane.reg, instrument_,
                                part_.kept_free(i), plan_.taken_keys[i], centre_shift});
        return voice_chords(requests);
    }

    const std::vector<u8>& keys() const { return chords_[chord_]; }
    bool is_among(int key) const { return is_in_any(part_.kept_free(chord_), key); }

    void strike(const LaneHit& hit, u64 tick, u64 length) {
        const char symbol = hit.symbol;
        const bool ghost = symbol == 'g', up = symbol == 'u';
        f32 velocity = symbol == 'X' ? 104 : ghost ? 44 : 84;
        if (hit.beat == 0) velocity *= 1.04f;
        if (up) velocity *= 0.86f;
        if (std::ranges::any_of(keys(), [&](int key) { return is_among(key); })) velocity *= 0.75f;
        const f32 weight = (hit.on_beat ? 2.6f : 1.6f) - (ghost ? 1.5f : 0) + (held_ ? 50 : 0);
        const u64 duration = held_           ? length
                             : symbol == 's' ? std::min(sixteenth_, length)
                                             : length * 94 / 100;

        std::bitset<128> taken = taken_.during(tick, tick + duration);
        if (symbol >= '1' && symbol <= '8') {
            taken |= keys_clashing(strokes_.during(tick, tick + 1));
            if (const auto key = broken(static_cast<std::size_t>(symbol - '1'), taken)) {
                last_ = *key;
                part_.add(tick, duration, last_, velocity, weight);
            }
            return;
        }
        std::vector<u8> left = keys();
        std::erase_if(left, [&](u8 key) { return taken[key]; });
        // Up strokes reach the upper strings only, the highest first.
        const std::size_t count = left.size(), strings = up ? std::min<std::size_t>(count, 3) : count;
        for (std::size_t i = 0; i < strings; ++i)
            part_.add(tick, duration, left[up ? count - 1 - i : i], velocity, weight,
                      strummed_ ? strum_ms * static_cast<f64>(i) : 0);
    }

    /// A single key of the chord; beyond the last it goes on an octave higher. A broken chord moves on: where
    /// a key is taken the nearest other tone stands in, but not the one before; there may be none.
    std::optional<u8> broken(std::size_t index, const std::bitset<128>& taken) {
        constexpr int octave = 12, unlike = 24, among = 30;
        const u8 key = keys()[index % keys().size()];
        const std::size_t raised = key + 12 * (index / keys().size());
        const int wanted = raised > instrument_.highest ? key : static_cast<int>(raised);
        const bool is_same = std::exchange(last_index_, index) == index;
        const bool is_amid = std::ranges::any_of(keys(), [&](int own) { return is_among(own); });
        const auto cost = [&](int other) {
            const int step = last_ > 0 ? std::abs(other - last_) : 0;
            const bool stands_out = step > octave || (step == 0 && last_ > 0 && !is_same);
            return 2 * std::abs(other - wanted) + step + (stands_out ? unlike : 0) +
                   (is_among(other) && !is_amid ? among : 0);
        };
        std::optional<u8> best;
        for (u8 other = instrument_.lowest; other <= instrument_.highest; ++other)
            if (is_chord_tone(other, plan_.chords[chord_]) && !taken[other] &&
                (!best || cost(other) < cost(*best)))
                best = other;
        return best;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    const BandInstrument instrument_;
    const bool held_, strummed_;
    const u64 sixteenth_;
    const std::vector<std::vector<u8>> chords_; // the keys of each
    SoundingKeys strokes_;                      // of the learner
    TakenKeys taken_;

    std::size_t chord_ = 0; // that is being played
    u8 last_ = 0;           // of a broken chord, as is the place in the chord
    std::size_t last_index_ = 0;
};

} // namespace

void play_chords(const LanePart& part) {
    ChordPlayer player(part);
    for (const LaneHit& hit : part.hits) player.play(hit);
}

} // namespace zorv::band

// Chords in all forms: struck, strummed, broken into single notes, and held by pads.

#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/steps.hpp"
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
          is_bare_(part.lane.voicing == Voicing::Pow || part.lane.voicing == Voicing::Oct),
          sixteenth_(part.plan.request.ppqn / 4), long_notes_(part.plan.long_notes),
          all_notes_(part.plan.request.player_notes), strokes_(part.plan.request.player_notes) {
        const auto [ordinal, hits] = through_all_grooves();
        // Lanes of one register spread out a little.
        const f64 draw = plan_.chance(Draw::ChordHeight, ordinal);
        centre_shift_ = static_cast<f32>(static_cast<f64>(ordinal % 3) * 1.5 + (draw - 0.5) * 5);
        places_ = places(hits);
    }

    /// Once for each chord that the hit lasts into.
    void play(const LaneHit& hit) {
        const u64 hit_end = hit.start + hit.length;
        for (u64 tick = hit.start; tick == hit.start || tick + sixteenth_ <= hit_end;) {
            const std::size_t chord = plan_.chord_at(tick);
            if (!voice(chord)) return;
            const u64 end = std::max(std::min(hit_end, plan_.chord_end(chord)), tick + 1);
            strike(hit, tick, end - tick);
            tick = end;
        }
    }

private:
    VoicingRequest wish(std::size_t chord, std::span<const u8> previous, std::span<const KeyRange> avoid,
                        const std::bitset<128>& rough) const {
        return {plan_.chords[chord],
                part_.lane.voicing,
                part_.lane.reg,
                instrument_,
                previous,
                avoid,
                centre_shift_,
                rough};
    }

    bool voice(std::size_t chord) {
        if (chord == voiced_) return true;
        const VoicedChord& found = places_[chord];
        if (found.keys.empty()) return false;
        is_among_ = found.is_among;
        avoid_ = is_among_ ? std::span<const KeyRange>{} : part_.kept_free(chord);
        keys_ = found.keys;
        chord_ = found.whole;
        voiced_ = chord;
        return true;
    }

    struct PlayerHits {
        u64 ordinal{}; // of the first lane
        std::vector<LaneHit> hits;
    };

    /// What the same player has to play in all grooves: no hand leaps because the next section begins.
    PlayerHits through_all_grooves() const {
        const auto& own = part_.lane;
        PlayerHits player;
        u64 ordinal = 0;
        for (u64 groove = 0; groove < plan_.style.grooves.size(); ++groove)
            for (const Lane& lane : plan_.style.grooves[groove]) {
                ++ordinal;
                if (lane.kind != own.kind || lane.instrument != own.instrument ||
                    lane.voicing != own.voicing || lane.reg != own.reg)
                    continue;
                const std::vector<LaneHit> hits = collect_hits(plan_, groove, lane);
                if (player.hits.empty()) player.ordinal = ordinal;
                player.hits.insert(player.hits.end(), hits.begin(), hits.end());
            }
        std::ranges::stable_sort(player.hits, {}, &LaneHit::start);
        return player;
    }

    /// Where to play each chord that the player comes by.
    std::vector<VoicedChord> places(const std::vector<LaneHit>& hits) const {
        std::vector<VoicingRequest> requests;
        std::vector<std::size_t> chords;
        for (const LaneHit& hit : hits)
            for (std::size_t chord = plan_.chord_at(hit.start);
                 chord < plan_.chords.size() &&
                 (chord == plan_.chord_at(hit.start) || plan_.chords[chord].tick < hit.start + hit.length);
                 ++chord) {
                if (!chords.empty() && chord <= chords.back()) continue;
                chords.push_back(chord);
                requests.push_back(wish(chord, {}, part_.kept_free(chord), plan_.rough_keys[chord]));
            }
        std::vector<VoicedChord> places(plan_.chords.size());
        std::vector<VoicedChord> found = voice_chords(requests);
        for (std::size_t i = 0; i < chords.size(); ++i) places[chords[i]] = std::move(found[i]);
        return places;
    }

    void strike(const LaneHit& hit, u64 tick, u64 length) {
        const char symbol = hit.symbol;
        const bool ghost = symbol == 'g', up = symbol == 'u';
        f32 velocity = symbol == 'X' ? 104 : ghost ? 44 : 84;
        if (hit.beat == 0) velocity *= 1.04f;
        if (up) velocity *= 0.86f;
        if (is_among_) velocity *= 0.75f;
        const f32 weight = (hit.on_beat ? 2.6f : 1.6f) - (ghost ? 1.5f : 0) + (held_ ? 50 : 0);
        const u64 duration = held_           ? length
                             : symbol == 's' ? std::min(sixteenth_, length)
                                             : length * 94 / 100;

        std::bitset<128> taken = taken_keys(tick, tick + duration);
        if (symbol >= '1' && symbol <= '8') {
            const auto& struck = strokes_.during(tick, tick + 1);
            for (int key = 0; key < 128; ++key)
                if (clashes_with(key, struck)) taken.set(static_cast<std::size_t>(key));
            last_ = broken(static_cast<std::size_t>(symbol - '1'), taken);
            part_.add(tick, duration, last_, velocity, weight);
            return;
        }
        const std::vector<u8> keys = struck(taken);
        // Up strokes reach the upper strings only, the highest first.
        const std::size_t count = keys.size(), strings = up ? std::min<std::size_t>(count, 3) : count;
        for (std::size_t i = 0; i < strings; ++i)
            part_.add(tick, duration, keys[up ? count - 1 - i : i], velocity, weight,
                      strummed_ ? strum_ms * static_cast<f64>(i) : 0);
    }

    /// What would rub against the learner's long notes. Among their keys, also those that they play.
    std::bitset<128> taken_keys(u64 start, u64 end) {
        std::bitset<128> taken = keys_rubbing(long_notes_.during(start, end));
        const auto& played = all_notes_.during(start, end);
        for (std::size_t key = 0; is_among_ && key < taken.size(); ++key)
            if (played[key] > 0) taken.set(key);
        return taken;
    }

    /// The chord without the keys that are taken. Should one alone be left, two others may be free.
    std::vector<u8> struck(const std::bitset<128>& taken) const {
        const auto is_taken = [&](u8 key) { return taken[key]; };
        std::vector<u8> keys = keys_;
        std::erase_if(keys, is_taken);
        const bool is_enough = keys.size() >= std::min<std::size_t>(keys_.size(), is_bare_ ? 1 : 2);
        if (is_enough && (is_bare_ || keys.size() == keys_.size() || !is_torn(keys))) return keys;
        auto pair = is_bare_ ? std::vector<u8>{} : voice_pair(wish(voiced_, keys_, avoid_, taken));
        if (!pair.empty() && std::ranges::none_of(pair, is_taken)) return pair;
        return keys.empty() ? std::vector<u8>{instead_of(keys_.back(), taken)} : keys;
    }

    /// A single key of the chord; beyond the last it goes on an octave higher, if there is room. A broken
    /// chord moves on: where a key is taken, another stands in, but not the one before.
    u8 broken(std::size_t index, const std::bitset<128>& taken) {
        const std::size_t key = chord_[index % chord_.size()], raised = key + 12 * (index / chord_.size());
        const bool is_same = std::exchange(last_index_, index) == index;
        for (const std::size_t wanted : {raised, key})
            if (wanted <= instrument_.highest && (is_same || wanted != last_) && !taken[wanted] &&
                !is_in_any(avoid_, static_cast<int>(wanted)))
                return static_cast<u8>(wanted);
        return instead_of(static_cast<int>(raised), taken);
    }

    /// The nearest tone of the chord that is free.
    u8 instead_of(int key, const std::bitset<128>& taken) const {
        u8 best = chord_.back();
        int least = 1000;
        for (u8 other = instrument_.lowest; other <= instrument_.highest; ++other) {
            if (!is_chord_tone(other, plan_.chords[voiced_]) || taken[other]) continue;
            const int leap = last_ > 0 ? std::abs(other - last_) : 0;
            const int cost = std::abs(other - key) + leap + (other == last_ ? 24 : 0) +
                             (is_in_any(avoid_, other) ? 40 : 0);
            if (cost >= least) continue;
            best = other;
            least = cost;
        }
        return best;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    const BandInstrument instrument_;
    const bool held_, strummed_, is_bare_; // bare: with neither third nor seventh
    const u64 sixteenth_;
    SoundingKeys long_notes_, all_notes_, strokes_; // of the learner
    f32 centre_shift_;
    std::vector<VoicedChord> places_; // of each chord

    std::size_t voiced_ = ~std::size_t{0}; // the chord that these are for:
    std::vector<u8> chord_, keys_;         // whole, and what there is room for
    std::span<const KeyRange> avoid_;
    bool is_among_ = false;

    u8 last_ = 0; // of a broken chord, as is the place in the chord
    std::size_t last_index_ = 0;
};

} // namespace

void play_chords(const LanePart& part) {
    ChordPlayer player(part);
    for (const LaneHit& hit : part.hits) player.play(hit);
}

} // namespace zorv::band

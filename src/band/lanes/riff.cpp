// Melodies in scale degrees over the chords: riffs, and fills for the learner's rests.

#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"
#include "base/enum_table.hpp"
#include "base/numbers.hpp"

#include <algorithm>
#include <cstdlib>

namespace zorv::band {

namespace {

constexpr f32 first_anchors[] = {48, 59, 73}, later_anchors[] = {51, 62, 76}; // low, mid, high

constexpr EnumTable<Register, int> lowest_keys{{39, 50, 64}};

class RiffPlayer {
public:
    explicit RiffPlayer(const LanePart& part)
        : part_(part), plan_(part.plan), learner_(part.plan.long_notes) {}

    void play(const LaneHit& hit) {
        if (!has_room(hit)) return;
        const std::size_t chord = plan_.chord_at(hit.start);
        if (chord != anchored_) set_anchor(chord);
        const u64 length = std::min(hit.length, plan_.chord_end(chord) - hit.start);
        const auto key = place(key_for(hit, plan_.chords[chord]), part_.kept_free(chord),
                               keys_rubbing(learner_.during(hit.start, hit.start + length)));
        const bool goes_on = hit.start < previous_start_ + 2 * u64{plan_.request.ppqn};
        if (!key || (goes_on && std::abs(*key - previous_key_.value_or(*key)) > 12)) return;
        const f32 weight = (hit.on_beat ? 2.4f : 1.8f) - (key == previous_key_ ? 0.6f : 0);
        part_.add(hit.start, length * 92 / 100, *key, hit.on_beat ? 86 : 78, weight);
        previous_key_ = key;
        previous_start_ = hit.start;
    }

private:
    /// The learner goes first: a riff leaves their strokes alone, a fill also what they still hold.
    bool has_room(const LaneHit& hit) const {
        const auto& notes = plan_.request.player_notes;
        const bool fills = part_.lane.kind == LaneKind::Fill;
        if (notes.empty()) return !fills || plan_.bars[hit.bar].bar_in_section % 4 == 3;
        const u64 quarter = plan_.request.ppqn;
        const u64 until = hit.start + std::min(quarter, hit.length);
        const auto first_from = [&](u64 before) {
            return std::ranges::lower_bound(notes, hit.start - std::min(before, hit.start), {},
                                            &PlayerNote::tick);
        };
        const auto next = first_from(quarter / 8);
        if (next != notes.end() && next->tick < until) return false;
        if (!fills) return true;
        return std::none_of(first_from(2 * quarter), next, [&](const PlayerNote& note) {
            return add_saturating(note.tick, note.duration) > hit.start + quarter / 16;
        });
    }

    void set_anchor(std::size_t chord) {
        BandInstrument instrument = part_.instrument();
        instrument.highest = std::min<u8>(instrument.highest, 108);
        const auto reg = static_cast<u8>(part_.lane.reg);
        const f32 target =
            anchored_ ? (static_cast<f32>(anchor_) + later_anchors[reg] - 3) / 2 : first_anchors[reg];
        anchor_ = pick_key(plan_.chords[chord].root, target, instrument, {});
        anchored_ = chord;
    }

    int key_for(const LaneHit& hit, const BandChord& chord) const {
        const auto interval = [&](u8 degree) { return int{chord_degree_interval(chord, degree, plan_.key)}; };
        u8 degree = static_cast<u8>(hit.symbol - '0');
        // The same riff turns differently now and then.
        if (!hit.on_beat && (degree == 3 || degree == 5) &&
            plan_.chance(Draw::RiffTurn, part_.ordinal, hit.start) < 0.25)
            degree = 8 - degree;
        const int key = anchor_ + (degree == 9 ? 12 + interval(2) : interval(degree));
        const bool strong = hit.on_beat && hit.beat % 2 == 0;
        return strong && !is_chord_tone(key, chord) ? anchor_ + interval(5) : key;
    }

    /// In the octave that the learner leaves free, near the note before, but within the lane's register.
    std::optional<int> place(int key, std::span<const KeyRange> avoid,
                             const std::bitset<128>& rubbing) const {
        const int from = lowest_keys[part_.lane.reg], to = from + 3 * 12;
        const int lowest = std::max<int>(part_.instrument().lowest, from);
        const int highest = std::min<int>(part_.instrument().highest, to);
        std::optional<int> best;
        int least = 1000;
        for (const int octaves : {0, 12, -12, 24, -24}) {
            const int moved = key + octaves;
            if (moved < lowest || moved > highest || is_in_any(avoid, moved) ||
                rubbing[static_cast<std::size_t>(moved)])
                continue;
            const int cost = std::abs(octaves) + 2 * std::abs(moved - previous_key_.value_or(moved));
            if (cost >= least) continue;
            best = moved;
            least = cost;
        }
        return best;
    }

    const LanePart& part_;
    const BandPlan& plan_;
    SoundingKeys learner_;
    std::optional<std::size_t> anchored_; // the chord that `anchor_` is the root of
    int anchor_ = 0;
    std::optional<int> previous_key_;
    u64 previous_start_ = 0;
};

void play_all(const LanePart& part) {
    RiffPlayer player(part);
    for (const LaneHit& hit : part.hits) player.play(hit);
}

/// In some takes a second instrument answers the first: it plays every other section.
const BandInstrument* second_voice(const LanePart& part) {
    const BandPlan& plan = part.plan;
    const auto& channels = part.ensemble.channels;
    const auto pitched = std::ranges::count_if(
        channels, [](const BandChannel& c) { return c.family != ChannelFamily::Drums; });
    if (plan.request.seed == 0 || static_cast<std::size_t>(pitched) >= plan.request.channels.size())
        return {};

    const BandInstrument* written = plan.written.grooves[part.groove][part.index].instrument;
    const auto rule = std::ranges::find(plan.written.stand_ins, written, &StandInRule::instrument);
    if (rule == plan.written.stand_ins.end() || rule->stand_ins.empty()) return {};
    const auto is_used = [&](const BandInstrument* instrument) {
        return std::ranges::any_of(plan.style.grooves, [&](const Groove& groove) {
            return std::ranges::find(groove, instrument, &Lane::instrument) != groove.end();
        });
    };
    std::vector<const BandInstrument*> candidates = {written};
    std::ranges::remove_copy_if(rule->stand_ins, std::back_inserter(candidates), is_used);
    return candidates[plan.chance.pick(candidates.size(), Draw::SecondVoice, part.index, part.groove)];
}

} // namespace

void play_riff(const LanePart& part) {
    const auto is_odd = [&](const LaneHit& hit) { return part.plan.bars[hit.bar].section % 2 == 1; };
    const auto odd = static_cast<std::size_t>(std::ranges::count_if(part.hits, is_odd));
    const BandInstrument* second = odd > 0 && odd < part.hits.size() ? second_voice(part) : nullptr;
    if (!second) return play_all(part);

    LanePart own = part;
    std::erase_if(own.hits, is_odd);
    play_all(own);

    Lane lane = part.lane;
    lane.instrument = second;
    LanePart answer{part.ensemble,
                    part.plan,
                    lane,
                    part.groove,
                    part.index,
                    part.ordinal,
                    part.ensemble.channel_for_lane(lane),
                    {}};
    std::ranges::copy_if(part.hits, std::back_inserter(answer.hits), is_odd);
    play_all(answer);
}

} // namespace zorv::band

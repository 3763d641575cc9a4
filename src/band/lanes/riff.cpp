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

// Where the root under a riff is sought: the first row for the first chord, the second, mixed with
// the previous anchor, for later ones.
constexpr f32 first_anchors[] = {48, 59, 73}, later_anchors[] = {51, 62, 76}; // low, mid, high

// The lane may use three octaves from here, as far as the instrument has them: 50 to 86, for
// example.
constexpr EnumTable<Register, int> lowest_keys{{39, 50, 64}};

/// Where the learner says something. A chord that they strike again only accompanies, and may be played over.
std::vector<u64> telling_strokes(const std::vector<PlayerNote>& notes) {
    std::vector<u64> strokes;
    std::bitset<128> chord;
    for (auto note = notes.begin(); note != notes.end();) {
        const u64 tick = note->tick;
        std::bitset<128> keys;
        // Notes of one tick are gathered into one stroke, which needs the notes in order of their
        // ticks.
        for (; note != notes.end() && note->tick == tick; ++note) keys.set(note->key & 127);
        // Part of the remembered chord counts as known too: after C-E-G, a stroke of E-G is left
        // out, while C-E-G-B is new and replaces it. Single notes are always listed and do not
        // make the chord forgotten.
        const bool is_chord = keys.count() > 1, is_known = (keys & ~chord).none();
        if (!is_chord || !is_known) strokes.push_back(tick);
        if (is_chord && !is_known) chord = keys;
    }
    return strokes;
}

// Hits pass through in order of time: play() cuts them into figures, play_figure() cuts those at
// chord changes, and play_tones() picks an octave for each piece and adds its notes. The anchor
// and the previous key carry over from one figure to the next, so one player must see all hits of
// a voice.
class RiffPlayer {
public:
    explicit RiffPlayer(const LanePart& part)
        : part_(part), plan_(part.plan), strokes_(telling_strokes(plan_.request.player_notes)),
          learner_(part.plan.long_notes) {}

    /// Figures stay whole or fall silent: a single note left of one would sound like a mistake.
    void play(std::span<const LaneHit> hits) {
        // Hits belong together when they start at most two quarters apart, however long they
        // sound.
        const auto belong = [&](const LaneHit& a, const LaneHit& b) {
            return b.start <= a.start + 2 * u64{plan_.request.ppqn};
        };
        for (std::size_t i = 0; i < hits.size();) {
            if (!has_room(hits[i])) {
                ++i;
                continue;
            }
            std::size_t end = i + 1;
            while (end < hits.size() && belong(hits[end - 1], hits[end]) && has_room(hits[end])) ++end;
            // A figure is torn when a neighbour that belongs to it had no room. If only one note
            // is left of it, that is dropped unless it lasts two quarters or longer.
            const bool is_torn = (i > 0 && belong(hits[i - 1], hits[i])) ||
                                 (end < hits.size() && belong(hits[end - 1], hits[end]));
            if (end - i > 1 || !is_torn || hits[i].length >= 2 * u64{plan_.request.ppqn})
                play_figure(hits.subspan(i, end - i));
            i = end;
        }
    }

private:
    struct Tone {
        const LaneHit* hit;
        u64 length;
        int key;
        std::bitset<128> rubbing;
    };

    /// The part over each chord keeps its shape, in whichever octave it fits.
    void play_figure(std::span<const LaneHit> hits) {
        std::vector<Tone> tones;
        for (const LaneHit& hit : hits) {
            const std::size_t chord = plan_.chord_at(hit.start);
            // The old chord's tones have to be played before the anchor moves, since play_tones()
            // looks up the keys to keep free by the anchored chord. The first hit always gets
            // here, as nothing is anchored yet.
            if (chord != anchored_) {
                play_tones(tones);
                tones.clear();
                set_anchor(chord);
            }
            // A note does not ring on into the next chord.
            const u64 length = std::min(hit.length, plan_.chord_end(chord) - hit.start);
            tones.push_back({&hit, length, key_for(hit, plan_.chords[chord]),
                             keys_rubbing(learner_.during(hit.start, hit.start + length))});
        }
        play_tones(tones);
    }

    void play_tones(const std::vector<Tone>& tones) {
        if (tones.empty()) return;
        // The range is tested first, so the bitset is never asked for a key outside it.
        const auto fits = [&](const Tone& tone, int octaves) {
            const int key = tone.key + octaves;
            return key >= lowest_ && key <= highest_ && !tone.rubbing[static_cast<std::size_t>(key)] &&
                   !is_in_any(part_.kept_free(*anchored_), key);
        };
        // Within four quarters of the last note's start the line still goes on, and may not leap
        // more than an octave.
        const bool goes_on = tones.front().hit->start < previous_start_ + 4 * u64{plan_.request.ppqn};
        std::optional<int> best;
        int least = 1000;
        for (const int octaves : {0, 12, -12, 24, -24}) {
            const auto fitting =
                std::ranges::count_if(tones, [&](auto& tone) { return fits(tone, octaves); });
            // Before anything has sounded, the leap is just the octave shift itself.
            const int leap =
                std::abs(tones.front().key + octaves - previous_key_.value_or(tones.front().key));
            // At least two thirds of the tones must fit: two of three, three of four, but both of
            // two.
            if (3 * fitting < 2 * std::ssize(tones) || (goes_on && leap > 12)) continue;
            // With 60 played last, a piece starting on 55 with one unfit tone costs 0 + 10 + 12 =
            // 22. An octave higher, with all fitting, it costs 12 + 14 = 26, so it stays. On a tie
            // the earlier shift in the list wins.
            const int cost =
                std::abs(octaves) + 2 * leap + 12 * static_cast<int>(std::ssize(tones) - fitting);
            if (cost >= least) continue;
            best = octaves;
            least = cost;
        }
        if (!best) return;
        for (const Tone& tone : tones) {
            // The few tones that do not fit are left out; the others keep their places in the
            // shape.
            if (!fits(tone, *best)) continue;
            const int key = tone.key + *best;
            const LaneHit& hit = *tone.hit;
            const f32 weight = (hit.on_beat ? 2.4f : 1.8f) - (key == previous_key_ ? 0.6f : 0);
            // A little air before the next note: 480 ticks become 441.
            part_.add(hit.start, tone.length * 92 / 100, key, hit.on_beat ? 86 : 78, weight);
            previous_key_ = key;
            previous_start_ = hit.start;
        }
    }

    /// The learner goes first: a riff leaves their strokes alone, a fill also what they still hold.
    bool has_room(const LaneHit& hit) const {
        const auto& notes = plan_.request.player_notes;
        const bool fills = part_.lane.kind == LaneKind::Fill;
        // With no learner to listen to, fills come only in the last bar of every four in a
        // section.
        if (notes.empty()) return !fills || plan_.bars[hit.bar].bar_in_section % 4 == 3;
        const u64 quarter = plan_.request.ppqn;
        const u64 until = hit.start + std::min(quarter, hit.length);
        // At 480 ticks to the quarter, a hit at 960 that lasts 720 is blocked by strokes from 900
        // up to, but not including, 1440. The inner minimum keeps the unsigned subtraction from
        // wrapping near tick 0.
        const auto next = std::ranges::lower_bound(strokes_, hit.start - std::min(quarter / 8, hit.start));
        if (next != strokes_.end() && *next < until) return false;
        if (!fills) return true;
        // Here all notes count, also the chords struck again that telling_strokes() leaves out.
        const auto first = std::ranges::lower_bound(notes, hit.start - std::min(2 * quarter, hit.start), {},
                                                    &PlayerNote::tick);
        const auto last = std::ranges::lower_bound(notes, until, {}, &PlayerNote::tick);
        return std::none_of(first, last, [&](const PlayerNote& note) {
            // A note may overlap the fill's start by a sixteenth of a quarter, 30 ticks of 480.
            // The sum saturates, so that a huge duration cannot wrap round and seem to have ended.
            return add_saturating(note.tick, note.duration) > hit.start + quarter / 16;
        });
    }

    void set_anchor(std::size_t chord) {
        BandInstrument instrument = part_.instrument();
        instrument.highest = std::min<u8>(instrument.highest, 108);
        const auto reg = static_cast<u8>(part_.lane.reg);
        // Halfway between the last anchor and the register's home, which keeps the roots from
        // drifting off: after an anchor of 65 in the middle register the target is (65 + 62 - 3) /
        // 2 = 62.
        const f32 target =
            anchored_ ? (static_cast<f32>(anchor_) + later_anchors[reg] - 3) / 2 : first_anchors[reg];
        // No keys are kept free here; play_tones() sees to that when it shifts the octave.
        anchor_ = pick_key(plan_.chords[chord].root, target, instrument, {});
        anchored_ = chord;
    }

    int key_for(const LaneHit& hit, const BandChord& chord) const {
        const auto interval = [&](u8 degree) { return int{line_interval(chord, degree, plan_.key)}; };
        // Hits of a riff carry the scale degree as a digit.
        u8 degree = static_cast<u8>(hit.symbol - '0');
        // The same riff turns differently now and then.
        if (!hit.on_beat && (degree == 3 || degree == 5) &&
            plan_.chance(Draw::RiffTurn, part_.ordinal, hit.start) < 0.25)
            degree = 8 - degree;
        // Degree 9 is the second an octave up: 14 semitones where the second is 2.
        const int key = anchor_ + (degree == 9 ? 12 + interval(2) : interval(degree));
        // Beats count from 0, so the even ones are strong. There a tone foreign to the chord gives
        // way to the fifth degree.
        const bool strong = hit.on_beat && hit.beat % 2 == 0;
        return strong && !is_chord_tone(key, chord) ? anchor_ + interval(5) : key;
    }

    // The order matters: the strokes and the key range below are initialised from these
    // references.
    const LanePart& part_;
    const BandPlan& plan_;
    const std::vector<u64> strokes_; // of the learner
    SoundingKeys learner_;
    const int lowest_ = std::max<int>(part_.instrument().lowest, lowest_keys[part_.lane.reg]);
    const int highest_ = std::min<int>(part_.instrument().highest, lowest_keys[part_.lane.reg] + 3 * 12);
    std::optional<std::size_t> anchored_; // the chord that `anchor_` is the root of
    int anchor_ = 0;
    std::optional<int> previous_key_;
    u64 previous_start_ = 0;
};

// Each call starts a fresh player, so two voices share neither anchor nor previous key.
void play_all(const LanePart& part) { RiffPlayer(part).play(part.hits); }

/// In some takes a second instrument answers the first: it plays every other section.
const BandInstrument* second_voice(const LanePart& part) {
    const BandPlan& plan = part.plan;
    const auto& channels = part.ensemble.channels;
    // A second voice needs a channel of its own, so one of the requested ones must still be free
    // of pitched parts.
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
    // The written instrument enters without the check for use, so there is always something to
    // pick from.
    std::vector<const BandInstrument*> candidates = {written};
    std::ranges::remove_copy_if(rule->stand_ins, std::back_inserter(candidates), is_used);
    return candidates[plan.chance.pick(candidates.size(), Draw::SecondVoice, part.index, part.groove)];
}

} // namespace

void play_riff(const LanePart& part) {
    const auto is_odd = [&](const LaneHit& hit) { return part.plan.bars[hit.bar].section % 2 == 1; };
    const auto odd = static_cast<std::size_t>(std::ranges::count_if(part.hits, is_odd));
    // Both kinds of section must have hits, or there would be nobody to answer.
    const BandInstrument* second = odd > 0 && odd < part.hits.size() ? second_voice(part) : nullptr;
    if (!second) return play_all(part);

    LanePart own = part;
    std::erase_if(own.hits, is_odd);
    play_all(own);

    Lane lane = part.lane;
    lane.instrument = second;
    // Only instrument and channel differ; the ordinal stays, so the notes of both voices count as
    // one lane's.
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

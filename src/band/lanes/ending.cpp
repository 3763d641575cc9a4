// The last bar: everybody lands together, each in their own way.

#include "band/chords.hpp"
#include "band/lanes/lanes.hpp"
#include "band/sounding_keys.hpp"
#include "band/voicing.hpp"

#include <algorithm>
#include <cstdlib>

namespace zorv::band {

namespace {

constexpr u8 ending_drums[] = {28, 29, 31, 32, 33, 34, 35, 36, 37, 39, 41, 51, 54, 63, 64, 76, 84, 85};
constexpr u8 button_drums[] = {38, 40, 46, 75}; // these only when it ends short

bool has(std::span<const u8> keys, u8 key) { return std::ranges::find(keys, key) != keys.end(); }

class EndingPlayer {
public:
    EndingPlayer(const LanePart& part, const PlanBar& bar, u64 start)
        : part_(part), bar_(bar), start_(start), ending_(part.plan.style.ending),
          velocity_(ending_ == Ending::Button ? 98
                    : ending_ == Ending::Fade ? 66
                                              : 92) {}

    void play() {
        if (part_.lane.kind == LaneKind::Drum) return play_drum();
        chord_ = part_.plan.chord_at(start_);
        const u64 longest = ending_ == Ending::Button ? bar_.beats.front().length / 3 : bar_.length();
        held_ =
            std::max<u64>(std::min(std::min(bar_.end, part_.plan.chord_end(chord_)) - start_, longest), 1);
        taken_ =
            TakenKeys(part_.plan.request.player_notes, part_.plan.long_notes).during(start_, start_ + held_);
        // An ending is held for long, and rubs against short notes as well.
        SoundingKeys learner(part_.plan.request.player_notes);
        taken_ |= keys_clashing(learner.during(start_, start_ + held_));
        switch (part_.lane.kind) {
        case LaneKind::Bass: return play_bass();
        case LaneKind::Chords:
        case LaneKind::Pad: return play_chord();
        case LaneKind::Drone:
        case LaneKind::Guide: return play_line();
        default: return; // riffs and fills have said what they had to say
        }
    }

private:
    void play_drum() {
        const u8 key = part_.lane.drum_key;
        if (has(ending_drums, key) || (ending_ == Ending::Button && has(button_drums, key)))
            part_.add(start_, bar_.length() / 2, key, velocity_, 9);
    }

    void play_bass() {
        const u8 key = pick(chord().sounding_bass(), 38);
        const bool has_bar = start_ == bar_.start && part_.plan.chord_end(chord_) >= bar_.end;
        if (ending_ != Ending::Tag || bar_.beats.size() < 3 || !has_bar)
            return part_.add(start_, held_, key, velocity_, 100);
        const int fifth = key < part_.instrument().lowest + 5 ? key + 7 : key - 5;
        const PlanBeat &one = bar_.beats[0], &two = bar_.beats[1], &three = bar_.beats[2];
        // The end of the piece is as loud in every style, whatever the lane's volume.
        const auto add = [&](u64 tick, u64 length, int note, f32 velocity, f32 weight) {
            part_.ensemble.notes.push_back({part_.ordinal, part_.channel_index, tick,
                                            std::max<u64>(length, 1), 0, velocity, weight,
                                            static_cast<u8>(note)});
        };
        add(one.tick, one.length * 9 / 10, key, velocity_, 100);
        add(two.tick, two.length * 9 / 10, is_chord_tone(fifth, chord()) ? fifth : key, velocity_ * 0.95f, 9);
        add(three.tick, bar_.end - three.tick, key, velocity_, 100);
    }

    void play_chord() {
        const VoicingRequest request{chord(), part_.lane.voicing, part_.lane.reg, part_.instrument(), hands(),
                                     taken_};
        std::vector<u8> keys = voice_chords({&request, 1}, last_chord()).front();
        std::erase_if(keys, [&](u8 key) { return taken_[key]; });
        if (keys.empty()) return play_line();
        for (const u8 key : keys) part_.add(start_, held_, key, velocity_ * 0.9f, 60);
    }

    /// The nearest tone of the chord; none rather than a leap. A drone, which may lie below all others, has
    /// to settle on its bass.
    void play_line() {
        constexpr int leap = 13;
        const std::vector<u8> last = last_keys();
        const BandInstrument instrument = part_.instrument();
        const int from = last.empty() ? fold(65, instrument) : last.front();
        std::optional<int> best;
        const auto cost = [&](int key) { return std::abs(key - from) + (is_in_any(hands(), key) ? 7 : 0); };
        const auto fits = [&](int key) {
            if (!last.empty() && std::abs(key - from) >= leap) return false;
            return part_.lane.kind == LaneKind::Drone ? key % 12 == chord().sounding_bass()
                                                      : is_chord_tone(key, chord());
        };
        for (int key = instrument.lowest; key <= instrument.highest; ++key)
            if (fits(key) && !taken_[static_cast<std::size_t>(key)] && (!best || cost(key) < cost(*best)))
                best = key;
        if (best) part_.add(start_, held_, *best, 72, 20);
    }

    std::span<const KeyRange> hands() const { return part_.kept_free(chord_); }
    const BandChord& chord() const { return part_.plan.chords[chord_]; }

    /// Near the lane's last note.
    u8 pick(u8 pitch_class, u8 otherwise) const {
        const std::vector<u8> last = last_keys();
        return pick_key(pitch_class, last.empty() ? otherwise : last.front(), part_.instrument(),
                        part_.kept_free(chord_));
    }

    /// Of the lane's last stroke.
    std::vector<u8> last_keys() const {
        std::vector<u8> keys;
        u64 tick = 0;
        const auto& notes = part_.ensemble.notes;
        for (auto note = notes.rbegin(); note != notes.rend() && note->group == part_.ordinal; ++note) {
            if (note->tick < tick) continue;
            if (note->tick > tick) keys.clear();
            tick = note->tick;
            keys.push_back(note->key);
        }
        std::ranges::sort(keys);
        return keys;
    }

    /// All keys of the lane's last chord, which may have been a broken one.
    std::vector<u8> last_chord() const {
        std::vector<u8> keys;
        const auto& notes = part_.ensemble.notes;
        u64 from = 0;
        for (auto note = notes.rbegin(); note != notes.rend() && note->group == part_.ordinal; ++note) {
            if (keys.empty()) from = part_.plan.chords[part_.plan.chord_at(note->tick)].tick;
            if (note->tick < from) break;
            keys.push_back(note->key);
        }
        std::ranges::sort(keys);
        keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
        return keys;
    }

    const LanePart& part_;
    const PlanBar& bar_;
    const u64 start_;
    const Ending ending_;
    const f32 velocity_;
    std::size_t chord_ = 0;
    u64 held_ = 1;
    std::bitset<128> taken_; // by the learner
};

} // namespace

void play_ending(const LanePart& part, const PlanBar& bar) {
    // Nobody has to end alone: all strike again where the chord changes, and, after a short stroke, with the
    // last note of who is still playing.
    std::vector<u64> strokes = {bar.start};
    for (const BandChord& chord : part.plan.chords)
        if (chord.tick > bar.start && chord.tick < bar.end) strokes.push_back(chord.tick);
    const auto& notes = part.plan.request.player_notes;
    const auto next = std::ranges::lower_bound(notes, bar.end, {}, &PlayerNote::tick);
    if (part.plan.style.ending == Ending::Button && next != notes.begin())
        if (const u64 last = std::prev(next)->tick; last >= strokes.back() + bar.beats.front().length / 2)
            strokes.push_back(last);
    for (const u64 stroke : strokes) EndingPlayer(part, bar, stroke).play();
}

} // namespace zorv::band

#include "compose/bass_neck.hpp"

#include <algorithm>

namespace zorv {

namespace {

using enum Skill;

constexpr int frets_under_hand = 5;

PitchPool in_order(PitchPool pool) {
    std::ranges::sort(pool);
    pool.erase(std::ranges::unique(pool).begin(), pool.end());
    return pool;
}

} // namespace

bool BassNeck::can_reach(int pitch) const { return std::ranges::find(pitches, pitch) != pitches.end(); }

std::optional<int> BassNeck::nearest(int pitch_class, int to) const {
    std::optional<int> best;
    for (const int pitch : pitches)
        if (pitch % 12 == pitch_class % 12 && (!best || std::abs(pitch - to) < std::abs(*best - to)))
            best = pitch;
    return best;
}

int BassNeck::approach(const Sketch& sketch, PitchClasses scale, int root, int target, Dice& dice) const {
    const int side = root < target ? -1 : 1;
    const int ways[] = {target + side, target + 2 * side, target - side, target - 2 * side};
    const auto first = [&](auto wanted) {
        const auto found = std::ranges::find_if(ways, [&](int p) { return can_reach(p) && wanted(p); });
        return found == std::end(ways) ? std::nullopt : std::optional(*found);
    };
    const auto any = first([](int) { return true; });
    if (sketch.has(Walking) && dice.chance(0.4)) return any.value_or(root);
    return first([&](int pitch) { return holds(scale, pitch); }).value_or(any.value_or(root));
}

int BassNeck::centre() const { return pitches.empty() ? 36 : pitches.front() + 8; }

std::optional<StringPosition> BassNeck::place_of(int pitch, const GuitarTuning& tuning) const {
    const auto& open = tuning.open_midi;
    for (std::size_t string = 1; hand > 0 && string <= open.size(); ++string)
        if (const int fret = pitch - open[open.size() - string];
            fret >= hand && fret < hand + frets_under_hand)
            return StringPosition{static_cast<u8>(string), static_cast<u8>(fret)};
    return lowest_position(tuning, static_cast<u8>(pitch));
}

BassNeck known_neck(const Sketch& sketch) {
    const int top = !sketch.has(Fretted) ? 0 : sketch.has(HighNeck) ? 14 : sketch.has(Positions) ? 9 : 4;
    const auto& open = sketch.request.tuning.open_midi;
    PitchPool pool;
    for (std::size_t i = 0; i < open.size(); ++i)
        for (int fret = 0; fret <= (i + 1 == open.size() ? top : std::min(top, 4)); ++fret)
            pool.push_back(static_cast<u8>(open[i] + fret));
    return {in_order(std::move(pool)), 0};
}

const BassNeck& BassNecks::at(const Sketch& sketch, u64 tick) const {
    return sketch.phrase_at(tick).section == 0 ? verse : contrast;
}

BassNecks wanted_necks(const Sketch& sketch) {
    const auto neck_at = [&](int hand) {
        if (!sketch.has(Fretted)) return known_neck(sketch);
        PitchPool pool;
        for (const u8 open : sketch.request.tuning.open_midi)
            for (int i = 0; i < frets_under_hand; ++i) pool.push_back(static_cast<u8>(open + hand + i));
        return BassNeck{in_order(std::move(pool)), hand};
    };
    const int highest = sketch.has(HighNeck) ? 15 : sketch.has(Positions) ? 5 : 0;
    const int hand = std::clamp(static_cast<int>((sketch.aim.pitch - 1300) / 45), 0, highest);
    const bool has_contrast = std::ranges::any_of(sketch.phrases, &PhrasePlan::section);
    return {neck_at(has_contrast ? std::max(hand - 5, std::min(hand, 1)) : hand), neck_at(hand)};
}

} // namespace zorv

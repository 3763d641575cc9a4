#include "compose/homecoming.hpp"

#include <algorithm>

namespace zorv {

namespace {

/// So many notes before the last, each so many semitones above it. In minor the third is small.
struct Homecoming {
    std::size_t notes{};
    std::array<i8, 3> above{};
};
// clang-format off
constexpr Homecoming homecomings[] = {
    {1, {4}}, {1, {7}}, {1, {-5}},
    {2, {4, 2}}, {2, {2, 2}}, {2, {0, 2}}, {2, {7, 4}}, {2, {0, 0}}, {2, {4, 4}}, {2, {-5, -5}}, {2, {-5, 0}}, {2, {-3, -1}},
    {3, {4, 2, 0}}, {3, {4, 4, 2}}, {3, {0, 4, 2}}, {3, {7, 5, 2}}, {3, {7, 4, 2}}, {3, {0, 0, 0}},
    {3, {7, 7, 4}}, {3, {-5, -5, 0}}, {3, {-5, -3, -1}},
};
// clang-format on

} // namespace

std::vector<int> way_home(const Palette& last_chord, const Compass& compass, const Voice& voice,
                          bool in_minor, int target, std::size_t notes, std::size_t choice) {
    std::vector<std::vector<int>> ways;
    for (const Homecoming& known : homecomings) {
        if (known.notes != notes) continue;
        std::vector<int> way;
        int next = target;
        for (std::size_t i = notes; i-- > 0;) {
            const int up = known.above[i] - (in_minor && known.above[i] == 4);
            const auto found =
                std::ranges::find(last_chord.notes, last_chord[target].pitch + up, &Sounding::pitch);
            const auto place = static_cast<int>(found - last_chord.notes.begin());
            if (!compass.has(place) || std::abs(place - next) > voice.widest()) break;
            way.insert(way.begin(), next = place);
        }
        if (way.size() == notes) ways.push_back(std::move(way));
    }
    ways.emplace_back(); // the tune finds its own: where one alone is known, all pieces would end alike
    return ways[choice % ways.size()];
}

} // namespace zorv

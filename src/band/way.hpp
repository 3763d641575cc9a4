#pragma once
// Looking ahead: who accompanies chooses a place for each chord so that all of it lies well together.

#include "base/types.hpp"

#include <limits>
#include <vector>

namespace zorv::band {

/// One place of each row, so that these and the moves between them cost least in all. A place has a `cost`;
/// no row is empty.
template <class Place, class Move>
std::vector<Place> easiest_way(const std::vector<std::vector<Place>>& rows, Move cost_of_move) {
    struct Step {
        f32 cost; // of the best way there
        std::size_t before;
    };
    std::vector<std::vector<Step>> steps;
    for (std::size_t row = 0; row < rows.size(); ++row) {
        std::vector<Step> next;
        for (const Place& place : rows[row]) {
            Step best{row == 0 ? 0 : std::numeric_limits<f32>::max(), 0};
            for (std::size_t i = 0; row > 0 && i < steps.back().size(); ++i)
                if (const f32 cost = steps.back()[i].cost + cost_of_move(rows[row - 1][i], place);
                    cost < best.cost)
                    best = {cost, i};
            next.push_back({best.cost + place.cost, best.before});
        }
        steps.push_back(std::move(next));
    }

    std::vector<Place> way(rows.size());
    std::size_t place = 0;
    for (std::size_t row = rows.size(); row-- > 0;) {
        if (row + 1 == rows.size())
            place = static_cast<std::size_t>(std::ranges::min_element(steps[row], {}, &Step::cost) -
                                             steps[row].begin());
        way[row] = rows[row][place];
        place = steps[row][place].before;
    }
    return way;
}

} // namespace zorv::band

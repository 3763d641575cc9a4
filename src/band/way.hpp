#pragma once
// Looking ahead: who accompanies chooses a place for each chord so that all of it lies well together.

#include "base/types.hpp"

#include <algorithm>
#include <limits>
#include <vector>

namespace zorv::band {

/// One place of each row, so that these and the moves between them cost least in all. A place has a `cost`;
/// no row is empty, no move costs less than nothing.
template <class Place, class Move>
std::vector<Place> easiest_way(const std::vector<std::vector<Place>>& rows, Move cost_of_move) {
    struct Step {
        f32 cost; // of the best way there
        std::size_t place, before;
    };
    std::vector<std::vector<Step>> steps; // of each row, the cheapest first
    for (const std::vector<Place>& row : rows) {
        std::vector<Step> next;
        for (std::size_t i = 0; i < row.size(); ++i) {
            Step best{steps.empty() ? 0 : std::numeric_limits<f32>::max(), i, 0};
            for (std::size_t j = 0; !steps.empty() && j < steps.back().size(); ++j) {
                const Step& from = steps.back()[j];
                if (from.cost >= best.cost) break; // nobody behind it can be better
                const f32 cost = from.cost + cost_of_move(rows[steps.size() - 1][from.place], row[i]);
                if (cost < best.cost) best = {cost, i, j};
            }
            best.cost += row[i].cost;
            next.push_back(best);
        }
        std::ranges::stable_sort(next, {}, &Step::cost);
        steps.push_back(std::move(next));
    }

    std::vector<Place> way(rows.size());
    std::size_t step = 0;
    for (std::size_t row = rows.size(); row-- > 0;) {
        way[row] = rows[row][steps[row][step].place];
        step = steps[row][step].before;
    }
    return way;
}

} // namespace zorv::band

/*
 * Computes a Glicko-2 rating from one period of games. `rate` first replaces unusable values
 * through `sane`, then sums over the games how much they tell and how far the scores differ from
 * the expected ones. `new_volatility` turns that into a volatility, from which the new deviation
 * and finally the new mean follow. `hold_tier` is a separate step on the means before and after.
 */
#include "engine/rating.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zorv {

namespace {

constexpr f64 scale = 173.7178, centre = 1500; // of the published scale
constexpr f64 most_rd = 350;
constexpr f64 tau = 0.5; // how fast the volatility may change
constexpr f64 precision = 1e-6;

Rating sane(Rating rating) {
    if (!std::isfinite(rating.mu)) rating.mu = centre;
    // At least 1, because `rate` divides by the square of the deviation.
    rating.rd = std::isfinite(rating.rd) ? std::max(rating.rd, 1.0) : most_rd;
    if (!std::isfinite(rating.vol) || rating.vol <= 0) rating.vol = 0.06;
    return rating;
}

/// Step 5 of the algorithm: the volatility that explains best how far the results are from the expected.
f64 new_volatility(f64 vol, f64 phi, f64 v, f64 delta) {
    const f64 a = std::log(vol * vol);
    const f64 surprise = delta * delta - phi * phi - v;
    const auto f = [&](f64 x) {
        const f64 e = std::exp(x), sum = phi * phi + v + e;
        return e * (surprise - e) / (2 * sum * sum) - (x - a) / (tau * tau);
    };
    f64 low = a, high = a - tau;
    if (surprise > 0)
        high = std::log(surprise);
    else
        for (int k = 1; k < 1000 && f(high) < 0; ++k) high -= tau;

    f64 f_low = f(low), f_high = f(high);
    for (int pass = 0; pass < 128 && std::abs(high - low) > precision; ++pass) {
        if (std::abs(f_high - f_low) < 1e-18) break;
        const f64 next = low + (low - high) * f_low / (f_high - f_low);
        const f64 f_next = f(next);
        // The root stays between the two ends. When the same end is kept again, its value is
        // halved, which pulls the next guess towards it and keeps the search from crawling.
        if (f_next * f_high <= 0) {
            low = high;
            f_low = f_high;
        } else {
            f_low /= 2;
        }
        high = next;
        f_high = f_next;
    }
    return std::exp(low / 2);
}

} // namespace

Rating rate(const Rating& before, std::span<const RatedGame> games) {
    const Rating rating = sane(before);
    const f64 phi = rating.rd / scale;
    // Without games only the doubt grows: a deviation of 50 with volatility 0.06 becomes about 51.
    if (games.empty()) return {rating.mu, std::min(std::hypot(phi, rating.vol) * scale, most_rd), rating.vol};

    f64 information = 0, surprise = 0;
    for (const RatedGame& game : games) {
        const f64 opponent_phi = std::max(game.opponent_rd, 1.0) / scale;
        const f64 g =
            1 / std::sqrt(1 + 3 * opponent_phi * opponent_phi / (std::numbers::pi * std::numbers::pi));
        const f64 expected = 1 / (1 + std::exp(-g * (rating.mu - game.opponent_mu) / scale));
        information += g * g * expected * (1 - expected);
        surprise += g * (std::clamp(game.score, 0.0, 1.0) - expected);
    }
    if (information <= 1e-15) return before; // the result was certain
    const f64 v = 1 / information;
    const f64 vol = new_volatility(rating.vol, phi, v, v * surprise);
    const f64 new_phi = 1 / std::sqrt(1 / (phi * phi + vol * vol) + information);
    return {rating.mu + scale * new_phi * new_phi * surprise, scale * new_phi, vol};
}

f64 hold_tier(f64 mu_before, f64 mu_after, u32 losses) {
    if (losses >= 3) return mu_after;
    // The highest tier reached decides: from 1520 down to 1480 is held at 1500, until the third
    // loss lets it through. Below 900 there is no floor.
    for (const f64 floor : {1900, 1700, 1500, 1300, 1100, 900})
        if (mu_before >= floor) return mu_after >= floor ? mu_after : floor;
    return mu_after;
}

} // namespace zorv

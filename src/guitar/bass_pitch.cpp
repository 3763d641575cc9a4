#include "guitar/bass_pitch.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

namespace zorv {

namespace {

constexpr f64 highest_hz = 420;
constexpr int beside = 4; // so many lags on both sides tell what the curve does between two

/// How alike the samples are to themselves some lag later, -1 to 1.
std::vector<f64> likeness(std::span<const f64> samples, std::size_t shortest, std::size_t lags) {
    const f64 mean = std::accumulate(samples.begin(), samples.end(), 0.0) / static_cast<f64>(samples.size());
    std::vector<f64> x(samples.begin(), samples.end()), energy(x.size() + 1);
    for (std::size_t i = 0; i < x.size(); ++i) {
        x[i] -= mean;
        energy[i + 1] = energy[i] + x[i] * x[i];
    }
    std::vector<f64> result(lags);
    for (std::size_t lag = shortest - std::min<std::size_t>(shortest - 1, beside); lag < lags; ++lag) {
        const std::size_t shared = x.size() - lag;
        const f64 product = std::inner_product(x.begin(), x.begin() + static_cast<std::ptrdiff_t>(shared),
                                               x.begin() + static_cast<std::ptrdiff_t>(lag), 0.0);
        result[lag] = 2 * product / (1e-12 + energy[shared] + energy.back() - energy[lag]);
    }
    return result;
}

struct Top {
    f64 value, lag;
};
/// The curve between two lags. A high partial turns so far from one to the next that a parabola would miss
/// the top, and the note would seem to fit worse than the one an octave or a twelfth below.
f64 between_lags(const std::vector<f64>& curve, f64 lag) {
    const auto middle = static_cast<int>(std::floor(lag)), last = static_cast<int>(curve.size()) - 1;
    f64 sum = 0, weights = 0;
    for (int i = std::max(middle - beside + 1, 0); i <= std::min(middle + beside, last); ++i) {
        const f64 x = std::numbers::pi * (lag - i);
        const f64 weight = std::abs(x) < 1e-9 ? 1 : std::sin(x) / x * std::pow(std::cos(x / 2 / beside), 2);
        sum += weight * curve[i];
        weights += weight;
    }
    return sum / weights;
}
/// The top of the curve around a lag, if there is one.
std::optional<Top> top_near(const std::vector<f64>& curve, f64 lag, std::size_t reach) {
    const auto centre = static_cast<std::size_t>(std::lround(lag));
    const std::size_t first = std::max<std::size_t>(centre - std::min(centre, reach), 1),
                      last = std::min(centre + reach, curve.size() - 2);
    if (first > last) return {};
    const auto i = static_cast<std::size_t>(std::max_element(&curve[first], &curve[last] + 1) - curve.data());
    if (curve[i] < curve[i - 1] || curve[i] < curve[i + 1]) return {};
    Top top{curve[i], static_cast<f64>(i)};
    for (f64 step = 0.25; step > 0.01; step /= 2) {
        const f64 before = between_lags(curve, top.lag - step), after = between_lags(curve, top.lag + step);
        if (std::max(before, after) > top.value)
            top = before > after ? Top{before, top.lag - step} : Top{after, top.lag + step};
    }
    return top;
}

} // namespace

std::optional<PitchEstimate> bass_pitch(std::span<const f64> samples, f64 rate, f64 lowest_hz) {
    const auto shortest = static_cast<std::size_t>(rate / highest_hz);
    const auto longest = static_cast<std::size_t>(std::ceil(rate / lowest_hz));
    const std::size_t end = std::min(samples.size() * 6 / 10, longest + 1);
    if (samples.size() < 24 || end <= shortest + 2) return {};
    const auto curve =
        likeness(samples, shortest, std::max(end, std::min(samples.size() * 8 / 10, 2 * end + 2)) + 1);

    std::vector<Top> tops;
    f64 highest = 0;
    for (std::size_t lag = shortest; lag <= std::min(end, curve.size() - 2); ++lag) {
        if (curve[lag] <= 0.3 || curve[lag] <= curve[lag - 1] || curve[lag] < curve[lag + 1]) continue;
        tops.push_back(*top_near(curve, static_cast<f64>(lag), 0));
        highest = std::max(highest, tops.back().value);
    }
    if (highest < 0.5) return {};
    Top best = *std::ranges::find_if(tops, [&](const Top& top) { return top.value >= 0.88 * highest; });

    // An octave or a twelfth below fits clearly better.
    for (const int times : {2, 3}) {
        const auto lower = top_near(curve, times * best.lag, 2);
        if (!lower || lower->lag > static_cast<f64>(end + 1) || 1 - lower->value >= 0.45 * (1 - best.value) ||
            lower->value - best.value <= 0.03)
            continue;
        best = *lower;
        break;
    }
    f64 period = best.lag; // longer stretches of the same periods tell it more exactly
    for (int times = 2; times <= 6; ++times) {
        const auto further = top_near(curve, times * period, 1);
        if (!further || further->value <= 0.8 * best.value) break;
        period = further->lag / times;
    }
    if (rate / period < lowest_hz) return {};
    return PitchEstimate::of(rate / period, std::clamp(best.value, 0.0, 1.0));
}

} // namespace zorv

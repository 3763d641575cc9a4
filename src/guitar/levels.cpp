#include "guitar/levels.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace zorv {

f64 power_db(f64 mean_square) { return 10 * std::log10(std::max(mean_square, 1e-12)); }

f64 level_db(std::span<const f64> samples) {
    if (samples.empty()) return silence_db;
    const f64 sum = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
    return power_db(sum / static_cast<f64>(samples.size()));
}

f32 recommended_noise_gate_db(f32 noise_floor_db) {
    return std::isnan(noise_floor_db) ? -52 : std::clamp(noise_floor_db + 8, -70.0f, -25.0f);
}

f64 residual_db(const LinearPredictor& predictor, std::span<const f64> x) {
    constexpr std::size_t most = 40;
    const auto [order, fitted] = predictor;
    std::array<std::array<f64, most + 1>, most + 1> c; // covariance; only the lower triangle
    for (std::size_t i = 0; i <= order; ++i)
        c[i][0] = std::inner_product(x.begin() + order, x.begin() + fitted, x.begin() + (order - i), 0.0);
    for (std::size_t i = 1; i <= order; ++i)
        for (std::size_t j = 1; j <= i; ++j)
            c[i][j] = c[i - 1][j - 1] + x[order - i] * x[order - j] - x[fitted - i] * x[fitted - j];

    // Cholesky, in place; the loading keeps silence and pure tones solvable.
    const f64 loading = 1e-8 * c[0][0] + 1e-12;
    std::array<f64, most + 1> a; // the predictor
    for (std::size_t i = 1; i <= order; ++i) {
        c[i][i] += loading;
        for (std::size_t j = 1; j <= i; ++j) {
            f64 rest = c[i][j];
            for (std::size_t k = 1; k < j; ++k) rest -= c[i][k] * c[j][k];
            c[i][j] = i == j ? std::sqrt(std::max(rest, 1e-18)) : rest / c[j][j];
        }
        f64 rest = -c[i][0];
        for (std::size_t k = 1; k < i; ++k) rest -= c[i][k] * a[k];
        a[i] = rest / c[i][i];
    }
    for (std::size_t i = order; i >= 1; --i) {
        for (std::size_t k = i + 1; k <= order; ++k) a[i] -= c[k][i] * a[k];
        a[i] /= c[i][i];
    }

    f64 sum = 0;
    for (std::size_t n = fitted; n < x.size(); ++n) {
        f64 error = x[n];
        for (std::size_t k = 1; k <= order; ++k) error += a[k] * x[n - k];
        sum += error * error;
    }
    return 10 * std::log10(sum / static_cast<f64>(x.size() - fitted) + 1e-12);
}

} // namespace zorv

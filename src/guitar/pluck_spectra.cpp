#include "guitar/pluck_spectra.hpp"

#include "core/note_names.hpp"
#include "guitar/foresight.hpp"
#include "guitar/peak.hpp"

#include <cmath>
#include <numbers>

namespace zorv {

namespace {

// Times the magnitude before, this is not yet new.
constexpr f64 still_rings = 1.12, unsure = 0.12;

} // namespace

bool PluckSpectra::measure(const ThinnedSignal& sound, const PluckRecord& pluck) {
    constexpr u64 least = 64, resolving = 512, most = 2048;
    const auto stretches = Stretches::around(pluck, sound, least, resolving, most);
    if (!stretches) return false;
    bin_hz = sound.rate() / size;
    duration_ms = 1000 * static_cast<f64>(stretches->length) / sound.rate();
    foresees = stretches->foresees;
    const auto heard = sound.between(stretches->now, sound.end());
    samples.assign(heard.begin(), heard.end());
    rate = sound.rate();
    transform(stretches->sound(sound, 0), now_);
    transform(stretches->sound(sound, 1), then_);
    if (foresees) transform(stretches->sound(sound, 2), earlier_);
    for (std::size_t k = 0; k < after.size(); ++k) {
        after[k] = std::sqrt(std::norm(now_[k]));
        before[k] = std::sqrt(std::norm(then_[k]));
        const f64 left =
            foresees ? std::sqrt(std::norm(unforeseen(now_[k], then_[k], earlier_[k]))) : after[k];
        fresh[k] = std::max(left - (foresees ? unsure : still_rings) * before[k], 0.0);
    }
    find_peaks();
    return true;
}

void PluckSpectra::transform(std::span<const f64> samples, std::vector<std::complex<f64>>& spectrum) {
    windowed_.resize(samples.size());
    f64 weight = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const f64 sine =
            std::sin((static_cast<f64>(i) + 0.5) * std::numbers::pi / static_cast<f64>(samples.size()));
        weight += sine * sine;
        windowed_[i] = samples[i] * sine * sine;
    }
    const auto bins = transform_(windowed_);
    for (std::size_t k = 0; k < spectrum.size(); ++k) spectrum[k] = bins[k] * (2 / std::max(weight, 1.0));
}

std::array<u8, 2> PluckSpectra::likely_notes(u8 lowest, u8 highest) const {
    constexpr std::array weights = {1.0, 0.64, 0.49, 0.41, 0.35}; // of the partials
    std::array<u8, 2> best{};
    std::array<f64, 2> scores{};
    for (u8 note = lowest; note <= highest; ++note) {
        const f64 bin = midi_to_frequency(note) / bin_hz;
        f64 score = 0;
        for (std::size_t h = 0; h < weights.size(); ++h)
            score += weights[h] * around(fresh, bin * static_cast<f64>(h + 1));
        score -= 0.68 * around(fresh, bin / 2) + 0.45 * around(fresh, bin / 3);
        if (score > scores[0]) {
            best = {note, best[0]};
            scores = {score, scores[0]};
        } else if (score > scores[1]) {
            best[1] = note;
            scores[1] = score;
        }
    }
    return best;
}

void PluckSpectra::find_peaks() {
    constexpr f64 lowest_hz = 62, highest_hz = 3600;
    const auto first = static_cast<std::size_t>(lowest_hz / bin_hz),
               end = static_cast<std::size_t>(highest_hz / bin_hz);
    const f64 loudest = *std::max_element(&after[first], &after[end]);
    const f64 threshold = std::max(0.012 * loudest, 2.5e-5);
    peaks.clear();
    for (std::size_t k = first; k < end; ++k) {
        if (after[k] < threshold || after[k] < after[k - 1] || after[k + 1] >= after[k]) continue;
        const f64 old = std::max({before[k - 1], before[k], before[k + 1]});
        peaks.push_back({(static_cast<f64>(k) + peak_offset(&after[k])) * bin_hz, after[k],
                         std::max({fresh[k - 1], fresh[k], fresh[k + 1]}), old});
    }
}

f64 PluckSpectra::around(const std::vector<f64>& spectrum, f64 bin) {
    const auto nearest = static_cast<std::size_t>(std::clamp(std::round(bin), 2.0, size / 2 - 3.0));
    return *std::max_element(&spectrum[nearest - 2], &spectrum[nearest + 2] + 1);
}

} // namespace zorv

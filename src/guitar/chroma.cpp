#include "guitar/chroma.hpp"

#include "core/note_names.hpp"
#include "guitar/peak.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

namespace zorv {

namespace {

constexpr std::size_t transform_size = 16384;
constexpr f64 bin_hz = string_rate / transform_size;
constexpr std::size_t last_bin = transform_size / 2 - 1;

constexpr f64 chroma_lowest_hz = 50, chroma_highest_hz = 4200;
constexpr u8 chroma_lowest_note = 33, chroma_highest_note = 88;

std::size_t bin_below(f64 hz) { return std::max<std::size_t>(static_cast<std::size_t>(hz / bin_hz), 1); }
std::size_t bin_above(f64 hz) { return static_cast<std::size_t>(std::ceil(hz / bin_hz)); }

struct ChordShape {
    std::string_view name;
    std::array<u8, 4> pitch_classes;
    std::size_t size;
};
constexpr ChordShape chord_shapes[] = {
    {"Em", {4, 7, 11}, 3}, {"Am", {9, 0, 4}, 3},     {"C", {0, 4, 7}, 3},     {"G", {7, 11, 2}, 3},
    {"D", {2, 6, 9}, 3},   {"E", {4, 8, 11}, 3},     {"A", {9, 1, 4}, 3},     {"Dm", {2, 5, 9}, 3},
    {"F", {5, 9, 0}, 3},   {"G7", {7, 11, 2, 5}, 4}, {"A7", {9, 1, 4, 7}, 4}, {"E7", {4, 8, 11, 2}, 4},
};

} // namespace

ChromaAnalyzer::ChromaAnalyzer()
    : transform_(transform_size), window_(frame), windowed_(frame), spectrum_(transform_size / 2 + 1),
      product_(spectrum_.size()) {
    for (std::size_t i = 0; i < frame; ++i)
        window_[i] = 0.5 - 0.5 * std::cos(2 * std::numbers::pi * static_cast<f64>(i) / (frame - 1));
    peaks_.reserve(512);
}

void ChromaAnalyzer::listen(std::span<const f64> samples) {
    const auto last = samples.last(frame);
    const f64 mean = std::accumulate(last.begin(), last.end(), 0.0) / frame;
    for (std::size_t i = 0; i < frame; ++i) windowed_[i] = (last[i] - mean) * window_[i];
    is_fresh_ = false;
}

const std::vector<f64>& ChromaAnalyzer::spectrum() {
    if (!std::exchange(is_fresh_, true)) {
        const auto bins = transform_(windowed_);
        for (std::size_t k = 0; k < spectrum_.size(); ++k) spectrum_[k] = std::sqrt(std::norm(bins[k]));
    }
    return spectrum_;
}

std::optional<PitchEstimate> ChromaAnalyzer::spectral_pitch(f64 lowest_hz, f64 highest_hz) {
    const std::vector<f64>& s = spectrum();
    const std::size_t low = bin_below(lowest_hz), high = std::min(last_bin / 3, bin_above(highest_hz));
    const f64 loudest = *std::max_element(&s[low], &s[std::min(last_bin, 3 * high)] + 1);
    if (loudest <= 1e-6) return {};

    const f64 floor = 1e-4 * loudest;
    for (std::size_t k = low; k <= high; ++k)
        product_[k] = std::log((s[k] + floor) * (s[2 * k] + floor) * (s[3 * k] + floor));
    const auto best =
        static_cast<std::size_t>(std::max_element(&product_[low], &product_[high] + 1) - product_.data());

    // The octave partial alone is the note itself.
    const bool octave_up =
        s[2 * best] > 2 * s[best] && s[3 * best] < 0.12 * s[2 * best] && 2 * best <= bin_above(highest_hz);
    const std::size_t bin = octave_up ? 2 * best : best;
    f64 offset = 0;
    if (s[bin - 1] <= s[bin] && s[bin] >= s[bin + 1])
        offset = peak_offset(&s[bin]);
    else if (low < bin && bin < high)
        offset = peak_offset(&product_[bin]);
    const f64 hz = (static_cast<f64>(bin) + offset) * bin_hz;
    if (hz < lowest_hz || hz > highest_hz) return {};

    const f64 apart = std::exp2(0.12); // what is nearer belongs to the same peak
    f64 rival = -std::numeric_limits<f64>::infinity();
    for (std::size_t k = low; k <= high; ++k) {
        const f64 ratio = static_cast<f64>(k) / static_cast<f64>(best);
        if (ratio > apart || ratio < 1 / apart) rival = std::max(rival, product_[k]);
    }
    return PitchEstimate::of(hz, std::clamp(1 - std::exp((rival - product_[best]) / 2.8), 0.0, 1.0));
}

f64 ChromaAnalyzer::find_peaks() {
    const std::vector<f64>& s = spectrum();
    peaks_.clear();
    f64 loudest = 0;
    for (std::size_t k = bin_below(chroma_lowest_hz); k <= bin_above(chroma_highest_hz); ++k) {
        if (s[k] <= 1e-6 || s[k] < s[k - 1] || s[k] < s[k + 1]) continue;
        peaks_.push_back({(static_cast<f64>(k) + peak_offset(&s[k])) * bin_hz, s[k]});
        loudest = std::max(loudest, s[k]);
    }
    std::erase_if(peaks_, [&](const Peak& peak) { return peak.magnitude < 0.07 * loudest; });
    return loudest;
}

Chroma ChromaAnalyzer::harmonic_chroma() {
    const f64 near = std::exp2(45.0 / 1200);
    constexpr std::array weights = {1.0, 0.5, 0.33, 0.25};
    const f64 loudest = find_peaks();
    Chroma chroma{};
    for (u8 note = chroma_lowest_note; note <= chroma_highest_note; ++note) {
        const f64 hz = midi_to_frequency(note);
        f64 sum = 0;
        std::array<f64, weights.size()> partials{};
        for (std::size_t h = 0; h < weights.size(); ++h) {
            const f64 partial_hz = hz * static_cast<f64>(h + 1);
            for (const Peak& peak : peaks_)
                if (peak.hz <= partial_hz * near && partial_hz <= peak.hz * near)
                    partials[h] = std::max(partials[h], peak.magnitude);
            sum += weights[h] * partials[h];
        }
        if (partials[0] == 0) { // too weak to be a peak, yet the octave and another partial tell of it
            if (partials[1] == 0 || partials[2] + partials[3] == 0) continue;
            const f64 at = hz / bin_hz, below = std::floor(at);
            const f64* bin = &spectrum_[static_cast<std::size_t>(below)];
            const f64 hidden = std::lerp(bin[0], bin[1], at - below);
            if (hidden >= 0.06 * loudest) sum += hidden;
        }
        chroma[note % 12] += sum;
    }
    return chroma;
}

std::optional<ExperimentalChord> estimate_chord(const Chroma& chroma) {
    constexpr f64 least = 0.35;
    const f64 length = std::sqrt(std::inner_product(chroma.begin(), chroma.end(), chroma.begin(), 0.0));
    if (length <= 1e-9) return {};
    std::optional<ExperimentalChord> best;
    for (const ChordShape& shape : chord_shapes) {
        f64 sum = 0;
        for (std::size_t i = 0; i < shape.size; ++i) sum += chroma[shape.pitch_classes[i]];
        const f64 score = std::min(sum / (std::sqrt(static_cast<f64>(shape.size)) * length), 1.0);
        if (score >= least && (!best || score > best->confidence)) best = {shape.name, score};
    }
    return best;
}

} // namespace zorv

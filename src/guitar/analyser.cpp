#include "guitar/analyser.hpp"

#include "core/note_names.hpp"
#include "guitar/levels.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace zorv {

namespace {

constexpr f64 lowest_hz = 50, highest_hz = 4800, bright_hz = 1100, flux_highest_hz = 5200;
constexpr f64 least_strength = 0.25; // of an onset
constexpr int refractory_hops = 8;   // 43 ms

constexpr std::size_t bin_below(f64 hz, std::size_t frame) {
    return std::max<std::size_t>(static_cast<std::size_t>(hz * static_cast<f64>(frame) / string_rate), 1);
}
constexpr std::size_t bin_above(f64 hz, std::size_t frame) { return bin_below(hz, frame) + 1; }

std::vector<f64> hann_window(std::size_t size) {
    std::vector<f64> window(size);
    for (std::size_t i = 0; i < size; ++i)
        window[i] =
            0.5 - 0.5 * std::cos(2 * std::numbers::pi * static_cast<f64>(i) / static_cast<f64>(size - 1));
    return window;
}

f64 median(std::span<const f64> values) {
    const std::size_t size = values.size();
    return size == 0 ? 0 : (ranked(values, (size - 1) / 2) + ranked(values, size / 2)) / 2;
}

} // namespace

GuitarDsp::GuitarDsp(const GuitarConfig& config)
    : guesses_chords_(config.polyphonic_experimental),
      high_pass_(Biquad::high_pass(0.8 * midi_to_frequency(std::ranges::min(config.tuning.open_midi)),
                                   std::numbers::sqrt2 / 2, string_rate)),
      low_pass_(Biquad::low_pass(flux_highest_hz, std::numbers::sqrt2 / 2, string_rate)), samples_(frame),
      short_transform_(short_frame), transform_(frame), short_window_(hann_window(short_frame)),
      window_(hann_window(frame)), windowed_(frame), last_spectrum_(short_frame / 2 + 1),
      fresh_(bin_above(highest_hz, frame) + 1), tracker_(config.tuning) {
    spectra_.fill(std::vector<f64>(fresh_.size()));
}

const GuitarDetection& GuitarDsp::analyse(std::span<const f32, string_hop> samples) {
    take(samples);
    const f64 level_before_db = now_.rms_db;
    now_.time_ms = static_cast<f64>(++hops_) * hop_ms;
    now_.rms_db = level_db(std::span(samples_).last(short_frame));
    now_.hop_db = level_db(now_.filtered);
    const f64 level_change_db = now_.rms_db - level_before_db;

    const f64 flux = measure_flux(), usual_flux = median(flux_.all());
    flux_.push(flux);
    measure_novelty();
    now_.is_onset = is_onset(std::max(flux - usual_flux, 0.0), level_change_db);
    hops_since_onset_ = now_.is_onset ? 0 : std::min(hops_since_onset_ + 1, 255);
    if (now_.is_onset) tracker_.begin_note();

    chroma_.listen(samples_);
    now_.pitch = tracker_.follow(
        {samples_, now_.rms_db, level_change_db, gate_db_, fresh_, novelty_7_, hops_since_onset_}, chroma_);
    now_.experimental_chord.reset();
    if (guesses_chords_ && now_.rms_db >= gate_db_)
        now_.experimental_chord = estimate_chord(chroma_.harmonic_chroma());
    return now_;
}

void GuitarDsp::take(std::span<const f32, string_hop> samples) {
    for (std::size_t i = 0; i < string_hop; ++i) {
        const f64 x = std::isfinite(samples[i]) ? samples[i] : 0;
        dc_out_ = 0.995 * dc_out_ + x - std::exchange(dc_in_, x);
        now_.raw[i] = dc_out_;
        now_.filtered[i] = low_pass_(high_pass_(dc_out_));
    }
    std::shift_left(samples_.begin(), samples_.end(), string_hop);
    std::ranges::copy(now_.filtered, samples_.end() - string_hop);
}

/// How much louder the spectrum has become, all bins together, whatever the level is.
f64 GuitarDsp::measure_flux() {
    const f64 level = std::pow(10, now_.rms_db / 20);
    const f64 gain = now_.rms_db >= gate_db_ ? std::clamp(0.12 / usual_level_, 0.5, 24.0) : 1;
    usual_level_ = std::max(std::lerp(usual_level_, level, level > usual_level_ ? 0.04 : 0.15), 0.005);

    const auto last = std::span(samples_).last(short_frame);
    for (std::size_t i = 0; i < short_frame; ++i) windowed_[i] = last[i] * gain * short_window_[i];
    const auto bins = short_transform_(std::span(windowed_).first(short_frame));
    f64 flux = 0, all = 0, bright = 0;
    for (std::size_t k = bin_below(lowest_hz, short_frame); k <= bin_above(flux_highest_hz, short_frame);
         ++k) {
        const f64 magnitude = std::sqrt(std::norm(bins[k])) / (short_frame / 2);
        const f64 compressed = std::log(1 + 28 * magnitude);
        flux += std::max(0.0, compressed - std::exchange(last_spectrum_[k], compressed));
        if (k > bin_above(highest_hz, short_frame)) continue;
        all += magnitude * magnitude;
        if (k >= bin_below(bright_hz, short_frame)) bright += magnitude * magnitude;
    }
    brightness_ = all > 1e-12 ? bright / all : 0;
    return flux / 16;
}

void GuitarDsp::measure_novelty() {
    for (std::size_t i = 0; i < frame; ++i) windowed_[i] = samples_[i] * window_[i];
    const auto bins = transform_(windowed_);
    std::vector<f64>& oldest = spectra_[hops_ % 7];
    const std::vector<f64>& four_ago = spectra_[(hops_ + 3) % 7];
    f64 all = 0, new_since_4 = 0, new_since_7 = 0;
    for (std::size_t k = bin_below(lowest_hz, frame); k < fresh_.size(); ++k) {
        const f64 magnitude = std::sqrt(std::norm(bins[k])) / (frame / 2);
        const f64 since_4 = std::max(0.0, magnitude - 1.06 * four_ago[k]);
        fresh_[k] = std::max(0.0, magnitude - 1.06 * std::exchange(oldest[k], magnitude));
        all += magnitude * magnitude;
        new_since_4 += since_4 * since_4;
        new_since_7 += fresh_[k] * fresh_[k];
    }
    novelty_4_ = all > 1e-12 ? std::sqrt(new_since_4 / all) : 0;
    novelty_7_ = all > 1e-12 ? std::sqrt(new_since_7 / all) : 0;
}

/// Any of four signs will do: a sudden change, a rising level, a short rise or a brighter sound while a note
/// rings, or much that is new.
bool GuitarDsp::is_onset(f64 strength, f64 level_change_db) {
    const f64 lowest_db = lowest(levels_.all(), silence_db), rise_db = std::max(now_.rms_db - lowest_db, 0.0);
    levels_.push(now_.rms_db);
    const f64 hop_change_db = now_.hop_db - (hop_levels_.size() ? hop_levels_.all().back() : silence_db);
    const f64 hop_rise_db = std::max(now_.hop_db - lowest(hop_levels_.all(), silence_db), 0.0);
    hop_levels_.push(now_.hop_db);
    const f64 dullest = lowest(brightnesses_.all(), 0);
    brightnesses_.push(brightness_);

    if (hops_since_onset_ < refractory_hops) return false;
    strengths_.push(strength);
    const f64 over_db = now_.rms_db - gate_db_;
    if (over_db < 0) return false;

    const bool sudden = (strength >= 1.4 * least_strength && level_change_db >= -0.5) ||
                        (rise_db >= 2 && strength >= least_strength && level_change_db >= 0.5);
    const bool rising =
        (rise_db >= 5 && level_change_db >= 1.5 && over_db >= 3) ||
        (rise_db >= 2.2 && level_change_db >= 0.65 && over_db >= 3.5 && strength >= 0.72 * least_strength);
    const bool brighter = dullest > 1e-4 && brightness_ >= 1.24 * dullest && brightness_ >= dullest + 0.015;
    const bool restruck =
        hops_since_onset_ >= 9 && over_db >= 3 &&
        ((hop_rise_db >= 1.5 && hop_change_db >= 0.55 &&
          ((hops_since_onset_ >= 18 && strength >= 0.35 * least_strength) ||
           (hops_since_onset_ >= 15 && brighter))) ||
         (level_change_db >= 0.35 && hop_change_db >= 0.85 && hop_rise_db >= 2.4 && rise_db >= 1.5));
    const f64 strongest = highest(strengths_.all(), 0);
    const bool renewed = hops_since_onset_ >= 15 && over_db >= 3.5 &&
                         ((novelty_4_ >= 0.2 && strongest >= 0.62 * least_strength) ||
                          (novelty_4_ >= 0.24 && strongest >= 0.3 * least_strength));
    if (!sudden && !rising && !restruck && !renewed) return false;
    strengths_ = {};
    return true;
}

} // namespace zorv

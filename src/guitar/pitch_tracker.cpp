#include "guitar/pitch_tracker.hpp"

#include "core/note_names.hpp"
#include "guitar/peak.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zorv {

namespace {

constexpr f64 bass_register_hz = 195; // below it the short frame holds too few periods
constexpr int settling_hops = 8;      // after a pluck

/// The strongest bin near a frequency; none beyond the spectrum.
struct Partial {
    std::size_t bin = 0;
    f64 magnitude = 0;
};
Partial partial_at(std::span<const f64> spectrum, f64 hz) {
    const auto nearest = static_cast<std::size_t>(std::lround(hz / PitchTracker::bin_hz));
    if (nearest < 1 || nearest + 1 >= spectrum.size()) return {};
    const auto* top = std::max_element(&spectrum[nearest - 1], &spectrum[nearest + 1] + 1);
    return {static_cast<std::size_t>(top - spectrum.data()), *top};
}

/// How well a note explains a spectrum. Partials of a note an octave or a twelfth below speak against it.
f64 harmonic_score(std::span<const f64> spectrum, f64 hz) {
    constexpr std::array weights = {1.0, 0.637280313659631, 0.4896335682000245, 0.40612619817811774,
                                    0.3512930009892055}; // h^-0.65
    std::array<f64, weights.size()> partials{};
    for (std::size_t h = 0; h < weights.size(); ++h)
        partials[h] = partial_at(spectrum, hz * static_cast<f64>(h + 1)).magnitude;
    f64 score = std::inner_product(weights.begin(), weights.end(), partials.begin(), 0.0);
    if (hz >= 100 && partials[0] < 0.08 * partials[1]) score *= 0.65;
    if (hz / 2 >= 45) score -= 0.68 * partial_at(spectrum, hz / 2).magnitude;
    if (hz / 3 >= 45) score -= 0.45 * partial_at(spectrum, hz / 3).magnitude;
    return score;
}

/// How far the strongest partial lies from where it should.
f64 cents_off(std::span<const f64> spectrum, f64 hz) {
    Partial strongest = partial_at(spectrum, hz);
    int harmonic = 1;
    if (hz < 100 || strongest.magnitude == 0)
        for (int h = 2; h <= 5; ++h)
            if (const Partial partial = partial_at(spectrum, h * hz);
                partial.magnitude > strongest.magnitude) {
                strongest = partial;
                harmonic = h;
            }
    if (strongest.magnitude == 0 || strongest.bin + 1 >= spectrum.size()) return 0;
    const f64 bin = static_cast<f64>(strongest.bin) + peak_offset(&spectrum[strongest.bin]);
    return std::clamp(1200 * std::log2(bin * PitchTracker::bin_hz / harmonic / hz), -45.0, 45.0);
}

u8 lowest_string(const GuitarTuning& tuning) { return std::ranges::min(tuning.open_midi); }
u8 highest_string(const GuitarTuning& tuning) { return std::ranges::max(tuning.open_midi); }

} // namespace

PitchTracker::PitchTracker(const GuitarTuning& tuning)
    : lowest_note_(lowest_string(tuning) - 1), highest_note_(std::min(highest_string(tuning) + 24, 96)),
      lowest_hz_(midi_to_frequency(lowest_string(tuning) - 1.5)),
      highest_hz_(std::max(1400.0, midi_to_frequency(highest_string(tuning) + 25))),
      short_(short_frame, lowest_hz_, highest_hz_), long_(frame, lowest_hz_, highest_hz_) {}

void PitchTracker::begin_note() { note_before_onset_ = stable_note_ ? stable_note_ : last_note_; }

std::optional<PitchEstimate> PitchTracker::follow(const PitchFrame& now, ChromaAnalyzer& chroma) {
    std::optional<PitchEstimate> pitch;
    if (now.level_db >= now.gate_db) {
        bool is_sure = false;
        pitch = periodic_pitch(now, is_sure);
        cross_check(pitch, chroma);
        if (const auto newest = now.hops_since_onset < settling_hops ? newest_note(now) : std::nullopt) {
            const bool plausible = newest->freq_hz >= 105;
            const bool still_hears_old = pitch && note_before_onset_ == pitch->midi_note &&
                                         newest->midi_note != pitch->midi_note && now.novelty >= 0.19 &&
                                         newest->confidence >= 0.54;
            if (!pitch || pitch->confidence < 0.74 ? !is_sure || plausible : still_hears_old && plausible)
                pitch = newest;
        }
    }
    last_note_ = pitch ? std::optional(pitch->midi_note) : std::nullopt;
    if (pitch && now.hops_since_onset >= settling_hops) stable_note_ = last_note_;
    return pitch;
}

/// `is_sure` when the long frame agrees that there is a period.
std::optional<PitchEstimate> PitchTracker::periodic_pitch(const PitchFrame& now, bool& is_sure) {
    auto pitch = short_.detect(now.samples);
    if (!pitch || pitch->confidence < 0.78 || pitch->freq_hz < bass_register_hz) {
        const auto longer = long_.detect(now.samples);
        is_sure = longer && longer->confidence >= 0.68;
        const bool octave_below = pitch && longer && longer->freq_hz < bass_register_hz &&
                                  pitch->midi_note == longer->midi_note + 12 && longer->confidence >= 0.78;
        if (!pitch || octave_below || (longer && longer->confidence > pitch->confidence + 0.03))
            pitch = longer;
    }
    if (pitch) {
        const f64 steady = 0.85 + 0.15 / (1 + 0.05 * std::abs(now.level_change_db));
        const f64 loud = 0.7 + 0.3 * std::clamp((now.level_db - now.gate_db) / 20, 0.25, 1.0);
        pitch->confidence = std::clamp(steady * loud * pitch->confidence, 0.0, 1.0);
    }
    return pitch;
}

void PitchTracker::cross_check(std::optional<PitchEstimate>& pitch, ChromaAnalyzer& chroma) const {
    constexpr f64 low_hz = 165, doubtful = 0.62;
    if (pitch && pitch->freq_hz >= low_hz && pitch->confidence >= doubtful) return;
    const auto other = chroma.spectral_pitch(lowest_hz_, highest_hz_);
    if (!other) return;
    if (!pitch) {
        if (other->confidence >= doubtful) pitch = other;
        return;
    }
    const bool octave_off = std::abs(pitch->midi_note - other->midi_note) == 12;
    if ((pitch->confidence < doubtful && other->confidence > pitch->confidence + 0.08) ||
        (pitch->confidence < 0.78 && pitch->freq_hz < low_hz && other->confidence >= 0.72 && octave_off))
        pitch = other;
}

/// The note that explains what is new, unless another one does it nearly as well.
std::optional<PitchEstimate> PitchTracker::newest_note(const PitchFrame& now) const {
    std::array<f64, 128> scores{};
    for (u8 note = lowest_note_; note <= highest_note_; ++note)
        scores[note] = harmonic_score(now.fresh, midi_to_frequency(note));
    const auto first = scores.begin() + lowest_note_, end = scores.begin() + highest_note_ + 1;
    const auto best = static_cast<int>(std::max_element(first, end) - scores.begin());
    f64 rival = 0;
    for (int note = lowest_note_; note <= highest_note_; ++note)
        if (std::abs(note - best) >= 2) rival = std::max(rival, scores[static_cast<std::size_t>(note)]);
    const f64 score = scores[static_cast<std::size_t>(best)];
    if (score <= 0 || 1.25 * rival > score) return {};
    const f64 hz = midi_to_frequency(best), cents = cents_off(now.fresh, hz);
    const f64 newness = 0.7 + 0.3 * std::min(now.novelty, 1.0);
    return PitchEstimate{hz * std::exp2(cents / 1200), static_cast<u8>(best), cents,
                         std::clamp(newness * score / (rival + score) * 1.25, 0.42, 0.96)};
}

} // namespace zorv

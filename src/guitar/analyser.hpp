#pragma once
// The analysis of one input: samples in, one GuitarDetection out of every 256 of them.

#include "base/biquad.hpp"
#include "guitar/pitch_tracker.hpp"
#include "guitar/recent.hpp"

namespace zorv {

struct GuitarConfig {
    GuitarTuning tuning = default_tuning(InstrumentKind::Guitar);
    bool polyphonic_experimental = false; // guess chords

    bool operator==(const GuitarConfig&) const = default;
};

class GuitarDsp {
public:
    explicit GuitarDsp(const GuitarConfig& config = {});

    /// What is quieter has no pitch.
    void set_gate_db(f64 gate_db) { gate_db_ = gate_db; }

    /// The next 256 samples. The answer holds until the next call.
    const GuitarDetection& analyse(std::span<const f32, string_hop> samples);

private:
    static constexpr std::size_t frame = PitchTracker::frame, short_frame = 1024;

    void take(std::span<const f32, string_hop> samples);
    f64 measure_flux();
    void measure_novelty();
    bool is_onset(f64 strength, f64 level_change_db);

    const bool guesses_chords_;
    f64 gate_db_ = -52;
    GuitarDetection now_;

    f64 dc_in_ = 0, dc_out_ = 0;
    Biquad high_pass_, low_pass_;
    std::vector<f64> samples_; // the last 4096, filtered

    RealFft short_transform_, transform_;
    std::vector<f64> short_window_, window_, windowed_;
    std::vector<f64> last_spectrum_; // compressed, of the short frame
    f64 usual_level_ = 0.005;
    f64 brightness_ = 0;                      // share of the energy above 1100 Hz
    std::array<std::vector<f64>, 7> spectra_; // of the last hops; the next one replaces the oldest
    u64 hops_ = 0;
    std::vector<f64> fresh_;
    f64 novelty_4_ = 0, novelty_7_ = 0; // share of the energy that was not there so many hops ago

    Recent<21> flux_;
    Recent<6> levels_, strengths_;
    Recent<8> hop_levels_, brightnesses_;
    int hops_since_onset_ = 255;

    PitchTracker tracker_;
    ChromaAnalyzer chroma_;
};

} // namespace zorv

#pragma once
// Decides which note a guitar sounds now. Three methods are asked: the period of the sound, the product of
// its partials, and, just after a pluck, which note explains best what is new in the spectrum.

#include "core/instrument.hpp"
#include "guitar/chroma.hpp"
#include "guitar/mcleod.hpp"

namespace zorv {

/// What one step of the analysis tells the tracker.
struct PitchFrame {
    std::span<const f64> samples; // the last 4096
    f64 level_db{};
    f64 level_change_db{}; // since the step before
    f64 gate_db{};
    std::span<const f64> fresh; // spectrum of what was not there 37 ms ago
    f64 novelty{};              // its share of the whole, 0 to 1
    int hops_since_onset{};
};

class PitchTracker {
public:
    static constexpr std::size_t frame = 4096, short_frame = 2048;
    static constexpr f64 bin_hz = string_rate / frame; // of `fresh`

    explicit PitchTracker(const GuitarTuning& tuning);

    /// A string was struck: what the methods hear for a while may still be the note before.
    void begin_note();
    std::optional<PitchEstimate> follow(const PitchFrame& now, ChromaAnalyzer& chroma);

private:
    std::optional<PitchEstimate> periodic_pitch(const PitchFrame& now, bool& is_sure);
    void cross_check(std::optional<PitchEstimate>& pitch, ChromaAnalyzer& chroma) const;
    std::optional<PitchEstimate> newest_note(const PitchFrame& now) const;

    const u8 lowest_note_, highest_note_; // that the search considers
    const f64 lowest_hz_, highest_hz_;
    MpmPitch short_, long_;
    std::optional<u8> last_note_, stable_note_, note_before_onset_;
};

} // namespace zorv

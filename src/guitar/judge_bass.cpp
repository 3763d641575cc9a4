#include "guitar/judge_bass.hpp"

#include "base/enum_table.hpp"
#include "core/note_names.hpp"
#include "guitar/harmonic_fit.hpp"

#include <cmath>

namespace zorv {

namespace {

constexpr EnumTable<Forgiveness, BassParams> params_of{{
    {2.8, 2.8, 0.74, 0.045, 0.97},
    {3.0, 3.2, 0.82, 0.06, 0.9},
    {3.2, 4.2, 0.88, 0.075, 0.75},
}};

/// Of the sound, what a pluck must have brought. A bright string that rings on sounds a little like one that
/// is struck again, for each of its turns is a pulse.
f64 least_new_share(f64 strength_db, bool rings_already) {
    if (!rings_already) return 0.03;
    return strength_db < 12 ? 0.3 : 0.1;
}

/// The expected note as the instrument is tuned, which is also heard of its octave and its twelfth. Over the
/// time of a judgement a few cents would make them fit worse than they do.
f64 tuned(f64 expected_hz, const std::optional<PitchEstimate>& heard) {
    for (const int times : {1, 2, 3})
        if (heard && std::abs(heard->freq_hz / times / expected_hz - 1) < 0.026)
            return heard->freq_hz / times;
    return expected_hz;
}

} // namespace

const BassParams& bass_params(Forgiveness forgiveness) { return params_of[forgiveness]; }

Hearing judge_bass_note(const BassPluck& sound, const PluckRecord& pluck, u8 pitch,
                        std::span<const u8> ringing, f64 lowest_hz, const BassParams& params) {
    const f64 hz = tuned(midi_to_frequency(pitch), sound.pitch);
    const f64 duration_ms = 1000 * static_cast<f64>(sound.samples.size()) / sound.rate;
    if (duration_ms < std::max(1650 / hz, 24.0)) return {};
    // Nothing but what rang before, or a string that gives no note.
    const bool rings_already = std::ranges::count(ringing, pitch) > 0;
    if (rings_already && !pluck.is_soft() && pluck.strength_db < params.repeat_strength_db) return {};
    if (sound.share < least_new_share(pluck.strength_db, rings_already) || sound.fall_db > 12) return {};
    const Hearing wrong{duration_ms > 70 ? Verdict::negative : Verdict::undecided};

    HarmonicFit fit(sound.samples, sound.rate);
    const auto explained_by = [&](f64 fundamental_hz) {
        return fit.explained_by(std::array{fundamental_hz});
    };
    const f64 share = explained_by(hz);
    const bool heard = sound.pitch && sound.pitch->midi_note == pitch;
    const bool clear = heard && sound.pitch->confidence >= 0.6;
    if (share < params.least_fit - (clear ? 0.3 : 0)) return share < 0.55 ? wrong : Hearing{};
    // At first a thump can look like the partials that an octave lacks.
    const f64 margin = params.octave_margin * std::max(1.0, 80 / duration_ms);
    for (const int times : {2, 3})
        if (share - explained_by(times * hz) < margin) return wrong;
    const f64 unexplained = std::max(1 - share, 0.0001);
    for (const int semitones : {-1, 1, -2, 2, -3, 3}) {
        const f64 neighbour = explained_by(hz * std::exp2(semitones / 12.0));
        if (unexplained > params.neighbour_ratio * std::max(1 - neighbour, 0.0001))
            return share < neighbour ? wrong : Hearing{};
    }
    for (const f64 times : {1 / 2.0, 1 / 3.0, 2 / 3.0}) {
        const f64 lower_hz = times * hz;
        if (lower_hz >= lowest_hz && duration_ms >= 1650 / lower_hz && explained_by(lower_hz) > share + 0.1)
            return {};
    }
    return {Verdict::positive, heard ? sound.pitch->cents_offset : 0};
}

} // namespace zorv

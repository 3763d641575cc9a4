#include "guitar/judge_bass.hpp"

#include "base/enum_table.hpp"
#include "core/note_names.hpp"
#include "guitar/harmonic_fit.hpp"

#include <cmath>

namespace zorv {

namespace {

constexpr EnumTable<Forgiveness, BassParams> params_of{{
    {2.8, 2.8, 0.74, 0.09, 0.97},
    {3.0, 3.2, 0.82, 0.12, 0.9},
    {3.2, 4.2, 0.88, 0.15, 0.75},
}};

/// A note that rang already must show that it was struck again.
bool is_struck_again(const PluckRecord& pluck, f64 level_db, const BassParams& params) {
    const f64 before_db = pluck.highest_before_db;
    if (pluck.strength_db < params.repeat_strength_db || level_db <= before_db - 14) return false;
    const bool dipped = before_db - 2.5 > pluck.lowest_db && level_db > pluck.lowest_db + 1;
    return level_db > before_db + 1 || dipped || (level_db > before_db - 4 && pluck.strength_db >= 9);
}

/// Of the sound, what a pluck must have brought. A string that rings on may buzz, and that is not foreseen.
f64 least_new_share(const PluckRecord& pluck, bool rings_already) {
    if (!rings_already) return 0.03;
    return pluck.strength_db < bass_onsets.buzz_db ? 0.3 : 0.12;
}

} // namespace

const BassParams& bass_params(Forgiveness forgiveness) { return params_of[forgiveness]; }

Hearing judge_bass_note(const BassPluck& sound, const PluckFinder& finder, const PluckRecord& pluck, u8 pitch,
                        std::span<const u8> ringing, f64 lowest_hz, const BassParams& params) {
    const f64 expected_hz = midi_to_frequency(pitch), level_db = finder.level_db();
    const bool in_tune = sound.pitch && std::abs(sound.pitch->freq_hz / expected_hz - 1) < 0.026;
    const f64 hz = in_tune ? sound.pitch->freq_hz : expected_hz;
    const f64 duration_ms = 1000 * static_cast<f64>(sound.samples.size()) / sound.rate;
    if (duration_ms < std::max(1650 / hz, 24.0)) return {};
    // Nothing but what rang before, or a string that gives no note.
    const bool rings_already = std::ranges::count(ringing, pitch) > 0;
    if (sound.foresees ? sound.share < least_new_share(pluck, rings_already) || sound.fall_db > 12
                       : level_db < pluck.highest_db - 8)
        return {};
    const Hearing wrong{duration_ms > 70 ? Verdict::negative : Verdict::undecided};

    // What may still ring; nothing does when the pluck came out of silence.
    std::vector<u8> before;
    const auto add = [&](u8 note) {
        if (before.size() < 2 && !std::ranges::count(before, note)) before.push_back(note);
    };
    if (!sound.foresees && level_db - 22 <= pluck.highest_before_db &&
        pluck.highest_before_db >= finder.gate_db() - 10) {
        if (pluck.note_before) add(*pluck.note_before);
        for (const u8 note : ringing) add(note);
    }
    const bool repeated = std::erase(before, pitch) > 0;
    std::vector<f64> others;
    for (const u8 note : before) others.push_back(midi_to_frequency(note));

    HarmonicFit fit(sound.samples, sound.rate);
    const auto fit_with_others = [&](f64 candidate_hz) {
        std::vector<f64> notes{candidate_hz};
        for (const f64 other : others)
            if (std::abs(other / candidate_hz - 1) > 0.01) notes.push_back(other);
        return fit.explained_by(notes);
    };
    f64 share = fit.explained_by(std::array{hz});
    if (share >= params.least_fit)
        others.clear(); // the note explains the sound alone
    else if (!others.empty())
        share = fit_with_others(hz);

    const bool heard = sound.pitch && sound.pitch->midi_note == pitch;
    if (share < params.least_fit - (heard ? 0.2 : 0)) return share < 0.55 ? wrong : Hearing{};
    if (!others.empty()) {
        const f64 without = fit.explained_by(others);
        if (share - without < 0.02 || 1 - share > 0.5 * (1 - without)) return {};
    }
    // At first a thump can look like the partials that an octave lacks.
    const f64 margin = params.octave_margin * std::max(1.0, 80 / duration_ms);
    for (const int times : {2, 3})
        if (share - fit_with_others(times * hz) < margin) return wrong;
    const f64 unexplained = std::max(1 - share, 0.0001);
    for (const int semitones : {-1, 1, -2, 2, -3, 3}) {
        const f64 neighbour = fit_with_others(hz * std::exp2(semitones / 12.0));
        if (unexplained > params.neighbour_ratio * std::max(1 - neighbour, 0.0001))
            return share < neighbour ? wrong : Hearing{};
    }
    for (const f64 times : {1 / 2.0, 1 / 3.0, 2 / 3.0}) {
        const f64 lower_hz = times * hz;
        if (lower_hz >= lowest_hz && duration_ms >= 1650 / lower_hz &&
            fit_with_others(lower_hz) > share + 0.1)
            return {};
    }
    if (repeated && !is_struck_again(pluck, level_db, params)) return {};
    return {Verdict::positive, heard ? sound.pitch->cents_offset : 0};
}

} // namespace zorv

#include "guitar/judge_guitar.hpp"

#include "base/enum_table.hpp"
#include "core/note_names.hpp"
#include "guitar/harmonic_fit.hpp"

#include <bitset>
#include <cmath>
#include <limits>

namespace zorv {

namespace {

constexpr f64 infinity = std::numeric_limits<f64>::infinity();
constexpr EnumTable<Forgiveness, GuitarParams> params_of{{
    {2.8, 2.8, 0.48, 58, true, 0.5, 0.4, 1.3},
    {3.0, 3.2, 0.58, 45, false, 0.58, 0.25, 1.0},
    {3.2, 4.2, 0.68, 45, false, 0.68, 0.2, 0.7},
}};

constexpr f64 lowest_sure_hz = 130; // many guitars hardly sound what is lower, and their bodies thump there

f64 cents_between(f64 hz, f64 other_hz) { return 1200 * std::log2(hz / other_hz); }

/// Stiff strings sound their upper partials sharp.
struct PartialMatch {
    int harmonic = 0; // 0: none
    f64 cents = 0;
};
PartialMatch partial_of(f64 hz, f64 fundamental_hz, int most, f64 tolerance) {
    const f64 h = std::round(hz / fundamental_hz);
    if (h < 1 || h > most) return {};
    const f64 cents = cents_between(hz, h * fundamental_hz) - 0.0433 * h * h;
    return std::abs(cents) <= tolerance ? PartialMatch{static_cast<int>(h), cents} : PartialMatch{};
}

f64 ratio(f64 part, f64 whole) { return part / std::max(whole, 1e-12); }

/// The pluck left a string ringing, and was no mere knock.
bool is_sounding(const PluckFinder& finder, const PluckRecord& pluck, f64 most_fall_db) {
    return finder.level_db() > pluck.highest_db - most_fall_db;
}

/// How strong a pluck made a frequency. What it ended, by damping a string, is no new sound.
f64 new_level(const PluckSpectra& spectra, f64 hz) {
    const f64 bin = hz / spectra.bin_hz;
    return std::min(spectra.around(spectra.fresh, bin), spectra.around(spectra.after, bin));
}

/// The second strongest of these partials as far as they are new: one alone may be another string's.
f64 second_new(const PluckSpectra& spectra, f64 root_hz, std::initializer_list<int> partials) {
    std::array<f64, 2> strongest{};
    for (const int h : partials) {
        const f64 level = new_level(spectra, h * root_hz);
        strongest = level > strongest[0] ? std::array{level, strongest[0]}
                                         : std::array{strongest[0], std::max(level, strongest[1])};
    }
    return strongest[1];
}

/// A lower note has many partials of this one. What lies between them tells, but for its fundamental: the
/// body of a guitar thumps there at any stroke.
bool is_partial(const PluckSpectra& spectra, f64 hz, f64 strongest_new) {
    constexpr f64 lowest_hz = 75;
    const auto is_partial_of = [&](f64 root_hz, std::initializer_list<int> others) {
        return root_hz >= lowest_hz && second_new(spectra, root_hz, others) > 0.15 * strongest_new;
    };
    return is_partial_of(hz / 2, {1, 3, 5}) || is_partial_of(hz / 3, {2, 4, 5});
}

/// A low fundamental is known too vaguely at first: its neighbour shows by the next partials.
bool is_neighbour(const PluckSpectra& spectra, f64 hz, f64 tolerance, f64 strongest_new) {
    std::array<f64, 5> own{}, beside{}; // by partial
    for (const auto& peak : spectra.peaks) {
        const auto h = static_cast<std::size_t>(std::round(peak.hz / hz));
        const f64 cents =
            h < 2 || h > 4 ? infinity : std::abs(cents_between(peak.hz, static_cast<f64>(h) * hz));
        if (cents < 140) {
            f64& strongest = (cents <= tolerance ? own : beside)[h];
            strongest = std::max(strongest, peak.novelty);
        }
    }
    for (std::size_t h = 2; h <= 4; ++h)
        if (beside[h] > 2 * own[h] && beside[h] > 0.3 * strongest_new) return true;
    return false;
}

} // namespace

const GuitarParams& guitar_params(Forgiveness forgiveness) { return params_of[forgiveness]; }

Hearing judge_guitar_note(const PluckSpectra& spectra, const PluckFinder& finder, const PluckRecord& pluck,
                          u8 pitch, const GuitarParams& params) {
    const f64 hz = midi_to_frequency(pitch), duration_ms = spectra.duration_ms;
    if (duration_ms < std::max(3300 / hz, 26.0) || spectra.peaks.empty() || !is_sounding(finder, pluck, 16))
        return {};

    // Energy on the note's partials, on those of notes below it, and elsewhere. The highest partials of a low
    // string are too close to tell whose they are, and the body's thump blurs its fundamental: these speak
    // for nobody.
    constexpr int told_apart = 14;
    const f64 told_from_hz = hz < lowest_sure_hz ? lowest_sure_hz : 0, told_to_hz = (told_apart + 0.5) * hz;
    f64 all = 0, all_new = 0, told_new = 0, own = 0, own_new = 0, odd = 0, lower = 0, octave_new = 0,
        twelfth_new = 0;
    f64 strongest_new = 0, cents_sum = 0, cents_weight = 0;
    std::array<f64, 3> first_new{}; // of the fundamental and the octave partial
    for (const auto& [peak_hz, magnitude, novelty, before] : spectra.peaks) {
        const f64 energy = magnitude * magnitude, new_energy = novelty * novelty;
        all += energy;
        all_new += new_energy;
        strongest_new = std::max(strongest_new, novelty);
        const auto [h, cents] = partial_of(peak_hz, hz, told_apart, params.cents_tolerance);
        if (h > 0 || (peak_hz >= told_from_hz && peak_hz < told_to_hz)) told_new += new_energy;
        if (h > 0) {
            own += energy;
            own_new += new_energy;
            if (h % 2) odd += energy;
            if (h <= 2)
                first_new[static_cast<std::size_t>(h)] =
                    std::max(first_new[static_cast<std::size_t>(h)], novelty);
            if (h <= 4) {
                cents_sum += cents * energy;
                cents_weight += energy;
            }
        } else if (partial_of(peak_hz, hz / 2, told_apart, params.cents_tolerance).harmonic) {
            octave_new += new_energy;
            lower += energy;
        } else if (partial_of(peak_hz, hz / 3, told_apart, params.cents_tolerance).harmonic) {
            twelfth_new += new_energy;
            lower += energy;
        }
    }

    // The harmonics that a note an octave or a twelfth above does not have.
    f64 gain_all = 0, gain_odd = 0, gain_not_third = 0;
    for (int h = 1; h <= 8 && h * hz <= 3000; ++h) {
        const f64 gain = spectra.around(spectra.fresh, h * hz / spectra.bin_hz);
        gain_all += gain;
        if (h % 2) gain_odd += gain;
        if (h % 3) gain_not_third += gain;
    }

    const f64 cents = cents_weight > 0 ? cents_sum / cents_weight : 0;
    const f64 new_share = ratio(all_new, all), own_share = ratio(own_new, told_new);
    const f64 lower_share = ratio(std::max(octave_new, twelfth_new), all_new);
    const f64 gain_share = ratio(std::min(gain_odd, gain_not_third), gain_all), odd_share = ratio(odd, own);
    // A higher note, or two in turn, can look like the upper partials of this one. But on a string that rings
    // loudly a new stroke may fall in step with the old one, and then its lowest partials don't change. Only
    // a higher note has every fifth or seventh partial and no other.
    const f64 shared = std::max(new_level(spectra, 3 * hz), new_level(spectra, 6 * hz));
    const bool rings = std::min(spectra.around(spectra.before, hz / spectra.bin_hz),
                                spectra.around(spectra.after, hz / spectra.bin_hz)) > strongest_new &&
                       second_new(spectra, hz, {1, 2, 3, 4, 6, 8}) >= 0.1 * strongest_new;
    const bool has_root = rings || (std::max(first_new[1], first_new[2]) >= 0.1 * strongest_new &&
                                    second_new(spectra, hz, {1, 2, 4, 5}) >= 0.1 * shared);
    const bool clear = ratio(std::min(first_new[1], first_new[2]), strongest_new) >= 0.15;
    const bool enough = own_share >= params.harmonic_share ||
                        (params.lenient_octave && own_share >= 0.25 && clear && lower_share < 0.1);
    const bool is_struck = !spectra.foresees || own_new >= 0.05 * own;
    if (new_share > 0.02 && is_struck && enough && has_root && gain_share >= 0.2 && odd_share >= 0.02 &&
        lower_share < 0.25 && !is_partial(spectra, hz, strongest_new) &&
        !is_neighbour(spectra, hz, params.cents_tolerance, strongest_new))
        return {Verdict::positive, cents};

    // Too soon after the last pluck to foresee anything, a note that rang already must dip and rise again.
    const f64 lowest_db = std::min(pluck.lowest_before_db, pluck.lowest_db);
    const bool dipped = lowest_db < pluck.highest_before_db - 6 && finder.level_db() > lowest_db + 6;
    const bool alone = new_share * (1 - own_share) < 0.03 && own >= 0.35 * all && lower < 0.1 * own;
    if (!spectra.foresees && dipped && alone && odd_share >= 0.03 && duration_ms >= 34 &&
        pluck.strength_db >= 8 && &pluck == &finder.plucks.back())
        return {Verdict::positive, cents};
    const bool told = duration_ms > 45 && new_share > 0.04;
    return {told && (gain_share < 0.06 || own_share < 0.35) ? Verdict::negative : Verdict::undecided};
}

namespace {

using Classes = std::bitset<12>;

/// Holds a chord against what sounds since a strum.
class ChordJudge {
public:
    ChordJudge(const PluckSpectra& spectra, std::span<const u8> pitches, std::span<const u8> ringing,
               const GuitarParams& params)
        : spectra_(spectra), params_(params) {
        for (const u8 pitch : pitches) {
            tones_.push_back({static_cast<u8>(pitch % 12), midi_to_frequency(pitch)});
            chord_.set(pitch % 12);
        }
        for (const Tone& tone : tones_)
            for (int h = 1; h <= 6 && h * tone.hz <= HarmonicFit::highest_hz; ++h)
                if (h * tone.hz >= lowest_sure_hz && owners(h * tone.hz).count() == 1)
                    distinct_.set(tone.pitch_class);
        const int lowest = std::ranges::min(pitches);
        for (const u8 note : ringing)
            if (const f64 hz = midi_to_frequency(note);
                note < lowest - 1 && left_out_.size() < 2 && !std::ranges::count(left_out_, hz))
                left_out_.push_back(hz);
        measure_energy();
    }

    /// The first string of a slow strum is heard alone until the next one comes, and its sound is too short
    /// to tell what else the hand grips.
    bool is_told() const { return spectra_.duration_ms >= (chord_.count() > 2 ? 72 : 42); }

    bool is_played(const PluckFinder& finder, const PluckRecord& pluck) const {
        return chord_share_ >= params_.chord_share &&
               (is_new_ ? is_strummed() : is_strummed_again(finder, pluck)) && !has_foreign_note() &&
               fits_best();
    }

    /// By the partials that only one of its notes has.
    f64 cents() const {
        f64 sum = 0, weight = 0;
        for (const Peak& peak : spectra_.peaks) {
            if (owners(peak.hz).count() != 1) continue;
            for (const Tone& tone : tones_)
                if (const auto [h, cents] = chord_partial(peak.hz, tone.hz); h > 0 && h <= 5) {
                    sum += cents * peak.magnitude;
                    weight += peak.magnitude;
                }
        }
        return weight > 0 ? sum / weight : 0;
    }

private:
    using Peak = PluckSpectra::Peak;
    struct Tone {
        u8 pitch_class;
        f64 hz;
    };
    static constexpr f64 highest_hz = 1500;

    static PartialMatch chord_partial(f64 hz, f64 fundamental_hz) {
        return partial_of(hz, fundamental_hz, 8, 45);
    }
    /// The notes that have such a partial.
    Classes owners(f64 hz) const {
        Classes classes;
        for (const Tone& tone : tones_)
            if (chord_partial(hz, tone.hz).harmonic) classes.set(tone.pitch_class);
        return classes;
    }

    void measure_energy() {
        f64 all = 0, all_new = 0, own = 0, own_new = 0, change = 0, level = 0;
        for (const auto& [hz, magnitude, novelty, before] : spectra_.peaks) {
            if (hz >= highest_hz) break;
            strongest_ = std::max(strongest_, magnitude);
            all += magnitude * magnitude;
            all_new += novelty * novelty;
            change += std::abs(magnitude - before);
            level += std::max(magnitude, before);
            if (owners(hz).none()) continue;
            own += magnitude * magnitude;
            own_new += novelty * novelty;
        }
        is_new_ = ratio(all_new, all) >= 0.02;
        chord_share_ = is_new_ ? ratio(own_new, all_new) : ratio(own, all);
        changed_ = ratio(change, level);
    }

    /// The chord that rings already.
    bool is_strummed_again(const PluckFinder& finder, const PluckRecord& pluck) const {
        const f64 needed =
            pluck.strength_db >= 12 ? 0.12 : 0.22 + 0.0012 * std::max(spectra_.duration_ms - 80, 0.0);
        return pluck.strength_db >= params_.sustain_strength_db &&
               finder.level_db() >= pluck.highest_before_db - 15 && changed_ >= needed;
    }

    /// One new string is no strum.
    bool is_strummed() const {
        if (distinct_.count() < 2) return true;
        Classes fresh;
        for (const Peak& peak : spectra_.peaks) {
            const bool collapses = peak.hz < 900 && peak.magnitude < 0.5 * peak.before;
            if (peak.hz >= highest_hz || (peak.novelty <= 0.02 * strongest_ && !collapses)) continue;
            if (const Classes fits = owners(peak.hz); fits.count() == 1) fresh |= fits;
        }
        return fresh.count() >= 2;
    }

    /// A short sound tells low notes apart only vaguely, and the body of a guitar thumps there: what is near
    /// a partial is no other note.
    bool has_foreign_note() const {
        const f64 vague_hz = 2000 / spectra_.duration_ms;
        return std::ranges::any_of(spectra_.peaks, [&](const Peak& peak) {
            const f64 level = is_new_ ? peak.novelty : peak.magnitude;
            return peak.hz >= lowest_sure_hz && peak.hz < 1000 &&
                   level >= params_.foreign_peak * strongest_ && owners(peak.hz).none() &&
                   std::ranges::none_of(tones_, [&](const Tone& tone) {
                       const f64 h = std::clamp(std::round(peak.hz / tone.hz), 1.0, 8.0);
                       return std::abs(peak.hz - h * tone.hz) < vague_hz;
                   });
        });
    }

    /// The first string of a slow strum has partials of the other notes too, and makes their strings hum.
    bool is_one_string(HarmonicFit& fit) const {
        constexpr f64 least_of_others = 0.04;
        // Two notes are plucked at once, and the upper one may be too high for the fit.
        if (tones_.size() < 3 || distinct_.count() < 2) return false;
        std::vector<f64> notes;
        f64 most_alone = 0;
        for (const Tone& tone : tones_) {
            notes.push_back(tone.hz);
            most_alone = std::max(most_alone, fit.explained_by({&tone.hz, 1}));
        }
        return most_alone > (1 - least_of_others) * fit.explained_by(notes);
    }

    /// Each of its notes explains what sounds better than a note a semitone beside it would: else the one
    /// that tells major from minor is another. What a lower string explains that the chord leaves out, and
    /// that rings on, is no such neighbour.
    bool fits_best() const {
        constexpr f64 least_gain = 0.0005, most_hidden = 0.02;
        constexpr f64 semitone = 1.0594630943592953;
        HarmonicFit fit(spectra_.samples, spectra_.rate);
        if (is_one_string(fit)) return false;
        for (std::size_t c = 0; c < 12; ++c) {
            if (!chord_.test(c)) continue;
            const auto explained_with = [&](f64 ratio, std::vector<f64> notes = {}) {
                for (const Tone& tone : tones_)
                    if (tone.pitch_class != c) notes.push_back(tone.hz);
                if (ratio > 0)
                    for (const Tone& tone : tones_)
                        if (tone.pitch_class == c) notes.push_back(ratio * tone.hz);
                return fit.explained_by(notes);
            };
            const f64 beside =
                std::max(explained_with(semitone, left_out_), explained_with(1 / semitone, left_out_)) -
                explained_with(0, left_out_);
            if (!distinct_.test(c)) { // the others have all its partials
                if (beside > most_hidden) return false;
            } else if (const f64 gain = explained_with(1) - explained_with(0);
                       gain < least_gain || beside > params_.most_beside * gain) {
                return false;
            }
        }
        return true;
    }

    const PluckSpectra& spectra_;
    const GuitarParams& params_;
    std::vector<Tone> tones_;
    Classes chord_, distinct_;  // the latter have partials of their own
    std::vector<f64> left_out_; // lower strings that may ring on

    // Of all that sounds:
    f64 strongest_ = 0;
    bool is_new_ = false; // enough of it, to go by that alone
    f64 chord_share_ = 0; // of the energy, on the chord's partials
    f64 changed_ = 0;     // of the level
};

} // namespace

Hearing judge_guitar_chord(const PluckSpectra& spectra, const PluckFinder& finder, const PluckRecord& pluck,
                           std::span<const u8> pitches, std::span<const u8> ringing,
                           const GuitarParams& params) {
    if (spectra.peaks.empty() || !is_sounding(finder, pluck, 11)) return {};
    const ChordJudge chord(spectra, pitches, ringing, params);
    return chord.is_told() && chord.is_played(finder, pluck) ? Hearing{Verdict::positive, chord.cents()}
                                                             : Hearing{};
}

} // namespace zorv

/*
 * Weighs the moves from one note of a tune to the next. The constructor settles, from aim, skills,
 * scale and focus, how far a voice may step and how much it likes each distance. `likes` then
 * bends this by the move before, while `stumbles_over` judges the interval in semitones.
 */
#include "compose/voice.hpp"

#include <algorithm>
#include <bit>
#include <cmath>

namespace zorv {

// A demand of 1000 with an aim of 850 gives 150 / 300 = 0.5; an aim at or above the demand gives
// 0.
f64 calm_of(const Sketch& sketch) {
    return std::clamp((sketch.request.demand.pitch - sketch.aim.pitch) / 300, 0.0, 1.0);
}

Voice::Voice(const Sketch& sketch) : has_gaps_(std::popcount(sketch.tune_scale()) == 5) {
    const f64 demand = sketch.aim.pitch, leaps = std::clamp((demand - 800) / 700, 0.2, 1.4);
    by_distance_ = {0.2 + 0.25 * calm_of(sketch), 1, 0.35, 0.12 * leaps, 0.1 * leaps, 0.06 * leaps};
    if (sketch.has(Skill::Skips)) widest_ = demand >= 1500 ? 5 : demand >= 1200 ? 4 : demand >= 1050 ? 3 : 2;
    // Five places of a five-note scale are an octave: too far for a fast note.
    if (has_gaps_) {
        widest_ = std::min(widest_, 4);
        by_distance_[2] /= 2;
    }
    // This has to follow the five-note case: a focus may narrow `widest_` further, and chords
    // replace the halved liking for two places.
    switch (sketch.request.focus) {
    case WaveFocus::SightReading: by_distance_[0] = 0.05; break;
    case WaveFocus::RhythmGroove:
        by_distance_[0] = 0.9;
        widest_ = std::min(widest_, 2);
        break;
    case WaveFocus::TransitionsAndChords: by_distance_[2] = 1.2; break;
    case WaveFocus::WeakSpotRepair: widest_ = std::min(widest_, 3); break;
    default: break;
    }
}

// `step` may span five places at most, the end of the table. After a leap of three up, one place
// down weighs 1 * 2, one more up only 1 * 0.1.
f64 Voice::likes(int step, int last_step) const {
    const int distance = std::abs(step);
    const f64 liking = by_distance_[static_cast<std::size_t>(distance)];
    if (step == 0 || last_step == 0) return liking * (step == last_step ? 0.25 : 1);
    const bool goes_on = (step > 0) == (last_step > 0);
    // A line goes on as it went; a leap is answered by a step back.
    if (std::abs(last_step) < 3) return liking * (goes_on ? 2 : step == -last_step ? 0.25 : 0.5);
    return liking * (goes_on ? 0.1 : distance < 3 ? 2 : 0.3);
}

bool Voice::stumbles_over(int semitones, int step) const {
    const bool is_wide_step = semitones == 3 && std::abs(step) == 1 && !has_gaps_;
    return is_wide_step || semitones == 6 || semitones == 10 || semitones == 11 || semitones > 12;
}

} // namespace zorv

#include "compose/compass.hpp"

#include <algorithm>

namespace zorv {

void Compass::begin_phrase(const PitchPool& pool, bool is_contrast, bool rises) {
    pool_ = &pool;
    palettes_.assign(sketch_.chords.size(), {});
    low_ = 0;
    high_ = static_cast<int>(pool.size()) - 1;
    if (sketch_.request.focus == WaveFocus::WeakSpotRepair) return;
    constexpr int widest = 14;
    for (int i = 0; pitch_of(high_) - pitch_of(low_) > widest; ++i) {
        const bool from_below = is_contrast || i % 3 == 2;
        from_below != is_only_home(from_below ? low_ : high_) ? ++low_ : --high_;
    }
    if (!rises && high_ - low_ >= 5 && !is_only_home(high_)) --high_;
}

/// Without this place the phrase could not end at home.
bool Compass::is_only_home(int place) const {
    const auto is_home = [&](int pitch) { return pitch % 12 == sketch_.tonic(); };
    return is_home(pitch_of(place)) &&
           std::count_if(pool_->begin() + low_, pool_->begin() + high_ + 1, is_home) == 1;
}

int Compass::place_of(u8 pitch) const {
    return static_cast<int>(std::ranges::lower_bound(*pool_, pitch) - pool_->begin());
}

const Palette& Compass::at(u64 tick) {
    const SketchChord& chord = sketch_.chord_at(tick);
    Palette& palette = palettes_[static_cast<std::size_t>(&chord - sketch_.chords.data())];
    if (!palette.notes.empty()) return palette;
    for (const u8 known : *pool_) {
        const u8 pitch = pitch_under(chord, known);
        palette.notes.push_back({pitch, holds(chord.tones, pitch)});
    }
    return palette;
}

int Compass::resting_place(u64 bar, bool is_final, int from) {
    const Palette& palette = at((bar + 1) * sketch_.bar() - 1);
    int best = 0;
    f64 least = 1e9;
    for (int place = low_; place <= high_; ++place) {
        const auto [pitch, is_home] = palette[place];
        const bool is_tonic = pitch % 12 == sketch_.tonic();
        const bool rests = is_final ? is_tonic : !is_tonic && is_home;
        const f64 cost = std::abs(place - from) + 0.1 * place + (rests ? 0 : 100);
        if (cost < least) least = cost, best = place;
    }
    return best;
}

/// Where the chord has a note of the scale raised or lowered, so has the tune. In minor that is the seventh,
/// which takes the sixth along: nobody likes to sing the gap between them. In major the fourth may rise, and
/// third, sixth and seventh may fall. Blue notes stay blue.
u8 Compass::pitch_under(const SketchChord& chord, u8 pitch) const {
    if (holds(chord.tones, pitch) || sketch_.style == PracticeStyle::Blues) return pitch;
    const PitchClasses altered = chord.tones & ~sketch_.key_scale();
    const int above_tonic = (pitch + 12 - sketch_.tonic()) % 12;
    if (sketch_.key.minor) {
        const bool rises = above_tonic == 8 || above_tonic == 10;
        return rises && holds(altered, sketch_.tonic() + 11) ? pitch + 1 : pitch;
    }
    const bool falls = above_tonic == 4 || above_tonic == 9 || above_tonic == 11;
    if (falls && holds(altered, pitch - 1)) return pitch - 1;
    return above_tonic == 5 && holds(altered, pitch + 1) ? pitch + 1 : pitch;
}

} // namespace zorv

#include "compose/left_hand.hpp"

#include "compose/melody.hpp"

#include <algorithm>

namespace zorv {

namespace {

using Strokes = std::vector<Stroke>;

constexpr u8 low_root(u8 root, BassRange range) {
    return static_cast<u8>(range.lowest + (root + 120 - range.lowest) % 12);
}
constexpr u8 from_low_g(int pitch_class) { // 31 to 42
    return static_cast<u8>(pitch_class < 7 ? pitch_class + 36 : pitch_class + 24);
}

/// The cells in turn for as long as the chord lasts.
Strokes cycle(u64 span, u64 step, std::initializer_list<Voicing> cells) {
    Strokes strokes;
    for (u64 i = 0; i < span / step; ++i)
        strokes.push_back({i * step, step, cells.begin()[i % cells.size()]});
    return strokes;
}

Strokes halves(u64 span, const Voicing& first, const Voicing& second) {
    if (span < 1920) return {{0, span, first}};
    return {{0, 960, first}, {960, 960, second}};
}

Strokes shuffle(u64 span, u8 root, u8 fifth) {
    Strokes strokes;
    for (u64 i = 0; i < span / 480; ++i) {
        const Voicing pair = {root, static_cast<u8>(fifth + (i % 2 ? 2 : 0))};
        strokes.push_back({480 * i, 320, pair});
        strokes.push_back({480 * i + 320, 160, pair});
    }
    return strokes;
}

Strokes walk(u64 span, u8 root, u8 third, u8 fifth, u8 next_root) {
    const u8 approach = next_root == 41 ? 42 : next_root - 1; // from below, while there is room
    const u64 beats = span / 480;
    Strokes strokes;
    for (u64 k = 0; k < beats; ++k)
        strokes.push_back({480 * k,
                           480,
                           {k == 0           ? root
                            : k + 1 == beats ? approach
                            : k == 1         ? third
                                             : fifth}});
    return strokes;
}

/// Step by step to the next root where it is far enough, else up and down the chord.
Strokes walk_scale(u64 span, u8 root, u8 next_root, PitchClasses scale) {
    const PitchPool pool = pitches_within(36, 60, scale);
    const auto place = [&](u8 pitch) {
        const auto found = std::ranges::lower_bound(pool, pitch);
        return found == pool.end() ? 0 : static_cast<int>(found - pool.begin());
    };
    const int from = place(root), to = place(next_root), direction = to >= from ? 1 : -1;
    const int beats = static_cast<int>(span / 480), top = static_cast<int>(pool.size()) - 1;
    const bool walks = std::abs(to - from) >= beats - 1;
    constexpr int chord_steps[] = {0, 2, 4, 2};
    Strokes strokes;
    for (int k = 0; k < beats; ++k) {
        const int at = std::clamp(from + (walks ? direction * k : chord_steps[k % 4]), 0, top);
        strokes.push_back({480 * static_cast<u64>(k), 480, {pool[static_cast<std::size_t>(at)]}});
    }
    return strokes;
}

/// A held root, and on the last beat a note beside the next one: on the side where the hand is, a tone of the
/// chord if there is one, and never a tritone above the root. A root that stays gets its fifth.
Strokes lead_on(const SketchChord& chord, u8 root, u8 fifth, u8 next_root, PitchClasses scale) {
    const int side = root > next_root ? 1 : -1;
    u8 step = fifth;
    int least = 100;
    for (const int way : {side, 2 * side, -side, -2 * side}) {
        const int pitch = next_root + way;
        const bool rubs = holds(chord.tones & ~scale, pitch + 1); // against a raised note of the chord
        if (root == next_root || pitch == root || rubs || !holds(chord.tones | scale, pitch)) continue;
        const int cost = (way * side < 0 ? 2 : 0) + (holds(chord.tones, pitch) ? 0 : 1) +
                         (std::abs(pitch - root) % 12 == 6 ? 4 : 0);
        if (cost < least) least = cost, step = static_cast<u8>(pitch);
    }
    const u64 last = chord.duration - 480;
    return {{0, last, {root}}, {last, 480, {step}}};
}

} // namespace

Voicing voice_chord(const SketchChord& chord, bool with_seventh, const Voicing* previous,
                    std::optional<u8> sung) {
    const auto tones = chord_tones(chord.quality).first(with_seventh ? chord_tones(chord.quality).size() : 3);
    const int root = chord.root < 7 ? chord.root + 48 : chord.root + 36;
    Voicing rooted;
    for (const u8 tone : tones) rooted.push_back(static_cast<u8>(root + tone));
    if (!previous) return rooted;

    Voicing best = rooted, inversion = rooted;
    int least = 1000;
    const auto consider = [&](int shift) {
        if (inversion.front() + shift < 43 || inversion.back() + shift > 64) return;
        int moved = sung && inversion.front() % 12 == *sung % 12 ? 8 : 0;
        for (std::size_t i = 0; i < std::min(inversion.size(), previous->size()); ++i)
            moved += std::abs(inversion[i] + shift - (*previous)[i]);
        if (moved >= least) return;
        least = moved;
        best = inversion;
        for (u8& pitch : best) pitch = static_cast<u8>(pitch + shift);
    };
    for (std::size_t i = 0; i < rooted.size(); ++i) {
        consider(-12);
        consider(0);
        inversion.front() += 12; // the next inversion
        std::ranges::rotate(inversion, inversion.begin() + 1);
    }
    return best;
}

BassRange around_tonic(u8 tonic) {
    const u8 home = low_root(tonic, {.lowest = 43});
    const auto lowest = static_cast<u8>(home < 49 ? home - 4 : home - 7);
    return {lowest, static_cast<u8>(lowest + 12)};
}

std::vector<Stroke> accompany(Texture texture, const SketchChord& chord, const SketchChord& next,
                              const Voicing& v, PitchClasses scale, BassRange range) {
    const u64 span = chord.duration;
    const auto tones = chord_tones(chord.quality);
    const u8 root = low_root(chord.root, range), next_root = low_root(next.root, range);
    const u8 third = root + tones[1], fifth = root + tones[2];
    const u8 near_fifth = fifth > range.highest ? fifth - 12 : fifth;
    switch (texture) {
    case Texture::HeldRoot: return {{0, span, {root}}};
    case Texture::RootAndFifth: return halves(span, {root}, {near_fifth});
    case Texture::OpenFifth: return {{0, span, {root, fifth}}};
    case Texture::BrokenQuarters: return cycle(span, 480, {{v[0]}, {v[1]}, {v[2]}, {v[1]}});
    case Texture::Block: return halves(span, v, v);
    case Texture::AlbertiBass: return cycle(span, 240, {{v[0]}, {v[2]}, {v[1]}, {v[2]}});
    case Texture::OomPah: return cycle(span, 480, {{root}, {third, fifth}, {third, fifth}});
    case Texture::BrokenEighths: return cycle(span, 240, {{v[0]}, {v[1]}, {v[2]}, {v[1]}, {v[2]}, {v[1]}});
    case Texture::BoomChick: return cycle(span, 480, {{root}, v});
    case Texture::Shuffle: return shuffle(span, root, fifth);
    case Texture::Dotted: {
        Strokes strokes = {{0, 720, {root}}, {720, 240, {fifth}}};
        if (span >= 1920) strokes.insert(strokes.end(), {{960, 720, {fifth}}, {1680, 240, {root}}});
        return strokes;
    }
    case Texture::Walking: return walk(span, root, third, fifth, next_root);
    case Texture::ScaleWalk: return walk_scale(span, root, next_root, scale);
    case Texture::RootAndFifths: return cycle(span, 480, {{root}, {near_fifth}, {near_fifth}});
    case Texture::RockingFifth: return cycle(span, 720, {{root}, {near_fifth}});
    case Texture::LeadingOn: return lead_on(chord, root, near_fifth, next_root, scale);
    case Texture::Waltz: {
        const Voicing pair = root < 46 ? Voicing{fifth, static_cast<u8>(third + 12)} : Voicing{third, fifth};
        return cycle(span, 480, {{root}, pair, pair});
    }
    case Texture::Boogie: {
        const u8 low = root > 50 ? root - 12 : root, up = low + tones[1], top = low + tones[2];
        return cycle(span, 480, {{low}, {up}, {top}, {static_cast<u8>(top + 2)}});
    }
    case Texture::Stride:
        return cycle(span, 480, {{from_low_g(chord.root)}, v, {from_low_g((chord.root + tones[2]) % 12)}, v});
    case Texture::RollingTenths: {
        const u8 low = chord.root + 36, fifth_up = low + tones[2], octave = low + 12;
        return cycle(
            span, 240,
            {{low}, {fifth_up}, {octave}, {static_cast<u8>(octave + tones[1])}, {octave}, {fifth_up}});
    }
    }
    return {};
}

} // namespace zorv

#include "band/voicing.hpp"

#include "band/chords.hpp"
#include "base/enum_table.hpp"

#include <algorithm>
#include <boost/container/static_vector.hpp>
#include <cmath>
#include <limits>

namespace zorv::band {

namespace {

using Keys = boost::container::static_vector<int, 8>;

constexpr EnumTable<Register, f32> centres{{51, 62, 76}};

/// The tones that a voicing takes, as semitones above the root.
Keys template_of(Voicing voicing, ChordQuality quality) {
    const auto tone = [&](std::optional<u8> role, Keys& keys) {
        if (role) keys.push_back(*role);
    };
    // Without third there may be a second to take its place.
    auto third = third_of(quality);
    if (!third && chord_tone_set(quality) >> 2 & 1) third = 2;
    const auto fifth = fifth_of(quality), seventh = seventh_of(quality);

    Keys keys;
    switch (voicing) {
    case Voicing::Tri:
    case Voicing::Open:
        if (!seventh) keys.push_back(0);
        tone(third, keys);
        tone(fifth, keys);
        tone(seventh, keys);
        break;
    case Voicing::Shell:
        tone(third, keys);
        tone(seventh ? seventh : fifth, keys);
        if (!seventh) keys.push_back(0);
        break;
    case Voicing::Pow:
        keys.push_back(0);
        tone(fifth, keys);
        break;
    case Voicing::Two:
        keys.push_back(third.value_or(0));
        tone(seventh ? seventh : fifth, keys);
        break;
    case Voicing::Oct:
    case Voicing::One: keys.push_back(0); break;
    case Voicing::Gtr:
        for (const u8 interval : chord_tones(quality)) keys.push_back(interval);
    }
    return keys;
}

Keys pitch_classes(const VoicingRequest& request) {
    Keys classes;
    for (const int interval : template_of(request.voicing, request.chord.quality)) {
        const int pitch_class = (request.chord.root + interval) % 12;
        if (classes.empty() || classes.back() != pitch_class) classes.push_back(pitch_class);
    }
    return classes;
}

/// Close position from `key` up, each tone in turn.
Keys stack(int key, std::size_t first, const Keys& classes) {
    Keys keys = {key};
    for (std::size_t n = 1; n < classes.size(); ++n) {
        const int step = (classes[(first + n) % classes.size()] - keys.back() % 12 + 12) % 12;
        keys.push_back(keys.back() + (step == 0 ? 12 : step));
    }
    return keys;
}

/// Calls `take` with every way to play the chord with `key` at the bottom, the one to prefer first.
template <class Take>
void candidates_above(int key, std::size_t position, const Keys& classes, const VoicingRequest& request,
                      Take take) {
    const BandChord& chord = request.chord;
    const BandKey own_key{false, chord.root};
    const auto degree = [&](u8 number) { return int{chord_degree_interval(chord, number, own_key)}; };
    const bool on_root = key % 12 == chord.root;
    Keys close = stack(key, position, classes);
    switch (request.voicing) {
    case Voicing::Open:
        if (close.size() >= 3) {
            Keys open = close;
            open[1] += 12;
            std::ranges::sort(open);
            take(open);
        }
        take(close);
        break;
    case Voicing::Pow:
        if (!on_root) break;
        take(Keys{key, key + degree(5), key + 12});
        take(Keys{key, key + degree(5)});
        break;
    case Voicing::Oct: take(Keys{key, key + 12}); break;
    case Voicing::Gtr:
        if (on_root) { // as the hand lies on the neck
            const int fifth = degree(5);
            Keys shape = {key, key + fifth, key + degree(7), key + 12 + degree(3) % 12, key + 12 + fifth};
            shape.erase(std::unique(shape.begin(), shape.end()), shape.end());
            take(shape);
            shape.resize(std::min<std::size_t>(shape.size(), 4));
            take(shape);
        }
        take(close);
        close.push_back(key + 12);
        take(close);
        break;
    default: take(close);
    }
}

/// Close intervals are clear only from some height on.
bool is_clear(const Keys& keys, const BandInstrument& instrument) {
    constexpr int lowest_for[] = {999, 54, 54, 49, 49, 46, 46, 38, 38, 38}; // by semitones
    for (std::size_t i = 1; i < keys.size(); ++i) {
        const int interval = keys[i] - keys[i - 1];
        if (interval <= 0 || (interval < 10 && keys[i - 1] < lowest_for[interval])) return false;
    }
    return keys.back() <= instrument.highest;
}

template <class A, class B> f32 mean_distance(const A& from, const B& to) {
    f32 sum = 0;
    for (const int key : from) {
        int nearest = 127;
        for (const int other : to) nearest = std::min(nearest, std::abs(key - other));
        sum += static_cast<f32>(nearest);
    }
    return sum / static_cast<f32>(from.size());
}

/// Whether every voice leaps in the same direction, as if the hand were lifted.
bool leaps(std::span<const u8> previous, const Keys& keys) {
    if (previous.size() < 2 || previous.size() != keys.size()) return false;
    bool up = true, down = true;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        up &= keys[i] >= previous[i] + 4;
        down &= keys[i] <= previous[i] - 4;
    }
    return up || down;
}

/// Lower is better.
f32 score(const Keys& keys, const VoicingRequest& request) {
    f32 sum = 0;
    int inside = 0, rough = 0;
    for (const int key : keys) {
        sum += static_cast<f32>(key);
        inside += is_in_any(request.avoid, key);
        rough += request.rough[static_cast<std::size_t>(key)];
    }
    const f32 count = static_cast<f32>(keys.size());
    const f32 centre = centres[request.reg] + request.centre_shift;
    const f32 distance = std::abs(sum / count - centre);
    f32 score =
        0.25f * distance + 60 * static_cast<f32>(inside) + 20 * static_cast<f32>(rough) - 0.4f * count;
    const auto& previous = request.previous;
    if (previous.empty()) return score + 0.5f * distance;
    score += 1.6f * (mean_distance(previous, keys) + mean_distance(keys, previous)) +
             0.5f * static_cast<f32>(std::abs(previous.back() - keys.back()));
    const Voicing v = request.voicing;
    const bool may_leap = v == Voicing::Pow || v == Voicing::Oct || v == Voicing::One;
    return !may_leap && leaps(previous, keys) ? score + 25 : score;
}

} // namespace

std::vector<u8> voice_chord(const VoicingRequest& request) {
    const Keys classes = pitch_classes(request);
    Keys best;
    f32 best_score = std::numeric_limits<f32>::max();
    for (int key = request.instrument.lowest; key <= request.instrument.highest; ++key) {
        const auto position = std::ranges::find(classes, key % 12);
        if (position == classes.end()) continue;
        candidates_above(key, static_cast<std::size_t>(position - classes.begin()), classes, request,
                         [&](const Keys& keys) {
                             if (!is_clear(keys, request.instrument)) return;
                             const f32 s = score(keys, request);
                             if (s >= best_score) return;
                             best = keys;
                             best_score = s;
                         });
    }
    return {best.begin(), best.end()};
}

std::vector<u8> voice_pair(const VoicingRequest& request) {
    constexpr int narrowest = 3, widest = 11;
    constexpr f32 hollow = 6; // without the third
    const BandChord& chord = request.chord;
    const auto is_free = [&](int key) { return is_chord_tone(key, chord) && !is_in_any(request.avoid, key); };
    const auto third = third_of(chord.quality);
    const auto is_third = [&](int key) { return third && (key + 12 - chord.root) % 12 == *third; };

    Keys best;
    f32 best_score = std::numeric_limits<f32>::max();
    for (int low = request.instrument.lowest; low <= request.instrument.highest; ++low)
        for (int high = low + narrowest; high <= low + widest; ++high) {
            const Keys keys = {low, high};
            if (!is_free(low) || !is_free(high) || !is_clear(keys, request.instrument)) continue;
            const f32 s = score(keys, request) + (is_third(low) || is_third(high) ? 0 : hollow);
            if (s >= best_score) continue;
            best = keys;
            best_score = s;
        }
    return {best.begin(), best.end()};
}

u8 pick_key(u8 pitch_class, f32 target, const BandInstrument& instrument, std::span<const KeyRange> avoid) {
    const auto [name, program, lowest, highest] = instrument;
    if (highest < lowest) return lowest;
    const f32 mid = static_cast<f32>(lowest + highest) / 2 - 2;
    u8 best = highest % 12 == pitch_class ? highest : lowest;
    f32 best_cost = std::numeric_limits<f32>::max();
    for (int key = lowest + (pitch_class + 12 - lowest % 12) % 12; key <= highest; key += 12) {
        const f32 k = static_cast<f32>(key);
        const f32 cost =
            std::abs(k - target) + 0.35f * std::abs(k - mid) + (is_in_any(avoid, key) ? 30.f : 0.f);
        if (cost >= best_cost) continue;
        best = static_cast<u8>(key);
        best_cost = cost;
    }
    return best;
}

bool is_in_any(std::span<const KeyRange> ranges, int key) {
    return std::ranges::any_of(ranges, [&](const KeyRange& range) { return range.contains(key); });
}

} // namespace zorv::band

#include "band/voicing.hpp"

#include "band/chords.hpp"
#include "band/way.hpp"
#include "base/enum_table.hpp"

#include <algorithm>
#include <boost/container/static_vector.hpp>
#include <cmath>
#include <limits>
#include <numeric>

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
    constexpr int lowest_for[] = {999, 54, 54, 49, 49, 46, 46, 38, 48, 48}; // by semitones
    for (std::size_t i = 1; i < keys.size(); ++i) {
        const int interval = keys[i] - keys[i - 1];
        if (interval <= 0 || (interval < 10 && keys[i - 1] < lowest_for[interval])) return false;
    }
    return keys.back() <= instrument.highest;
}

/// How far each key of both is from the nearest of the other, on average, added up.
template <class A, class B> f32 distance_between(const A& from, const B& to) {
    std::array<int, 8> nearest_from;
    nearest_from.fill(127);
    int there = 0, back = 0;
    for (const int key : from) {
        int nearest = 127;
        for (std::size_t i = 0; i < to.size(); ++i) {
            const int distance = std::abs(key - to[i]);
            nearest = std::min(nearest, distance);
            nearest_from[i] = std::min(nearest_from[i], distance);
        }
        there += nearest;
    }
    for (std::size_t i = 0; i < to.size(); ++i) back += nearest_from[i];
    return static_cast<f32>(there) / static_cast<f32>(from.size()) +
           static_cast<f32>(back) / static_cast<f32>(to.size());
}

/// Calls `take` with every way to play the chord that is clear enough.
template <class Take> void each_voicing(const VoicingRequest& request, Take take) {
    const Keys classes = pitch_classes(request);
    for (int key = request.instrument.lowest; key <= request.instrument.highest; ++key) {
        const auto position = std::ranges::find(classes, key % 12);
        if (position == classes.end()) continue;
        candidates_above(key, static_cast<std::size_t>(position - classes.begin()), classes, request,
                         [&](const Keys& keys) {
                             if (is_clear(keys, request.instrument)) take(keys);
                         });
    }
}

/// Calls `take` with every two tones of the chord that lie well together.
template <class Take> void each_pair(const VoicingRequest& request, Take take) {
    constexpr int narrowest = 3, widest = 11;
    for (int low = request.instrument.lowest; low <= request.instrument.highest; ++low) {
        if (!is_chord_tone(low, request.chord)) continue;
        for (int high = low + narrowest; high <= low + widest; ++high)
            if (const Keys keys = {low, high};
                is_chord_tone(high, request.chord) && is_clear(keys, request.instrument))
                take(keys);
    }
}

/// What it costs to play these keys, wherever the hand comes from. Lower is better.
f32 cost_of_place(const Keys& keys, const VoicingRequest& request) {
    constexpr int bright = 50; // deeper chords are dark, and in the way of the bass
    constexpr f32 among = 7;   // the learner's keys; twice that on one of them
    constexpr f32 rub = 1;     // little, as it is a matter of moments
    const f32 count = static_cast<f32>(keys.size());
    const f32 mean = static_cast<f32>(std::accumulate(keys.begin(), keys.end(), 0)) / count;
    f32 cost = 0.25f * std::abs(mean - centres[request.reg] - request.centre_shift) - 0.15f * count +
               0.7f * static_cast<f32>(std::max(bright - keys.front(), 0));
    for (const int key : keys) {
        const bool is_taken = request.taken[static_cast<std::size_t>(key)];
        cost += is_in_any(request.avoid, key) ? (is_taken ? 2 * among : among) : is_taken ? rub : 0;
    }
    return cost;
}

/// And what to come there from the chord before.
template <class Before> f32 cost_of_move(const Before& before, const Keys& keys) {
    if (before.empty() || keys.empty()) return 0;
    return 1.6f * distance_between(before, keys) +
           0.5f * static_cast<f32>(std::abs(before.back() - keys.back()));
}

/// Whether two tones say which chord it is: by its third, and its seventh if there is one.
bool is_telling(const Keys& keys, const BandChord& chord) {
    const auto third = third_of(chord.quality), seventh = seventh_of(chord.quality);
    const auto has = [&](u8 tone) {
        return std::ranges::any_of(keys, [&](int key) { return (key + 12 - chord.root) % 12 == tone; });
    };
    return third && has(*third) && (!seventh || has(*seventh));
}

/// One way to play a chord within a row of them.
struct Place {
    Keys keys;
    f32 cost{};
};

/// The chord as the lane wants it, or two telling tones of it; of one that is bare anyway, its fifth below
/// the root, or a single tone.
std::vector<Place> places_for(const VoicingRequest& request) {
    constexpr f32 thin = 1, hollow = 10, lone = 14; // two tones; two that say little; a single one
    constexpr int fourth = 5;
    constexpr Voicing bare[] = {Voicing::Pow, Voicing::Oct, Voicing::One};
    std::vector<Place> places;
    const auto add = [&](const Keys& keys, f32 loss) {
        places.push_back({keys, cost_of_place(keys, request) + loss});
    };
    each_voicing(request, [&](const Keys& keys) { add(keys, 0); });
    if (std::ranges::find(bare, request.voicing) == std::end(bare))
        each_pair(request,
                  [&](const Keys& keys) { add(keys, is_telling(keys, request.chord) ? thin : hollow); });
    else
        for (int key = request.instrument.lowest; key <= request.instrument.highest; ++key)
            if (is_chord_tone(key, request.chord)) {
                const Keys turned = {key, key + fourth};
                const bool is_turned =
                    request.voicing == Voicing::Pow && turned[1] % 12 == request.chord.root;
                if (is_turned && is_clear(turned, request.instrument)) add(turned, thin);
                add({key}, lone);
            }
    if (places.empty()) places.emplace_back();
    return places;
}

} // namespace

std::vector<std::vector<u8>> voice_chords(std::span<const VoicingRequest> requests,
                                          std::span<const u8> before) {
    std::vector<std::vector<Place>> rows;
    for (const VoicingRequest& request : requests) rows.push_back(places_for(request));
    if (!rows.empty())
        for (Place& place : rows.front()) place.cost += cost_of_move(before, place.keys);
    const auto way = easiest_way(
        rows, [](const Place& from, const Place& to) { return cost_of_move(from.keys, to.keys); });
    std::vector<std::vector<u8>> chords;
    for (const Place& place : way) chords.emplace_back(place.keys.begin(), place.keys.end());
    return chords;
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

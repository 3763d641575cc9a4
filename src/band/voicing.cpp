#include "band/voicing.hpp"

#include "band/chords.hpp"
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
template <class Before> bool leaps(const Before& previous, const Keys& keys) {
    if (previous.size() < 2 || previous.size() != keys.size()) return false;
    bool up = true, down = true;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        up &= keys[i] >= previous[i] + 4;
        down &= keys[i] <= previous[i] - 4;
    }
    return up || down;
}

f32 distance_from_centre(const Keys& keys, const VoicingRequest& request) {
    const f32 sum = static_cast<f32>(std::accumulate(keys.begin(), keys.end(), 0));
    return std::abs(sum / static_cast<f32>(keys.size()) - centres[request.reg] - request.centre_shift);
}

/// What it costs to play these keys at all. Lower is better.
f32 cost_of_place(const Keys& keys, const VoicingRequest& request, f32 cost_of_rough = 20) {
    int inside = 0, rough = 0;
    for (const int key : keys) {
        inside += is_in_any(request.avoid, key);
        rough += request.rough[static_cast<std::size_t>(key)];
    }
    return 0.25f * distance_from_centre(keys, request) + 60 * static_cast<f32>(inside) +
           cost_of_rough * static_cast<f32>(rough) - 0.4f * static_cast<f32>(keys.size());
}

/// And what to come there from the chord before.
template <class Before> f32 cost_of_move(const Before& previous, const Keys& keys, Voicing voicing) {
    const f32 cost = 1.6f * (mean_distance(previous, keys) + mean_distance(keys, previous)) +
                     0.5f * static_cast<f32>(std::abs(previous.back() - keys.back()));
    const bool may_leap = voicing == Voicing::Pow || voicing == Voicing::Oct || voicing == Voicing::One;
    return !may_leap && leaps(previous, keys) ? cost + 25 : cost;
}

f32 score(const Keys& keys, const VoicingRequest& request) {
    const f32 place = cost_of_place(keys, request);
    return request.previous.empty() ? place + 0.5f * distance_from_centre(keys, request)
                                    : place + cost_of_move(request.previous, keys, request.voicing);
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

/// Calls `take` with every two tones of the chord beside the learner's keys, and what it costs to lack a
/// third.
template <class Take> void each_pair(const VoicingRequest& request, Take take) {
    constexpr int narrowest = 3, widest = 11;
    constexpr f32 hollow = 6;
    const BandChord& chord = request.chord;
    const auto is_free = [&](int key) { return is_chord_tone(key, chord) && !is_in_any(request.avoid, key); };
    const auto third = third_of(chord.quality);
    const auto is_third = [&](int key) { return third && (key + 12 - chord.root) % 12 == *third; };
    for (int low = request.instrument.lowest; low <= request.instrument.highest; ++low) {
        if (!is_free(low)) continue;
        for (int high = low + narrowest; high <= low + widest; ++high)
            if (const Keys keys = {low, high}; is_free(high) && is_clear(keys, request.instrument))
                take(keys, is_third(low) || is_third(high) ? 0 : hollow);
    }
}

/// One way to play a chord within a row of them.
struct Place {
    Keys whole, keys; // the latter beside the learner's
    f32 cost{};       // with the best way there
    std::size_t before{};
    bool is_among{};
};

/// Deep chords are dark, and in the way of the bass.
f32 darkness(const Keys& keys) {
    constexpr int bright = 50;
    return 0.8f * static_cast<f32>(std::max(bright - keys.front(), 0));
}

std::vector<Place> places_for(const VoicingRequest& request) {
    constexpr std::size_t most = 16;
    constexpr f32 missing = 5, pair = 3; // for each tone without room; for a chord of two
    constexpr f32 rough = 3;             // little: who plays leaves out what would rub at that moment
    const bool is_bare = request.voicing == Voicing::Pow || request.voicing == Voicing::Oct;
    std::vector<Place> places;
    each_voicing(request, [&](const Keys& whole) {
        std::vector<u8> keys(whole.begin(), whole.end());
        std::erase_if(keys, [&](u8 key) { return is_in_any(request.avoid, key); });
        const std::size_t lost = whole.size() - keys.size();
        if (keys.size() < std::min<std::size_t>(whole.size(), is_bare ? 1 : 2)) return;
        if (lost > 0 && !is_bare && is_torn(keys)) return;
        const Keys left(keys.begin(), keys.end());
        places.push_back(
            {whole, left, cost_of_place(left, request, rough) + missing * static_cast<f32>(lost)});
    });
    if (!is_bare && (places.empty() || pitch_classes(request).size() > 1))
        each_pair(request, [&](const Keys& keys, f32 hollow) {
            places.push_back({keys, keys, cost_of_place(keys, request, rough) + hollow + pair});
        });
    if (places.empty()) { // softly among the learner's keys, then
        VoicingRequest among = request;
        among.avoid = {};
        among.rough = {};
        each_voicing(among, [&](const Keys& keys) {
            places.push_back({keys, keys, cost_of_place(keys, among), 0, true});
        });
    }
    for (Place& place : places) place.cost += darkness(place.keys);
    std::ranges::stable_sort(places, {}, &Place::cost);
    places.resize(std::min(places.size(), most));
    return places;
}

} // namespace

std::vector<u8> voice_chord(const VoicingRequest& request) {
    Keys best;
    f32 best_score = std::numeric_limits<f32>::max();
    each_voicing(request, [&](const Keys& keys) {
        const f32 s = score(keys, request);
        if (s >= best_score) return;
        best = keys;
        best_score = s;
    });
    return {best.begin(), best.end()};
}

std::vector<u8> voice_pair(const VoicingRequest& request) {
    Keys best;
    f32 best_score = std::numeric_limits<f32>::max();
    each_pair(request, [&](const Keys& keys, f32 hollow) {
        const f32 s = score(keys, request) + hollow;
        if (s >= best_score) return;
        best = keys;
        best_score = s;
    });
    return {best.begin(), best.end()};
}

std::vector<VoicedChord> voice_chords(std::span<const VoicingRequest> requests) {
    std::vector<std::vector<Place>> rows;
    for (const VoicingRequest& request : requests) {
        std::vector<Place> places = places_for(request);
        const std::vector<Place>* before = rows.empty() ? nullptr : &rows.back();
        for (Place& place : places) {
            f32 least = std::numeric_limits<f32>::max();
            if (!before && !request.previous.empty())
                least = cost_of_move(request.previous, place.keys, request.voicing);
            else if (!before || before->empty())
                least = 0.5f * distance_from_centre(place.keys, request);
            for (std::size_t i = 0; before && i < before->size(); ++i) {
                const Place& from = (*before)[i];
                const f32 cost = from.cost + cost_of_move(from.keys, place.keys, request.voicing);
                if (cost >= least) continue;
                least = cost;
                place.before = i;
            }
            place.cost += least;
        }
        rows.push_back(std::move(places));
    }

    std::vector<VoicedChord> chords(requests.size());
    std::optional<std::size_t> next; // of the row
    for (std::size_t i = rows.size(); i-- > 0;) {
        const auto& row = rows[i];
        if (row.empty()) {
            next.reset();
            continue;
        }
        if (!next)
            next = static_cast<std::size_t>(std::ranges::min_element(row, {}, &Place::cost) - row.begin());
        const Place& place = row[*next];
        chords[i] = {
            {place.keys.begin(), place.keys.end()}, {place.whole.begin(), place.whole.end()}, place.is_among};
        next = place.before;
    }
    return chords;
}

bool is_torn(std::span<const u8> keys) {
    if (keys.size() < 2) return false;
    const bool one_tone = std::ranges::all_of(keys, [&](u8 key) { return (key - keys[0]) % 12 == 0; });
    return one_tone || std::ranges::adjacent_find(keys, [](u8 a, u8 b) { return b - a > 12; }) != keys.end();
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

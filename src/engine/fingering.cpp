#include "engine/fingering.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace zorv {

namespace {

// A key is a pitch for the right hand and a negative pitch for the left, so that keys run from the thumb to
// the little finger in both, and one set of rules serves them.

constexpr bool is_black(int key) { return 0b010101001010 >> std::abs(key) % 12 & 1; }

/// Place among the white keys; a black key stands with the one below it.
constexpr int white_index(int key) {
    constexpr std::array steps = {0, 0, 1, 1, 2, 3, 3, 4, 4, 5, 5, 6};
    return 7 * (std::abs(key) / 12) + steps[std::abs(key) % 12];
}

struct Span {
    int least = 0, most = -1; // semitones from the lower finger's key to the other's; nothing fits here
    bool holds(int distance) const { return distance >= least && distance <= most; }
};
/// What a hand reaches without strain. Less than 0: the finger passes over the thumb.
constexpr Span span_of(int a, int b) {
    constexpr Span spans[5][5] = {
        {{}, {-5, 10}, {-4, 12}, {-3, 14}, {-1, 15}},
        {{}, {}, {1, 5}, {1, 7}, {2, 10}},
        {{}, {}, {}, {1, 4}, {1, 7}},
        {{}, {}, {}, {}, {1, 5}},
        {},
    };
    return a >= 1 && a < b && b <= 5 ? spans[a - 1][b - 1] : Span{};
}

/// What it costs to put two fingers a ≤ b on keys this far apart.
f64 pair_cost(int a, int b, int distance) {
    if (a == b) return distance == 0 ? 0 : std::abs(distance) + 6;
    if (distance == 0) return 5;
    const int natural = 2 * (b - a);
    const int slack = std::max(0, distance - natural - 1 - (a == 1));
    const Span span = span_of(a, b);
    const int over = std::max({0, span.least - distance, distance - span.most});
    return 0.35 * std::abs(distance - natural) + 0.8 * slack + 8.0 * over;
}

/// By both fingers and the way between the keys, from -9 to 9: asked for millions of times.
using MoveCosts = std::array<std::array<std::array<f64, 19>, 6>, 6>;
const MoveCosts move_costs = [] {
    MoveCosts costs{};
    for (int from = 1; from <= 5; ++from)
        for (int to = 1; to <= 5; ++to)
            for (int way = -9; way <= 9; ++way) {
                const int distance = from <= to ? way : -way;
                costs[from][to][way + 9] =
                    pair_cost(std::min(from, to), std::max(from, to), distance) + (distance < 0 ? 2 : 0);
            }
    return costs;
}();

f64 move_cost(int from_key, int from_finger, int to_key, int to_finger) {
    const int way = to_key - from_key;
    return std::abs(way) >= 10 ? 0.1 * std::abs(way) + 2 : move_costs[from_finger][to_finger][way + 9];
}

/// The notes that one hand begins at the same time, by key.
struct Chord {
    std::vector<std::size_t> notes;
    std::vector<int> keys;
    f64 start{}, end{}; // ms
};

std::vector<Chord> chords_of(std::span<const NoteEvent> notes, Hand hand) {
    const auto key_of = [&](std::size_t note) {
        return hand == Hand::Left ? -int{notes[note].pitch_midi} : int{notes[note].pitch_midi};
    };
    std::vector<std::size_t> order;
    for (std::size_t i = 0; i < notes.size(); ++i)
        if (notes[i].hand == hand) order.push_back(i);
    std::ranges::stable_sort(order, {},
                             [&](std::size_t i) { return std::pair(notes[i].start_tick, key_of(i)); });

    std::vector<Chord> chords;
    for (const std::size_t i : order) {
        const NoteEvent& note = notes[i];
        if (chords.empty() || notes[chords.back().notes.front()].start_tick != note.start_tick)
            chords.push_back({{}, {}, note.start_ms, note.start_ms});
        Chord& chord = chords.back();
        chord.notes.push_back(i);
        chord.keys.push_back(key_of(i));
        chord.end = std::max(chord.end, note.start_ms + note.duration_ms);
    }
    return chords;
}

/// Keys under a hand that stays where it is, each with the finger on it.
struct Position {
    struct Key {
        int key{}, finger{};
        int notes{}; // that play it
    };
    std::array<Key, 5> keys{};
    std::size_t size = 0;

    std::span<const Key> all() const { return {keys.data(), size}; }
    int reach() const { return keys[size - 1].key - keys[0].key; }

    int finger_on(int key) const {
        for (const Key& each : all())
            if (each.key == key) return each.finger;
        return 0;
    }

    /// False when it would need a sixth finger.
    bool add(int key) {
        std::size_t at = 0;
        while (at < size && keys[at].key < key) ++at;
        if (at == size || keys[at].key != key) {
            if (size == keys.size()) return false;
            std::copy_backward(keys.begin() + at, keys.begin() + size, keys.begin() + size + 1);
            keys[at] = {key, 0, 0};
            ++size;
        }
        ++keys[at].notes;
        return true;
    }

    void use_fingers(unsigned mask) {
        for (std::size_t i = 0; i < size; ++i, mask &= mask - 1) keys[i].finger = std::countr_zero(mask) + 1;
    }
};

/// How well the fingers lie on the keys of a position; none when a hand cannot do it. A hand that `stays` for
/// more than one chord must hold them all at ease.
std::optional<f64> shape_cost(const Position& position, bool stays) {
    const auto keys = position.all();
    f64 cost = 0;
    for (std::size_t i = 0; i + 1 < keys.size(); ++i) {
        const int distance = keys[i + 1].key - keys[i].key;
        if (stays && !span_of(keys[i].finger, keys[i + 1].finger).holds(distance)) return {};
        cost += pair_cost(keys[i].finger, keys[i + 1].finger, distance);
    }
    const bool wide_chord = !stays && position.reach() >= 8;
    for (std::size_t i = 0; i < keys.size(); ++i)
        for (std::size_t j = i + 1; j < keys.size(); ++j) {
            const int distance = keys[j].key - keys[i].key;
            const int most = span_of(keys[i].finger, keys[j].finger).most;
            if (wide_chord) {
                if (j >= i + 2) cost += 8.0 * std::max(0, distance - most);
                continue;
            }
            const int white_keys = std::abs(white_index(keys[j].key) - white_index(keys[i].key));
            if (distance <= 7 && keys[j].finger - keys[i].finger + 1 < white_keys)
                cost += 6; // a needless stretch
            if (stays && j >= i + 2 && distance > most) return {};
        }
    if (stays) cost += 0.5 * std::max(0, position.reach() - 9);
    return cost;
}

/// What it costs that weak fingers play, and that thumb or little finger play black keys.
f64 finger_cost(const Position& position) {
    f64 cost = 0;
    for (const auto& [key, finger, notes] : position.all()) {
        if (finger == 1 && is_black(key)) cost += std::min(3.0 * notes, 6.0);
        if (finger == 5 && is_black(key)) cost += std::min(0.5 * notes, 1.0);
        if (finger == 4) cost += std::min(0.1 * notes, 0.2);
    }
    return cost;
}

/// What it costs to go from one position to the next, between its last chord and the other's first.
f64 change_cost(const Position& from, const Chord& last, const Position& to, const Chord& first) {
    const int low = last.keys.front(), high = last.keys.back();
    const int next_low = first.keys.front(), next_high = first.keys.back();
    f64 cost = (move_cost(low, from.finger_on(low), next_low, to.finger_on(next_low)) +
                move_cost(high, from.finger_on(high), next_high, to.finger_on(next_high))) /
               2;
    const bool has_time = first.start - last.start > 900 || first.start - last.end > 200;
    cost = has_time ? 0.2 * cost + 2.5 : cost + 4;
    for (const auto& [key, finger, notes] : to.all())
        if (const int before = from.finger_on(key); before != 0 && before != finger) cost += 2.5;
    if (last.end - first.start > 60) cost += 4;
    return cost;
}

struct Fingered {
    std::size_t note{};
    u8 finger{};
};

/// Looks for the cheapest row of hand positions, keeping the best few ways to reach each chord. `wished`
/// holds a finger for each note, or 0. A chord of more than five keys has no fingers, and then neither has
/// the hand.
std::vector<Fingered> search_fingers(std::span<const Chord> chords, std::span<const u8> wished) {
    constexpr std::size_t kept_ways = 12, longest_position = 48;
    struct Way {
        Position position;
        f64 cost{};
        std::size_t start{};    // its first chord
        std::size_t previous{}; // index among the ways that end there
    };
    std::vector<std::vector<Way>> ways(chords.size() + 1); // by the chord behind their last one
    ways[0].push_back({});

    // The cheapest way into a position depends on its first chord and its fingers only: a position that goes
    // on for longer has the same keys, or more of them and so more fingers.
    struct Arrival {
        f64 cost = std::numeric_limits<f64>::infinity();
        std::size_t previous{};
    };
    std::vector<std::array<std::optional<Arrival>, 32>> arrivals(chords.size());
    const auto arrive = [&](const Position& position, std::size_t start) {
        Arrival best;
        for (std::size_t i = 0; i < ways[start].size(); ++i) {
            const Way& way = ways[start][i];
            const f64 change =
                start == 0 ? 0 : change_cost(way.position, chords[start - 1], position, chords[start]);
            if (way.cost + change < best.cost) best = {way.cost + change, i};
        }
        return best;
    };

    std::vector<std::pair<int, int>> wishes; // key, finger
    for (std::size_t end = 1; end <= chords.size(); ++end) {
        auto& best = ways[end];
        best.reserve(kept_ways);
        Position position;
        std::array<std::optional<f64>, 32> shapes; // by set of fingers
        std::size_t shaped_keys = 0;
        wishes.clear();
        for (std::size_t start = end; start-- > 0 && end - start <= longest_position;) {
            const Chord& first = chords[start];
            const std::size_t length = end - start;
            if (ways[start].empty()) break;
            if (!std::ranges::all_of(first.keys, [&](int key) { return position.add(key); })) break;
            if (length > 1 && position.reach() > 12) break;
            for (std::size_t i = 0; i < first.notes.size(); ++i)
                if (const u8 finger = wished[first.notes[i]]) wishes.emplace_back(first.keys[i], finger);

            const bool new_shape = position.size != shaped_keys || length == 2;
            shaped_keys = position.size;
            for (unsigned mask = 1; mask < 32; ++mask) {
                if (static_cast<std::size_t>(std::popcount(mask)) != position.size) continue;
                position.use_fingers(mask);
                if (new_shape) shapes[mask] = shape_cost(position, length > 1);
                if (!shapes[mask]) continue;
                f64 cost = *shapes[mask] + finger_cost(position);
                for (const auto& [key, finger] : wishes)
                    if (position.finger_on(key) != finger) cost += 0.7;
                auto& arrival = arrivals[start][mask];
                if (!arrival) arrival = arrive(position, start);
                cost += arrival->cost;

                if (best.size() == kept_ways) {
                    if (cost >= best.back().cost) continue;
                    best.pop_back();
                }
                best.insert(std::ranges::upper_bound(best, cost, {}, &Way::cost),
                            {position, cost, start, arrival->previous});
            }
        }
    }

    std::vector<Fingered> fingers;
    if (ways.back().empty()) return fingers;
    for (std::size_t end = chords.size(), index = 0; end > 0;) {
        const Way& way = ways[end][index];
        for (const Chord& chord : chords.subspan(way.start, end - way.start))
            for (std::size_t i = 0; i < chord.notes.size(); ++i)
                fingers.push_back({chord.notes[i], static_cast<u8>(way.position.finger_on(chord.keys[i]))});
        end = way.start;
        index = way.previous;
    }
    return fingers;
}

/// Music on five neighbouring white keys needs no search: the hand lies still, on C or G if it can.
std::vector<Fingered> five_finger_position(std::span<const Chord> chords, Hand hand) {
    int low = std::numeric_limits<int>::max(), high = 0;
    for (const Chord& chord : chords)
        for (const int key : chord.keys) {
            if (is_black(key)) return {};
            low = std::min(low, white_index(key));
            high = std::max(high, white_index(key));
        }
    if (chords.empty() || high - low >= 5) return {};
    const int c = low / 7 * 7, g = c + 4;
    const int base = high <= c + 4 ? c : low >= g && high <= g + 4 ? g : low;

    std::vector<Fingered> fingers;
    for (const Chord& chord : chords)
        for (std::size_t i = 0; i < chord.notes.size(); ++i) {
            const int place = white_index(chord.keys[i]) - base;
            fingers.push_back({chord.notes[i], static_cast<u8>(hand == Hand::Right ? place + 1 : 5 - place)});
        }
    return fingers;
}

void put_fingers(std::span<NoteEvent> notes, std::span<const Fingered> fingers) {
    for (const auto& [note, finger] : fingers) notes[note].finger = finger;
}

void finger_hand(std::span<NoteEvent> notes, std::span<const Chord> chords, Hand hand) {
    auto fingers = five_finger_position(chords, hand);
    if (fingers.empty()) fingers = search_fingers(chords, std::vector<u8>(notes.size()));
    put_fingers(notes, fingers);
}

class FingerCheck {
public:
    FingerCheck(std::span<const NoteEvent> notes, std::span<const Chord> chords)
        : notes_(notes), chords_(chords) {}

    std::vector<FingeringFault> run() {
        check_chords();
        check_steps();
        check_repeated_keys();
        return std::move(faults_);
    }

private:
    int finger(std::size_t note) const { return notes_[note].finger.value_or(0); }
    void add(std::size_t note, std::string_view reason) { faults_.push_back({note, reason}); }

    void check_chords() {
        const bool has_white = std::ranges::any_of(
            chords_, [](const Chord& chord) { return !std::ranges::all_of(chord.keys, is_black); });
        for (const Chord& chord : chords_) {
            for (std::size_t i = 0; i < chord.notes.size(); ++i) {
                if (finger(chord.notes[i]) == 0)
                    add(chord.notes[i], "no finger");
                else
                    check_pairs(chord, i);
            }
            if (chord.notes.size() == 1 && has_white && finger(chord.notes[0]) == 1 &&
                is_black(chord.keys[0]))
                add(chord.notes[0], "thumb on a black key");
        }
    }

    void check_pairs(const Chord& chord, std::size_t i) {
        const int a = finger(chord.notes[i]);
        const bool narrow = chord.keys.back() - chord.keys.front() <= 7;
        for (std::size_t j = i + 1; j < chord.notes.size(); ++j) {
            const int b = finger(chord.notes[j]), distance = chord.keys[j] - chord.keys[i];
            if (b == 0 || distance == 0) continue;
            if (b <= a || distance > span_of(a, b).most || (a == 2 && b == 5 && distance == 1))
                add(chord.notes[j], "a chord the hand cannot hold");
            else if (narrow && b - a + 1 < std::abs(white_index(chord.keys[j]) - white_index(chord.keys[i])))
                add(chord.notes[j], "a needless stretch");
        }
    }

    void check_steps() {
        for (std::size_t i = 1; i < chords_.size(); ++i) {
            const Chord &from = chords_[i - 1], &to = chords_[i];
            if (from.notes.size() != 1 || to.notes.size() != 1) continue;
            const int a = finger(from.notes[0]), b = finger(to.notes[0]), step = to.keys[0] - from.keys[0];
            if (a == 0 || b == 0 || step == 0 || std::abs(step) > 9) continue;
            const f64 gap = to.start - from.end;
            if (a == b) {
                if (gap < 150) add(to.notes[0], "one finger slides to the next key");
            } else if (gap < 400 && !span_of(std::min(a, b), std::max(a, b)).holds(a < b ? step : -step)) {
                add(to.notes[0], "a stretch");
            }
        }
    }

    /// Walks back from each note for as long as a still hand could have played all keys.
    void check_repeated_keys() {
        std::vector<std::pair<std::size_t, int>> played; // note, key
        for (const Chord& chord : chords_)
            for (std::size_t i = 0; i < chord.notes.size(); ++i) {
                const auto [note, key] = std::pair(chord.notes[i], chord.keys[i]);
                std::vector<int> met = {key};
                int low = key, high = key;
                for (auto before = played.rbegin(); before != played.rend(); ++before) {
                    if (before->second == key) {
                        const int now = finger(note), then = finger(before->first);
                        if (now != 0 && then != 0 && now != then)
                            add(note, "a still hand changes the finger of a key");
                        break;
                    }
                    if (std::ranges::find(met, before->second) == met.end()) met.push_back(before->second);
                    low = std::min(low, before->second);
                    high = std::max(high, before->second);
                    if (met.size() > 5 || high - low >= 9) break;
                }
                played.emplace_back(note, key);
            }
    }

    std::span<const NoteEvent> notes_;
    std::span<const Chord> chords_;
    std::vector<FingeringFault> faults_;
};

void settle_hand(std::span<NoteEvent> notes, Hand hand) {
    const auto chords = chords_of(notes, hand);
    const std::size_t faults = FingerCheck(notes, chords).run().size();
    if (faults == 0) return;

    std::vector<u8> old(notes.size());
    bool has_fingers = false;
    for (std::size_t i = 0; i < notes.size(); ++i) {
        const u8 finger = notes[i].finger.value_or(0);
        if (finger >= 1 && finger <= 5) old[i] = finger;
        has_fingers |= notes[i].hand == hand && old[i] != 0;
    }
    if (!has_fingers) return finger_hand(notes, chords, hand);

    put_fingers(notes, search_fingers(chords, old));
    if (FingerCheck(notes, chords).run().size() < faults) return;
    for (const Chord& chord : chords)
        for (const std::size_t note : chord.notes)
            if (old[note] != 0) notes[note].finger = old[note];
}

} // namespace

void assign_piano_fingers(std::span<NoteEvent> notes) {
    for (const Hand hand : {Hand::Right, Hand::Left}) finger_hand(notes, chords_of(notes, hand), hand);
}

void settle_piano_fingers(std::span<NoteEvent> notes) {
    for (const Hand hand : {Hand::Right, Hand::Left}) settle_hand(notes, hand);
}

std::vector<FingeringFault> check_piano_fingering(std::span<const NoteEvent> notes, Hand hand) {
    return FingerCheck(notes, chords_of(notes, hand)).run();
}

} // namespace zorv

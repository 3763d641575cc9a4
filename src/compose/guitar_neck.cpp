/*
 * Works out which pitches a guitarist can reach in each phrase, and on which string and fret. A
 * fretted tune gets two hand places, drawn with the dice: one for phrases of section 0, one for
 * the rest. The scale notes under each hand are gathered and, where there are too many, cut to a
 * window around a note to work in or a tonic. place_beside then serves single notes from outside
 * such a pool. Pools stay sorted by pitch, as the searches and windows rely on neighbours.
 */
#include "compose/guitar_neck.hpp"

#include <algorithm>
#include <tuple>

namespace zorv {

namespace {

using enum Skill;

// String 1 is the last entry of open_midi, so the strings are walked from there backwards. A pitch
// found twice keeps its first place: with open strings 59 and 64, pitch 64 stays on open string 1,
// and fret 5 of string 2 is passed over.
NeckPool neck_pool(const GuitarTuning& tuning, std::size_t strings, int low, int high, PitchClasses scale) {
    NeckPool pool;
    const std::size_t count = std::min(strings, tuning.open_midi.size());
    for (std::size_t string = 1; string <= count; ++string) {
        const int open = tuning.open_midi[tuning.open_midi.size() - string];
        for (int fret = low; fret <= high; ++fret) {
            const auto pitch = static_cast<u8>(open + fret);
            if (holds(scale, pitch) && std::ranges::find(pool, pitch, &PlacedPitch::pitch) == pool.end())
                pool.push_back({pitch, {static_cast<u8>(string), static_cast<u8>(fret)}});
        }
    }
    std::ranges::sort(pool, {}, &PlacedPitch::pitch);
    return pool;
}

/// Where the hand can stand for the notes to work in, and for the second half of the tune.
class HandPlaces {
public:
    HandPlaces(const Sketch& sketch, Dice& dice) : sketch_(sketch) {
        std::vector<int> frets = {0};
        if (sketch.has(Skill::Positions) && sketch.request.focus != WaveFocus::RhythmGroove) {
            frets.insert(frets.end(), {2, 5, 7});
            if (sketch.has(HighNeck)) frets.insert(frets.end(), {9, 12});
        }
        if (!sketch.request.frozen) { // a hand further up for whom wants more
            // An aim of 1500 asks for fret 5, which keeps 0, 2, 5, 7 and 9 but not 12. The clamp
            // to the highest known fret makes sure that some place is left.
            const f64 wanted = std::clamp<f64>((sketch.aim.pitch - 1250) / 50, 0, frets.back());
            std::erase_if(frets, [&](int fret) { return std::abs(fret - wanted) > 5; });
        }
        // Only the places that reach the most focus pitches stay. Without focus pitches each
        // scores zero, and none is dropped.
        std::size_t most = 0;
        for (const int fret : frets) most = std::max(most, reached(pool_at(fret)));
        std::erase_if(frets, [&](int fret) { return reached(pool_at(fret)) < most; });
        const int first = dice.pick(frets);
        std::erase_if(frets, [&](int fret) { return fret == first || std::abs(fret - first) > 5; });
        int second = first;
        // With focus pitches the hand stays where it is, so that both pools hold the same notes.
        const bool may_move = !frets.empty() && sketch.request.focus_pitches.empty();
        if (may_move && dice.word() >= 0x4ccccccccccccc00) second = dice.pick(frets);
        pools_ = {window(pool_at(first)), window(pool_at(second))};
    }

    const NeckPool& of(const PhrasePlan& phrase) const { return pools_[phrase.section != 0]; }

private:
    NeckPool pool_at(int fret) const {
        const bool low_strings = sketch_.has(LowStrings);
        const std::size_t strings = !low_strings ? 3 : sings_low() ? 255 : 4;
        const auto up_to = [&](int reach) {
            return neck_pool(sketch_.request.tuning, strings, fret, fret + reach, sketch_.tune_scale());
        };
        if (sketch_.request.frozen) return up_to(fret > 0 ? 4 : 3);
        // The easiest tunes leave out what lies far, where that leaves enough.
        if (fret == 0 && strings <= 4 && sketch_.aim.pitch < 1000)
            if (NeckPool easy = up_to(2); knows_its_mode(easy)) return easy;
        return up_to(fret > 0 || low_strings ? 4 : 3); // without the fourth fret there is no low F sharp
    }

    /// Whether one can hear from these notes that the key is major or minor.
    bool knows_its_mode(const NeckPool& pool) const {
        const auto home =
            std::ranges::find(pool, sketch_.tonic(), [](PlacedPitch p) { return p.pitch % 12; });
        // Only the third above the lowest tonic counts: for a C at 60 that is 63 in minor and 64
        // in major.
        const int third = home == pool.end() ? 0 : home->pitch + (sketch_.key.minor ? 3 : 4);
        return std::ranges::find(pool, third, &PlacedPitch::pitch) != pool.end();
    }

    /// Riffs growl on the two lowest strings; a tune would only mumble there.
    bool sings_low() const {
        const auto& [request, style] = std::tie(sketch_.request, sketch_.style);
        const auto& open = request.tuning.open_midi;
        return request.frozen || style == PracticeStyle::Rock || style == PracticeStyle::Blues ||
               std::ranges::any_of(request.focus_pitches, [&](u8 pitch) {
                   return open.size() >= 4 && pitch < open[open.size() - 4];
               });
    }

    std::size_t reached(const NeckPool& pool) const {
        const auto& wanted = sketch_.request.focus_pitches;
        return static_cast<std::size_t>(std::ranges::count_if(wanted, [&](u8 pitch) {
            return std::ranges::any_of(
                pool, [&](const PlacedPitch& p) { return p.pitch == pitch || p.pitch == pitch + 1; });
        }));
    }

    /// A few notes around the one that matters.
    NeckPool window(const NeckPool& pool) const {
        const bool is_groove = sketch_.request.focus == WaveFocus::RhythmGroove;
        const std::size_t limit =
            is_groove ? 5
            : sketch_.request.frozen
                ? 11
                : static_cast<std::size_t>(std::clamp(7 + (sketch_.aim.pitch - 900) / 40, 7.0, 14.0));
        if (pool.size() <= limit) return pool;
        // A groove starts one note below the centre; other windows have it near their middle.
        // Close to the top the window slides down to stay full: with 17 notes, a limit of 7 and
        // centre 15 it starts at 10, not 12.
        const std::size_t centre = centre_of(pool), half = is_groove ? 1 : limit / 2;
        std::size_t start = std::min(centre - std::min(centre, half), pool.size() - limit);
        std::size_t end = start + limit;
        // Stretching to the nearest tonic may take the window past its limit, but leaves the tune
        // a note to come home to.
        if (const auto home = nearest_tonic(pool, centre); home && !sketch_.request.frozen) {
            start = std::min(start, *home);
            end = std::max(end, *home + 1);
        }
        return {pool.begin() + static_cast<std::ptrdiff_t>(start),
                pool.begin() + static_cast<std::ptrdiff_t>(end)};
    }

    // Needs a pool with notes in it; window returns small pools before it asks. A focus pitch
    // above the whole pool gives the last index.
    std::size_t centre_of(const NeckPool& pool) const {
        const auto& wanted = sketch_.request.focus_pitches;
        if (!wanted.empty()) {
            const auto found = std::ranges::lower_bound(pool, wanted.front(), {}, &PlacedPitch::pitch);
            return std::min<std::size_t>(static_cast<std::size_t>(found - pool.begin()), pool.size() - 1);
        }
        const std::size_t middle = pool.size() * 3 / 5;
        return nearest_tonic(pool, middle).value_or(middle);
    }

    std::optional<std::size_t> nearest_tonic(const NeckPool& pool, std::size_t to) const {
        const auto distance = [&](std::size_t i) { return i < to ? to - i : i - to; };
        std::optional<std::size_t> best;
        // Of two tonics equally far away the lower one stays, as only a smaller distance replaces
        // it.
        for (std::size_t i = 0; i < pool.size(); ++i)
            if (pool[i].pitch % 12 == sketch_.tonic() && (!best || distance(i) < distance(*best))) best = i;
        return best;
    }

    const Sketch& sketch_;
    std::array<NeckPool, 2> pools_;
};

} // namespace

std::vector<NeckPool> neck_pools(const Sketch& sketch, Dice& dice) {
    std::vector<NeckPool> pools;
    if (sketch.has(Fretted)) {
        const HandPlaces places(sketch, dice);
        for (const PhrasePlan& phrase : sketch.phrases) pools.push_back(places.of(phrase));
    } else {
        // Without fretting there are just the open notes of up to four strings. The mask lets all
        // twelve pitch classes through, so the key takes none away.
        pools.assign(sketch.phrases.size(), neck_pool(sketch.request.tuning, 4, 0, 0, 0xFFF));
    }
    return pools;
}

std::optional<StringPosition> place_beside(const NeckPool& pool, u8 pitch, const GuitarTuning& tuning) {
    int low = 255, high = 0;
    for (const PlacedPitch& known : pool)
        if (known.place.fret > 0) {
            low = std::min<int>(low, known.place.fret);
            high = std::max<int>(high, known.place.fret);
        }
    // Open strings don't show where the hand is, so without a fretted note low is still 255. An
    // empty pool then counts as frets 0 to 3, one of open strings alone as fret 0.
    if (low > high) low = 0, high = pool.empty() ? 3 : 0;
    std::optional<StringPosition> best;
    int least = 255;
    for (std::size_t string = 1; string <= tuning.open_midi.size(); ++string) {
        const int fret = pitch - tuning.open_midi[tuning.open_midi.size() - string];
        if (fret < 0 || fret > 20) continue;
        // With the hand at frets 5 to 9, fret 3 costs 2 and fret 10 costs 1, while an open string
        // is free. On equal cost the lower string number stays.
        const int way = fret == 0 ? 0 : std::max(low - fret, 0) + std::max(fret - high, 0);
        if (way >= least) continue;
        least = way;
        best = {static_cast<u8>(string), static_cast<u8>(fret)};
    }
    return best;
}

} // namespace zorv

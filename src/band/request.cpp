/*
 * Checks a request before the band plans anything with it, and words the errors. The rules stand
 * in one table, and the first that fails becomes the error. Lists may be empty, except for the
 * channels.
 */
#include "band/request.hpp"

#include "core/score.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <numeric>

namespace zorv::band {

namespace {

bool supported(const BandMetre& metre) {
    const u8 d = metre.denominator;
    return metre.numerator >= 1 && metre.numerator <= 32 && (d == 2 || d == 4 || d == 8 || d == 16);
}

// No groups at all is fine. A zero would not change the sum, so it is looked for separately: 3 2 2
// fits 7, and 3 0 4 does not.
bool groups_fit(const BandMetre& metre) {
    const auto& groups = metre.groups;
    return groups.empty() || (std::ranges::find(groups, 0) == groups.end() &&
                              std::reduce(groups.begin(), groups.end(), 0u) == metre.numerator);
}

// Strict: two entries on one tick fail.
template <class List> bool rises(const List& list) {
    return std::ranges::adjacent_find(list, [](auto& a, auto& b) { return a.tick >= b.tick; }) == list.end();
}
// Equal ticks pass, as player notes struck together need.
template <class List> bool never_falls(const List& list) {
    return std::ranges::is_sorted(list, {}, [](auto& entry) { return entry.tick; });
}

} // namespace

std::string BandError::text() const {
    if (kind == UnknownStyle) return fmt::format("unknown backing style '{}'", detail);
    return "invalid band request: " + detail;
}

BandResult<void> validate_band_request(const BandRequest& r) {
    const auto all = [](const auto& list, auto good) { return std::ranges::all_of(list, good); };
    // Every condition is worked out before the first is looked at, so each must be computable even
    // where an earlier one fails. At 480 ppqn the longest score has 38,400,000 ticks. A tempo that
    // is not a number fails both comparisons.
    const struct {
        bool holds;
        const char* otherwise;
    } rules[] = {
        {r.ppqn >= 24 && r.ppqn <= 10'000, "ppqn must be 24-10000"},
        {r.length <= u64{r.ppqn} * 80'000, "the score is too long"},
        {r.pickup <= r.length, "the pickup is longer than the score"},
        {all(r.metres, supported), "unsupported metre"},
        {all(r.metres, groups_fit), "metre groups must add up to the numerator"},
        {all(r.tempo, [](auto& t) { return t.bpm > 5 && t.bpm < 1000; }), "tempo out of range"},
        {rises(r.chords) && rises(r.sections) && rises(r.metres) && never_falls(r.tempo) &&
             never_falls(r.player_notes),
         "chords, sections, metres, tempo and player notes must be sorted"},
        {all(r.chords, [](auto& c) { return c.root < 12 && c.sounding_bass() < 12; }),
         "chord roots are pitch classes 0-11"},
        {!r.channels.empty() && all(r.channels, [](u8 c) { return c < 16 && c != percussion_channel; }),
         "channels must be 0-15 without 9"},
    };
    for (const auto& [holds, otherwise] : rules)
        if (!holds) return fail(BandError{BandError::Invalid, otherwise});
    return {};
}

} // namespace zorv::band

#include "guitar/onsets.hpp"

#include <cmath>
#include <numeric>
#include <utility>

namespace zorv {

namespace {

constexpr f64 remembered_ms = 330;
constexpr f64 one_pluck_ms = 40;  // pick and string are heard apart, and are one
constexpr f64 same_strum_ms = 95; // from string to string
constexpr f64 strum_heard_ms = 100;

constexpr LinearPredictor all_partials{40, 1024}, lowest_partials{32, 160};

/// Of what came since a sample of the input.
f64 newest_residual_db(const ThinnedSignal& sound, u64 begin, const LinearPredictor& predictor) {
    const u64 position = sound.position_of(begin);
    return position < predictor.fitted
               ? silence_db
               : residual_db(predictor, sound.between(position - predictor.fitted, sound.end()));
}

} // namespace

f64 PluckFinder::gate_db() const { return std::max(gate_db_, std::min(floor_db_ + 5, -42.0)); }

f64 PluckFinder::level_db() const { return highest(levels_.newest(rules_.recent_levels), silence_db); }

PluckRecord PluckFinder::strum(const PluckRecord& last_string) const {
    constexpr auto heard = static_cast<u64>(strum_heard_ms * string_rate / 1000);
    PluckRecord strum = last_string;
    strum.touched = last_string.first.touched;
    strum.undisturbed_since = last_string.first.undisturbed_since;
    strum.released = std::max(last_string.released, samples_ - std::min(samples_, heard));
    return strum;
}

f64 PluckFinder::strum_began_ms(std::size_t strings, f64 after_ms) const {
    constexpr f64 slowest_ms = 60, heard_after_ms = 42;
    const f64 heard_ms = 1000 * static_cast<f64>(samples_) / string_rate - heard_after_ms;
    auto string = std::find_if(plucks.rbegin(), plucks.rend(),
                               [&](const PluckRecord& p) { return p.touched_ms <= heard_ms; });
    if (string == plucks.rend()) return plucks.front().touched_ms;
    // One among them may be too soft to be noticed.
    const f64 earliest_ms =
        std::max(string->latest_ms - slowest_ms * static_cast<f64>(strings - 1), after_ms);
    f64 began_ms = string->touched_ms;
    while (++string != plucks.rend() && string->touched_ms >= earliest_ms &&
           began_ms - string->touched_ms < same_strum_ms + slowest_ms)
        began_ms = string->touched_ms;
    return began_ms;
}

/// Of an onset now; 0 when there is none.
f64 PluckFinder::strength(f64 residual_db, f64 least_strength_db) {
    f64 usual = residual_db, low = residual_db;
    if (residuals_.size() >= 10) {
        const auto past = residuals_.all().first(residuals_.size() - rules_.newest_left_out);
        usual = ranked(past, past.size() / 2);
        low = ranked(past.last(8), 1);
    }
    const f64 lowest_newest = lowest(residuals_.newest(3), std::numeric_limits<f64>::infinity());
    const f64 relative_db = residual_db - level_db();
    const bool jumps = relative_residuals_.size() >= 10 &&
                       relative_db - ranked(relative_residuals_.all(), relative_residuals_.size() / 2) >= 7;
    residuals_.push(residual_db);
    relative_residuals_.push(relative_db);

    const f64 rise_db = residual_db - std::min(usual, low + 1.5);
    const f64 strength = jumps && rise_db >= 1 ? std::max(rise_db, least_strength_db + 0.5) : rise_db;
    return strength >= least_strength_db && residual_db >= lowest_newest + 2 ? strength : 0;
}

/// A thumb on a low string hardly moves what rings above it. Among the lowest partials alone it stands out.
bool PluckFinder::is_soft_onset(f64 low_residual_db) {
    f64 usual_db = low_residual_db;
    if (low_residuals_.size() >= 10) {
        const auto past = low_residuals_.all().first(low_residuals_.size() - 2);
        usual_db = ranked(past, past.size() / 2);
    }
    low_residuals_.push(low_residual_db);
    return low_residual_db - usual_db >= rules_.low_rise_db;
}

void PluckFinder::measure_level(std::span<const f64, string_hop> hop) {
    powers_.push(std::inner_product(hop.begin(), hop.end(), hop.begin(), 0.0) / string_hop);
    const auto some = powers_.newest(rules_.level_hops);
    const f64 now_db =
        power_db(std::accumulate(some.begin(), some.end(), 0.0) / static_cast<f64>(some.size()));
    levels_.push(now_db);
    floor_db_ += now_db < floor_db_ ? 0.2 * (now_db - floor_db_) : 0.008;
    floor_db_ = std::clamp(floor_db_, -100.0, -45.0);
}

/// What is weak may be the buzz of a string that goes on ringing.
u64 PluckFinder::disturbed_until(const PluckRecord& pluck) const {
    return pluck.strength_db < rules_.buzz_db ? pluck.undisturbed_since : pluck.released;
}

/// A new pluck, or the release that follows a touch.
void PluckFinder::add(PluckRecord onset) {
    const bool touched = !plucks.empty() && plucks.back().is_soft() && !onset.is_soft() &&
                         onset.time_ms - plucks.back().time_ms < one_pluck_ms;
    if (touched) plucks.pop_back(); // what seemed a soft pluck was the hand before this one
    if (!plucks.empty()) {
        PluckRecord& last = plucks.back();
        const f64 since_ms = onset.time_ms + hop_ms / 2 - last.time_ms;
        if (since_ms < one_pluck_ms) {
            last.latest_ms = onset.latest_ms;
            if (onset.strength_db <= last.strength_db) return;
            last.strength_db = onset.strength_db;
            last.time_ms = onset.time_ms;
            last.released = onset.released;
            return;
        }
        if (since_ms < rules_.echo_ms && onset.strength_db < 0.5 * last.strength_db) return;
        onset.undisturbed_since = disturbed_until(last);
    } else {
        onset.undisturbed_since = last_released_;
    }
    const bool strums = !plucks.empty() && onset.time_ms - plucks.back().time_ms < same_strum_ms;
    onset.first = strums ? plucks.back().first
                         : PluckRecord::First{onset.touched, onset.undisturbed_since, onset.touched_ms};
    plucks.push_back(std::move(onset));
}

void PluckFinder::follow(f64 now_ms, std::span<const f64, string_hop> hop, const ThinnedSignal& sound,
                         f64 least_strength_db, std::optional<u8> note) {
    const auto before = levels_.newest(rules_.levels_before);
    const f64 highest_before_db = highest(before, silence_db), lowest_before_db = lowest(before, 0);
    measure_level(hop);
    const f64 now_db = levels_.all().back(), hop_db = power_db(powers_.all().back());

    const u64 begin = std::exchange(samples_, samples_ + string_hop);
    low_.push(hop);
    const f64 strength_db = strength(newest_residual_db(sound, begin, all_partials), least_strength_db);
    const bool is_soft = is_soft_onset(newest_residual_db(low_, begin, lowest_partials));
    const f64 time_ms = now_ms - hop_ms / 2;
    const bool is_apart = plucks.empty() || time_ms - plucks.back().time_ms > same_strum_ms;
    if ((strength_db > 0 || (is_soft && is_apart)) && std::max(level_db(), hop_db) >= gate_db())
        add({.touched = begin,
             .released = begin,
             .touched_ms = time_ms,
             .time_ms = time_ms,
             .latest_ms = time_ms,
             .strength_db = strength_db,
             .highest_before_db = highest_before_db,
             .lowest_before_db = lowest_before_db,
             .highest_db = now_db,
             .lowest_db = now_db,
             .note_before = note});

    for (PluckRecord& pluck : plucks) {
        if (now_ms - pluck.time_ms < rules_.peak_ms) pluck.highest_db = std::max(pluck.highest_db, now_db);
        if (now_ms - pluck.time_ms < 60) pluck.lowest_db = std::min(pluck.lowest_db, now_db);
    }
    for (; !plucks.empty() && now_ms - plucks.front().time_ms > remembered_ms; plucks.pop_front())
        last_released_ = disturbed_until(plucks.front());
}

} // namespace zorv

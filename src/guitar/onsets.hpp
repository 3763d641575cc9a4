#pragma once
// When a string was struck. A ringing string can be foreseen from its own past; a pick, a finger or a new
// note can't, and that shows within 5 ms, however loud the other strings still ring.

#include "guitar/detection.hpp"
#include "guitar/levels.hpp"
#include "guitar/recent.hpp"
#include "guitar/thinned.hpp"

#include <deque>
#include <limits>

namespace zorv {

/// What differs between guitar and bass.
struct OnsetRules {
    std::size_t level_hops;      // over which a level is measured: a bass's lowest note is slow
    std::size_t recent_levels;   // the highest of these is the level now
    std::size_t levels_before;   // with which an onset's level is compared
    std::size_t newest_left_out; // of the past that an onset stands out from
    f64 peak_ms;                 // after an onset the note has its peak
    f64 echo_ms;                 // a much weaker onset so soon after another belongs to it
    f64 buzz_db;                 // a weaker onset leaves foreseeable what rings
    f64 low_rise_db;             // so much less foreseeable lowest partials are an onset by themselves
};
constexpr OnsetRules guitar_onsets{1, 3, 7, 1, 60, 40, 1, 9};
constexpr OnsetRules bass_onsets{6, 1, 6, 0, 70, 90, 8, 14};

struct PluckRecord {
    u64 touched{}, released{};   // samples of the input: a pick rests on the string before it lets go
    u64 undisturbed_since{};     // sample of the input: the release of the pluck before
    f64 touched_ms{}, time_ms{}; // the latter of the release
    f64 latest_ms{};             // of the last string so soon after it that both are one pluck
    f64 strength_db{};           // how much less foreseeable the sound became
    f64 highest_before_db{}, lowest_before_db{};
    f64 highest_db{}, lowest_db{}; // just after
    std::optional<u8> note_before; // that was heard clearly
    bool pitched{};                // a clear pitch followed
    bool judged{};                 // reported, or given up
    bool rejected{};               // it was not the expected note

    /// For each of the next steps: how often in a row it was taken for it.
    struct Count {
        u64 step = std::numeric_limits<u64>::max();
        int positive = 0;
    };
    std::array<Count, 4> counts{};

    /// Only the lowest partials tell of it.
    bool is_soft() const { return strength_db == 0; }

    /// The first string of a strum, or this one.
    struct First {
        u64 touched{}, undisturbed_since{};
        f64 touched_ms{};
    } first{};
};

class PluckFinder {
public:
    explicit PluckFinder(const OnsetRules& rules) : rules_(rules) {}

    /// The next hop, which `sound` has been given already. `note` is the one that was clear before it.
    void follow(f64 now_ms, std::span<const f64, string_hop> hop, const ThinnedSignal& sound,
                f64 least_strength_db, std::optional<u8> note);

    /// All strings up to this one, taken for one pluck. What sounds now tells of it: a soft string that
    /// follows loud ones is no pluck of its own, but rings with them.
    PluckRecord strum(const PluckRecord& last_string) const;
    /// When the strum of so many strings began that sounds now, after what was played before. Quick plucks
    /// just before it are none of its own.
    f64 strum_began_ms(std::size_t strings, f64 after_ms) const;

    void set_gate_db(f64 gate_db) { gate_db_ = gate_db; }
    /// What is quieter is no playing: the gate, or what hums and hisses.
    f64 gate_db() const;
    f64 level_db() const;
    /// So much later than the sound does the level fall.
    f64 level_lag_ms() const {
        return hop_ms * static_cast<f64>(rules_.level_hops + rules_.recent_levels - 2);
    }

    std::deque<PluckRecord> plucks; // of the last 330 ms, oldest first

private:
    void measure_level(std::span<const f64, string_hop> hop);
    f64 strength(f64 residual_db, f64 least_strength_db);
    bool is_soft_onset(f64 low_residual_db);
    void add(PluckRecord onset);
    u64 disturbed_until(const PluckRecord& pluck) const;

    const OnsetRules rules_;
    u64 samples_ = 0, last_released_ = 0;
    f64 gate_db_ = -52, floor_db_ = -70;
    Recent<8> powers_;
    Recent<16> levels_;
    Recent<14> residuals_, relative_residuals_;
    ThinnedSignal low_{400, 32};
    Recent<12> low_residuals_;
};

} // namespace zorv

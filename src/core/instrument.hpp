#pragma once
// The instruments a learner can play and the tunings of those with strings.

#include "base/json/record.hpp"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

enum class InstrumentKind : u8 { Piano, Guitar, Bass };
JSON_ENUM(InstrumentKind, "piano", "guitar", "bass")

inline constexpr auto all_instruments = enum_values<InstrumentKind>;

/// Open strings from the lowest-pitched to the highest. Strings are numbered the other way: 1 is the highest.
struct GuitarTuning {
    std::string id{};
    std::string name{};
    std::vector<u8> open_midi{};

    bool operator==(const GuitarTuning&) const = default;
};
JSON_RECORD(GuitarTuning, KEY(id), KEY(name), KEY(open_midi))

struct StringPosition {
    u8 string_num{};
    u8 fret{};

    bool operator==(const StringPosition&) const = default;
};

std::string_view id(InstrumentKind);                                   // "piano", as in JSON and addresses
std::string_view label(InstrumentKind);                                // "Piano", as shown
std::optional<InstrumentKind> parse_instrument(std::string_view text); // forgives letter case and blanks

std::span<const GuitarTuning> tunings(InstrumentKind);                 // none for the piano
const GuitarTuning& default_tuning(InstrumentKind);                    // the piano has the guitar's
const GuitarTuning& tuning_by_id(InstrumentKind, std::string_view id); // the default one if unknown
/// `tuning` itself if it can be played on the instrument, else the instrument's default.
GuitarTuning tuning_for_open_strings(InstrumentKind, const GuitarTuning& tuning);

std::optional<u8> open_midi_for_string(const GuitarTuning&, u8 string_num);
/// The place of a pitch with the lowest fret, up to `top_fret`; the higher string where two are equal.
std::optional<StringPosition> lowest_position(const GuitarTuning&, u8 pitch, u8 top_fret = 255);

} // namespace zorv

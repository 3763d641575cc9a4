#pragma once
// Guitars and basses to listen to. The ears are tried on them and not tuned to them: keep it so, or their
// figures say nothing about the guitar of somebody else. Of the basses this is true of tim-steel and
// fluid-clean.

#include "core/instrument.hpp"

#include <memory>

namespace zorv::earcheck {

enum class Touch : u8 { pluck, slur, palm_mute, scratch };

class Instrument {
public:
    virtual ~Instrument() = default;
    /// Strings are counted from the lowest.
    virtual void strike(std::size_t string, u8 pitch, Touch touch, f64 force) = 0;
    virtual void damp(std::size_t string) = 0;
    /// Adds the next samples, at the ears' rate.
    virtual void sound(std::span<f32> samples) = 0;
};

/// What `make_instrument` knows.
std::vector<std::string_view> instrument_names();
/// None when its SoundFont is not installed. The same seed makes the same.
std::unique_ptr<Instrument> make_instrument(std::string_view name, InstrumentKind kind, u64 seed);

// The two ways to make one:

/// Waves that run along strings.
struct WaveStrings {
    f64 pickup;    // where it stands, as a share of the string
    f64 bright_hz; // what a pick sets going up to there
    f64 seconds;   // until the lowest string is silent
    bool has_body; // and a microphone, else a pickup
};
std::unique_ptr<Instrument> make_wave_strings(const WaveStrings& strings, InstrumentKind kind, u64 seed);

/// A recorded instrument of a SoundFont.
struct SampledStrings {
    std::string_view file; // below /usr/share/sounds
    u8 guitar, bass;       // programs
};
std::unique_ptr<Instrument> make_sampled_strings(const SampledStrings& strings, InstrumentKind kind,
                                                 u64 seed);

} // namespace zorv::earcheck

#pragma once
// The input that a guitar or bass is plugged into. "zorv-guitar-owner" opens the device and watches the
// cables, the device's own thread records, and "zorv-guitar-dsp" hands on what was recorded.

#include "guitar/detection.hpp"
#include "live/audio/devices.hpp"
#include "live/audio/guitar_monitor.hpp"

#include <chrono>
#include <span>

namespace zorv {

struct InputChoice {
    bool automatic = true;               // the best guitar interface that is plugged in
    std::optional<std::string> device{}; // else this one, or none
    std::optional<u16> channel{};        // none: the one that is played

    bool operator==(const InputChoice&) const = default;
};

class GuitarInput {
public:
    struct Setup {
        std::shared_ptr<AudioDevices> devices; // null: only test sounds
        /// Gets 5 ms of sound after the other. True while a note sounds. `live` is false for test sounds,
        /// which pass faster than they would be played.
        std::function<bool(std::span<const f32, string_hop> samples, bool live)> hear;
        std::chrono::milliseconds check_interval{3000}; // until a plugged or pulled cable is noticed
    };
    explicit GuitarInput(Setup setup);
    ~GuitarInput();

    /// Listens to another input at once, or fails and keeps the one that it has.
    Result<void, InputError> connect(InputChoice choice);
    /// What the player's settings say. Only a change of them counts.
    void prefer(InputChoice choice);

    std::optional<std::string> device() const; // that is listened to
    std::optional<u16> channel() const;        // that was chosen
    /// All that is recorded, on its way to the speakers.
    const std::shared_ptr<SampleQueue>& monitor() const;

    /// Is heard as if it had been played. Returns when it has been, or after a while.
    void play_test(std::vector<f32> samples);

private:
    class Impl;
    const std::unique_ptr<Impl> impl_;
};

/// Of several channels only one has the guitar; mixing them would halve it.
class ChannelPicker {
public:
    explicit ChannelPicker(std::string_view device);

    /// The channel to listen to in these frames: the wanted one, or one that is much louder than the last.
    std::size_t pick(const f32* samples, std::size_t frames, std::size_t channels, std::optional<u16> wanted);

private:
    std::size_t current_;
};

} // namespace zorv

#pragma once
// The program's sound. Any thread sends commands; the thread "zorv-audio-owner" opens, watches and changes
// the output; the device's own thread plays. Without a device everything works in silence, and as soon as
// there is one it sounds.

#include "base/files.hpp"
#include "live/audio/devices.hpp"
#include "live/audio/guitar_monitor.hpp"
#include "synth/command.hpp"

#include <chrono>
#include <memory>
#include <optional>
#include <string>

namespace zorv {

struct AudioError {
    std::string text; // for the user
};

struct AudioSetup {
    bool headless = false;           // never opens a device
    std::optional<Path> command_log; // headless only: gets a line of JSON for every command
    std::shared_ptr<AudioDevices> devices = system_audio_devices();
    std::chrono::milliseconds check_interval{1000}; // until a lost device is noticed
    std::chrono::milliseconds rest_after{30'000};   // until a device that nobody wants is let go

    /// As ZORV_HEADLESS_AUDIO and ZORV_AUDIO_LOG wish.
    static AudioSetup from_environment();
};

class AudioHost {
public:
    /// Makes sure that the built-in SoundFont stands in this folder, loads it, and opens the default output.
    /// A missing device is no error.
    static Result<std::unique_ptr<AudioHost>, AudioError>
    start(const Path& soundfonts, AudioSetup setup = AudioSetup::from_environment());
    ~AudioHost();

    /// Sounds with the next buffer, in the order of all sends. Never waits for a device.
    void send(SynthCommand command);
    /// Somebody may want sound any moment. When nobody has called this or sent anything for a while, the
    /// device is let go, so that the computer can sleep; the next call opens it again.
    void stay_ready();
    /// On the player's channel, for 300 ms. What they play meanwhile has `own_program`.
    void play_test_tone(u8 program, u8 key, u8 own_program);

    /// Milliseconds since the start, as the player hears them. Never goes back and never jumps, whatever the
    /// devices do.
    f64 clock_ms() const;

    // These wait until it is done, for five seconds at the most: then the device "did not answer".

    /// None is the system's default. Does nothing when that output is playing already.
    Result<void, AudioError> switch_output(std::optional<std::string> device);
    /// Does nothing when this very file is loaded already. A failure leaves the old one playing.
    Result<void, AudioError> load_soundfont(const Path& file);
    /// Whether the file could be played. What plays now goes on.
    static Result<void, AudioError> check_soundfont(const Path& file);

    void set_monitor(MonitorSettings settings);
    /// The monitor plays what the newest input delivers; none ends it.
    void attach_monitor_input(std::shared_ptr<SampleQueue> samples, u32 sample_rate);

    bool is_headless() const;
    /// None when headless.
    std::shared_ptr<AudioDevices> devices() const;
    bool is_live() const;
    u32 sample_rate() const;
    std::string soundfont() const;                    // the loaded file's path
    std::optional<std::string> output_device() const; // the chosen one; none is the system's default

    // What there is to choose from. Empty when headless, and when a driver does not answer within 800 ms.
    std::vector<AudioDeviceDto> inputs() const;
    std::vector<AudioDeviceDto> outputs() const;

private:
    class Impl;
    explicit AudioHost(std::unique_ptr<Impl> impl);
    std::unique_ptr<Impl> impl_;
};

} // namespace zorv

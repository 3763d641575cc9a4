#pragma once
// The computer's sound devices. The program uses the system's; tests use devices that follow a script.

#include "base/json/json.hpp"
#include "base/result.hpp"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace zorv {

constexpr u32 output_rate = 48000; // of every stream and every synthesiser
constexpr int output_frames = 512; // what a stream asks for at a time: 11 ms; with 5 ms sound has gaps
constexpr int input_frames = 256;  // what it hands over

struct AudioDeviceDto {
    std::string name;
    bool is_default{};
    u32 sample_rate = 44100;
    u16 channels = 1;
};
JSON_RECORD(AudioDeviceDto, KEY(name), KEY(is_default), KEY(sample_rate), KEY(channels))

/// Plays or records until it is destroyed. After that its callback is not called any more.
class AudioStream {
public:
    virtual ~AudioStream() = default;
    /// The device is gone, although the stream may go on as if it were there.
    virtual bool is_lost() const = 0;
};

/// Why an input can't be heard.
struct InputError {
    bool is_missing{}; // no device has this name
    std::string text;
};

class AudioDevices {
public:
    /// Writes the next frames, left and right in turn. Called by the device's own thread.
    using Fill = std::function<void(f32* stereo, int frames)>;
    /// Gets what was recorded: frames of `channels` samples each. Called by the device's own thread.
    using Take = std::function<void(const f32* samples, int frames, int channels)>;

    virtual ~AudioDevices() = default;

    // Callable from any thread at any time. A driver may take its time.
    virtual std::vector<AudioDeviceDto> inputs() = 0;
    virtual std::vector<AudioDeviceDto> outputs() = 0;

    /// One that is listed now; without a name the system's default. Fails with the reason.
    virtual Result<std::unique_ptr<AudioStream>, std::string>
    open_output(const std::optional<std::string>& name, Fill fill) = 0;

    /// Only the device of exactly this name, with all channels that it has.
    virtual Result<std::unique_ptr<AudioStream>, InputError> open_input(const std::string& name,
                                                                        Take take) = 0;
};

std::shared_ptr<AudioDevices> system_audio_devices();

} // namespace zorv

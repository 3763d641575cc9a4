/*
 * Stands in for the sound system, with lists of device names instead of hardware. Opening a device
 * hands the caller a stream that it owns, while ScriptedAudio keeps a plain pointer to it; the
 * stream clears that pointer when it is destroyed. Tests then drive the callbacks themselves:
 * pump() asks the open output for sound and record() feeds the open input. One mutex guards the
 * lists and pointers and is held during the callbacks.
 */
#pragma once
// Sound devices that a test plugs in, lets ask for sound, and pulls out.

#include "live/audio/devices.hpp"

#include <algorithm>
#include <mutex>

namespace zorv {

// Must outlive the streams it hands out, since they refer back to it and lock its mutex when they
// end.
class ScriptedAudio : public AudioDevices {
public:
    explicit ScriptedAudio(std::vector<std::string> names = {}) : names_(std::move(names)) {}

    // Replaces the whole list. An open stream is not closed by this: it only reports that it is
    // lost once its name is missing.
    void plug_in(std::vector<std::string> names) {
        std::lock_guard lock(mutex_);
        names_ = std::move(names);
    }
    /// The device that plays; none without one.
    std::optional<std::string> playing() const {
        std::lock_guard lock(mutex_);
        return stream_ ? std::optional(stream_->name) : std::nullopt;
    }
    /// What the open device gets when it asks for its next frames.
    std::vector<f32> pump(int frames = output_frames) {
        std::vector<f32> stereo(2 * static_cast<std::size_t>(frames));
        std::lock_guard lock(mutex_);
        // The lock keeps the stream alive during the call, as its destructor has to wait for it.
        // The callback must therefore not call back into this class or ask is_lost(), or it would
        // block itself. Without a stream the buffer stays silent.
        if (stream_) stream_->fill(stereo.data(), frames);
        return stereo;
    }
    /// The loudest of the next tenth of a second.
    f32 loudness() {
        f32 loudest = 0;
        for (int i = 0; i < 10; ++i)
            for (const f32 sample : pump()) loudest = std::max(loudest, std::abs(sample));
        return loudest;
    }

    void plug_in_inputs(std::vector<AudioDeviceDto> inputs) {
        std::lock_guard lock(mutex_);
        inputs_ = std::move(inputs);
    }
    /// What is played into an input, if that one is listened to.
    void record(const std::string& name, std::vector<f32> samples, int channels = 1) {
        std::lock_guard lock(mutex_);
        // Samples for any other input are dropped without a word. The count handed on is in
        // frames: 512 samples of two channels are 256 frames.
        if (input_ && input_->name == name)
            input_->take(samples.data(), static_cast<int>(samples.size()) / channels, channels);
    }
    /// The input that is listened to; none without one.
    std::optional<std::string> recording() const {
        std::lock_guard lock(mutex_);
        return input_ ? std::optional(input_->name) : std::nullopt;
    }

    std::vector<AudioDeviceDto> inputs() override {
        std::lock_guard lock(mutex_);
        return inputs_;
    }
    std::vector<AudioDeviceDto> outputs() override {
        std::lock_guard lock(mutex_);
        std::vector<AudioDeviceDto> devices;
        for (const auto& name : names_) devices.push_back({name, name == names_.front(), output_rate, 2});
        return devices;
    }
    Result<std::unique_ptr<AudioStream>, std::string> open_output(const std::optional<std::string>& name,
                                                                  Fill fill) override {
        std::lock_guard lock(mutex_);
        // Must come before the stream is made: value_or evaluates names_.front() even when a name
        // was given, and an empty list has no front.
        if (names_.empty()) return fail<std::string>("no default output device");
        if (name && !std::ranges::count(names_, *name)) return fail<std::string>("no such device");
        auto stream = std::make_unique<Stream>(*this, name.value_or(names_.front()), std::move(fill));
        stream_ = stream.get();
        return stream;
    }

    Result<std::unique_ptr<AudioStream>, InputError> open_input(const std::string& name, Take take) override {
        std::lock_guard lock(mutex_);
        // The first field is what callers read as is_missing.
        if (!has_input(name)) return fail(InputError{true, "Audio input device not found: " + name});
        auto input = std::make_unique<Input>(*this, name, std::move(take));
        input_ = input.get();
        return input;
    }

private:
    bool has_input(const std::string& name) const {
        return std::ranges::count(inputs_, name, &AudioDeviceDto::name) > 0;
    }

    struct Input : AudioStream {
        Input(ScriptedAudio& audio, std::string name, Take take)
            : audio(audio), name(std::move(name)), take(std::move(take)) {}
        ~Input() override {
            std::lock_guard lock(audio.mutex_);
            // A new input may have been opened before the old one is closed. Then the pointer
            // belongs to the new one and must stay.
            if (audio.input_ == this) audio.input_ = nullptr;
        }
        bool is_lost() const override {
            std::lock_guard lock(audio.mutex_);
            // Judged by the name alone, so an input that is pulled out and plugged in again
            // between two questions never counts as lost.
            return !audio.has_input(name);
        }
        ScriptedAudio& audio;
        std::string name;
        Take take;
    };

    struct Stream : AudioStream {
        Stream(ScriptedAudio& audio, std::string name, Fill fill)
            : audio(audio), name(std::move(name)), fill(std::move(fill)) {}
        ~Stream() override {
            std::lock_guard lock(audio.mutex_);
            audio.stream_ = nullptr;
        }
        bool is_lost() const override {
            std::lock_guard lock(audio.mutex_);
            return !std::ranges::count(audio.names_, name);
        }
        ScriptedAudio& audio;
        std::string name;
        Fill fill;
    };

    // Guards all fields below. It is mutable because const questions such as playing() lock it
    // too.
    mutable std::mutex mutex_;
    std::vector<std::string> names_; // the first is the default
    Stream* stream_ = nullptr;
    std::vector<AudioDeviceDto> inputs_;
    Input* input_ = nullptr;
};

} // namespace zorv

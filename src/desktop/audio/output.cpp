#include "desktop/audio/output.hpp"

#include "base/log.hpp"

#include <utility>

namespace zorv {

namespace {

constexpr std::string_view log_target = "zorv_desktop::audio_host";

/// A device that asks for nothing during this time hangs.
constexpr std::chrono::milliseconds patience(2500);

} // namespace

FileStamp FileStamp::of(const Path& path) {
    std::error_code error;
    return {path, std::filesystem::file_size(path, error), std::filesystem::last_write_time(path, error)};
}

FileStamp AudioShared::soundfont() const {
    std::lock_guard lock(mutex_);
    return soundfont_;
}
std::optional<std::string> AudioShared::device() const {
    std::lock_guard lock(mutex_);
    return device_;
}
void AudioShared::set_soundfont(FileStamp soundfont) {
    std::lock_guard lock(mutex_);
    soundfont_ = std::move(soundfont);
}
void AudioShared::set_device(std::optional<std::string> device) {
    std::lock_guard lock(mutex_);
    device_ = std::move(device);
}

Output::Output(std::shared_ptr<AudioShared> shared, std::shared_ptr<AudioDevices> devices,
               std::chrono::milliseconds check_interval)
    : shared_(std::move(shared)), devices_(std::move(devices)), check_interval_(check_interval) {}

Result<void, std::string> Output::switch_to(const std::optional<std::string>& device) {
    if (!devices_) return shared_->set_device(device), Result<void, std::string>();
    if (stream_ && device == shared_->device()) return {};
    close();
    TRY(open(device));
    shared_->set_device(device);
    log::info(log_target, "Audio output plays on {} at {} Hz", device.value_or("system default"),
              output_rate);
    return {};
}

std::chrono::nanoseconds Output::tick() {
    const auto now = Clock::now();
    if (now >= next_check_) {
        next_check_ = now + check_interval_;
        if (devices_) check();
    }
    auto next = next_check_;
    std::erase_if(later_, [&](const auto& due) {
        if (due.first <= now) return shared_->mixer.send(due.second), true;
        return next = std::min(next, due.first), false;
    });
    return next - now;
}

Result<void, std::string> Output::open(const std::optional<std::string>& device) {
    stream_ = TRY(devices_->open_output(device, [shared = shared_](f32* stereo, int frames) {
        shared->clock.follow(frames, output_rate);
        shared->mixer.render(stereo, frames);
        shared->frames += static_cast<u64>(frames);
    }));
    shared_->mixer.start();
    last_progress_ = Clock::now();
    shared_->sample_rate = output_rate;
    shared_->is_live = true;
    return {};
}

void Output::close() {
    if (!stream_) return;
    shared_->is_live = false;
    stream_.reset(); // from here on no other thread renders
    shared_->clock.run_free();
    shared_->mixer.stop();
}

/// Replaces a device that has gone or hangs by the default one, and takes one that has come.
void Output::check() {
    shared_->mixer.tidy();
    if (stream_) {
        const u64 frames = shared_->frames;
        if (std::exchange(last_frames_, frames) != frames) last_progress_ = Clock::now();
        const bool hangs = shared_->mixer.is_jammed() || Clock::now() - last_progress_ >= patience;
        if (!hangs && !stream_->is_lost()) return;
        log::warn(log_target, "Audio output stream stalled at {} frames; recovering stream", frames);
        close();
    }
    if (const auto opened = open(shared_->device()))
        log::info(log_target, "Audio output plays again");
    else
        log::debug(log_target, "Still no audio output: {}", opened.error());
}

} // namespace zorv

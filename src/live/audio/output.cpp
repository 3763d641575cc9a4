#include "live/audio/output.hpp"

#include "base/log.hpp"

#include <algorithm>
#include <utility>

namespace zorv {

namespace {

constexpr std::string_view log_target = "zorv_desktop::audio_host";

/// A device that asks for nothing during this time hangs.
constexpr std::chrono::milliseconds patience(2500);

/// Each try to return to a device interrupts the one that stands in for it.
constexpr int most_refusals = 3;

/// Devices of one name are numbered, and so is one that has just come back: "Headset (2)".
std::string_view without_number(std::string_view name) {
    const auto number = name.rfind(" (");
    if (number == name.npos || !name.ends_with(')')) return name;
    const auto digits = name.substr(number + 2, name.size() - number - 3);
    return digits.find_first_not_of("0123456789") == digits.npos ? name.substr(0, number) : name;
}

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
               std::chrono::milliseconds check_interval, std::chrono::milliseconds rest_after)
    : shared_(std::move(shared)), devices_(std::move(devices)), check_interval_(check_interval),
      rest_after_(rest_after) {}

Result<void, std::string> Output::switch_to(const std::optional<std::string>& device) {
    if (!devices_) return shared_->set_device(device), Result<void, std::string>();
    if (stream_ && device == shared_->device()) return {}; // check() returns to it when it is back
    close();
    refusals_ = 0;
    TRY(open(device));
    shared_->set_device(device);
    return {};
}

std::chrono::nanoseconds Output::tick() {
    const auto now = Clock::now();
    if (shared_->is_resting) return std::chrono::hours(1);
    if (now >= next_check_) {
        next_check_ = now + check_interval_;
        if (now - shared_->wanted.load() > rest_after_)
            rest();
        else if (devices_)
            check();
    }
    auto next = next_check_;
    std::erase_if(later_, [&](const auto& due) {
        if (due.first <= now) return shared_->mixer.send(due.second), true;
        return next = std::min(next, due.first), false;
    });
    return next - now;
}

std::optional<std::string> Output::find(const std::optional<std::string>& device) const {
    if (!device) return {};
    const auto listed = devices_->outputs();
    auto found = std::ranges::find(listed, *device, &AudioDeviceDto::name);
    if (found == listed.end())
        found = std::ranges::find_if(listed, [&](const AudioDeviceDto& other) {
            return without_number(other.name) == without_number(*device);
        });
    if (found == listed.end()) return {};
    return found->name;
}

Result<void, std::string> Output::open(const std::optional<std::string>& device) {
    const auto name = find(device);
    if (!name || !start(name)) {
        refusals_ += name.has_value();
        TRY(start({}));
    }
    log::info(log_target, "Audio output plays on {} at {} Hz", playing_.value_or("system default"),
              output_rate);
    return {};
}

Result<void, std::string> Output::start(const std::optional<std::string>& name) {
    stream_ = TRY(devices_->open_output(name, [shared = shared_](f32* stereo, int frames) {
        shared->clock.follow(frames, output_rate);
        shared->mixer.render(stereo, frames);
        shared->frames += static_cast<u64>(frames);
    }));
    playing_ = name;
    if (!shared_->is_live) shared_->mixer.start();
    last_progress_ = Clock::now();
    shared_->sample_rate = output_rate;
    shared_->is_live = true;
    return {};
}

void Output::close() {
    if (!shared_->is_live) return;
    shared_->is_live = false;
    let_go();
    shared_->mixer.stop();
}

void Output::let_go() {
    shared_->clock.run_free(); // a device that hangs may keep us waiting
    stream_.reset();           // from here on no other thread renders
    shared_->clock.run_free(); // in case that it went on until then
}

/// An open device wakes the computer hundreds of times a second. To all others it still plays.
void Output::rest() {
    shared_->is_resting = true;
    if (Clock::now() - shared_->wanted.load() > rest_after_)
        let_go();
    else
        shared_->is_resting = false; // somebody came in this moment, and may not have seen it
}

/// Replaces a device that has gone or hangs by the default one, and returns to the chosen one when it is
/// back.
void Output::check() {
    shared_->mixer.tidy();
    if (stream_) {
        const u64 frames = shared_->frames;
        if (std::exchange(last_frames_, frames) != frames) last_progress_ = Clock::now();
        const bool hangs = shared_->mixer.is_jammed() || Clock::now() - last_progress_ >= patience;
        const auto chosen = find(shared_->device());
        if (!chosen) refusals_ = 0;
        const bool is_back = chosen && chosen != playing_ && refusals_ < most_refusals;
        if (hangs || stream_->is_lost())
            log::warn(log_target, "Audio output stream stalled at {} frames; recovering stream", frames);
        else if (!is_back)
            return;
        close();
    }
    if (const auto opened = open(shared_->device()); !opened) {
        close(); // it may have gone during a rest
        log::debug(log_target, "Still no audio output: {}", opened.error());
    }
}

} // namespace zorv

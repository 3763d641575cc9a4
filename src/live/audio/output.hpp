#pragma once
// The device that plays, owned by the thread "zorv-audio-owner", and what all threads may know of it.

#include "base/files.hpp"
#include "live/audio/devices.hpp"
#include "live/audio/mixer.hpp"
#include "live/audio/session_clock.hpp"

#include <atomic>
#include <chrono>
#include <mutex>

namespace zorv {

/// Tells whether a file is still the one that it was.
struct FileStamp {
    Path path;
    std::uintmax_t size = 0;
    std::filesystem::file_time_type time;

    static FileStamp of(const Path& path);
    bool operator==(const FileStamp&) const = default;
};

struct AudioShared {
    using Clock = std::chrono::steady_clock;

    SessionClock clock;
    Mixer mixer{output_rate};
    std::atomic<u64> frames = 0;
    std::atomic<bool> is_live = false;
    std::atomic<u32> sample_rate = 44100;                 // until the first device says otherwise
    std::atomic<Clock::time_point> wanted = Clock::now(); // when somebody last wanted sound, or might have
    std::atomic<bool> is_resting = false;                 // the device is let go until somebody does

    FileStamp soundfont() const;
    std::optional<std::string> device() const; // the chosen one; none is the system's default
    void set_soundfont(FileStamp soundfont);
    void set_device(std::optional<std::string> device);

private:
    mutable std::mutex mutex_; // guards the next lines
    FileStamp soundfont_;
    std::optional<std::string> device_;
};

class Output {
public:
    using Clock = AudioShared::Clock;

    /// Without `devices` it plays nothing. Looks after the device once in every `check_interval`, and lets go
    /// of it when nobody has wanted sound for `rest_after`.
    Output(std::shared_ptr<AudioShared> shared, std::shared_ptr<AudioDevices> devices,
           std::chrono::milliseconds check_interval, std::chrono::milliseconds rest_after);
    ~Output() { close(); }

    /// The default one stands in while the device is not there. Fails with the reason; then the old device is
    /// tried again at the next check.
    Result<void, std::string> switch_to(const std::optional<std::string>& device);
    /// Somebody wants sound again. What they have sent since is heard as soon as the device plays.
    void wake() { next_check_ = {}; }
    void send_later(SynthCommand command, Clock::time_point time) { later_.emplace_back(time, command); }

    /// Does what is due; returns the time until there is more.
    std::chrono::nanoseconds tick();

private:
    Result<void, std::string> open(const std::optional<std::string>& device);
    Result<void, std::string> start(const std::optional<std::string>& name);
    void close();
    void let_go();
    void rest();
    /// The name under which the device is listed now; none when it is not there.
    std::optional<std::string> find(const std::optional<std::string>& device) const;
    void check();

    const std::shared_ptr<AudioShared> shared_;
    const std::shared_ptr<AudioDevices> devices_;
    const std::chrono::milliseconds check_interval_, rest_after_;
    std::unique_ptr<AudioStream> stream_;
    std::optional<std::string> playing_; // as it is listed; none is the system's default
    int refusals_ = 0;                   // how often the chosen one was there, but could not be opened
    u64 last_frames_ = 0;
    Clock::time_point last_progress_;
    Clock::time_point next_check_ = Clock::now() + check_interval_;
    std::vector<std::pair<Clock::time_point, SynthCommand>> later_;
};

} // namespace zorv

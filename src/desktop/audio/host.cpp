#include "desktop/audio/host.hpp"

#include "base/json/json.hpp"
#include "base/log.hpp"
#include "base/owner_thread.hpp"
#include "base/text.hpp"
#include "desktop/audio/mixer.hpp"
#include "desktop/audio/session_clock.hpp"
#include "synth/builtin_soundfont.hpp"

#include <cerrno>
#include <fstream>
#include <future>
#include <utility>

namespace zorv {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::string_view log_target = "zorv_desktop::audio_host";
constexpr auto stall_limit = 2500ms;

AudioError soundfont_error(const std::string& reason) { return {"SoundFont error: " + reason}; }
AudioError io_error(const std::error_code& code) { return soundfont_error("I/O error: " + code.message()); }
AudioError device_error(const std::string& reason) { return {"Audio device error: " + reason}; }
AudioError no_answer() { return device_error("device did not answer"); }

Result<std::shared_ptr<SoundFontSynth>, AudioError> load_synth(const Path& file) {
    const auto bytes = read_file(file);
    if (!bytes) return fail(io_error(bytes.error()));
    auto synth = SoundFontSynth::load(*bytes, output_rate);
    if (!synth) return fail(soundfont_error(synth.error()));
    return std::shared_ptr(*std::move(synth));
}

/// Tells whether a file is still the one that was loaded.
struct FileStamp {
    Path path;
    std::uintmax_t size = 0;
    std::filesystem::file_time_type time;

    static FileStamp of(const Path& path) {
        std::error_code error;
        return {path, std::filesystem::file_size(path, error), std::filesystem::last_write_time(path, error)};
    }
    bool operator==(const FileStamp&) const = default;
};

/// What all threads may touch at any time.
struct Shared {
    SessionClock clock;
    Mixer mixer{output_rate};
    std::atomic<u64> frames = 0;
    std::atomic<bool> is_live = false;
    std::atomic<u32> sample_rate = 44100; // until the first device says otherwise

    std::mutex mutex; // guards the next lines
    FileStamp soundfont;
    std::optional<std::string> device;
};

/// Belongs to the thread "zorv-audio-owner".
class Output {
public:
    Output(std::shared_ptr<Shared> shared, const AudioSetup& setup)
        : shared_(std::move(shared)), devices_(setup.devices), is_headless_(setup.headless),
          check_interval_(setup.check_interval) {}
    ~Output() { close(); }

    Result<void, AudioError> switch_to(const std::optional<std::string>& device) {
        if (!is_headless_) {
            if (stream_ && device == wanted_) return {};
            close();
            if (const auto opened = open(device); !opened) return fail(opened.error());
            log::info(log_target, "Audio output plays on {} at {} Hz", device.value_or("system default"),
                      output_rate);
        }
        wanted_ = device;
        std::lock_guard lock(shared_->mutex);
        shared_->device = device;
        return {};
    }

    void play(std::shared_ptr<SoundFontSynth> synth, FileStamp soundfont) {
        if (!is_headless_) shared_->mixer.set_synth(std::move(synth));
        std::lock_guard lock(shared_->mutex);
        shared_->soundfont = std::move(soundfont);
    }

    void end_later(SynthCommand note_off, Clock::time_point time) { note_offs_.emplace_back(time, note_off); }

    std::chrono::nanoseconds tick() {
        const auto now = Clock::now();
        auto next = next_check_;
        std::erase_if(note_offs_, [&](const auto& due) {
            if (due.first > now) return next = std::min(next, due.first), false;
            return shared_->mixer.send(due.second), true;
        });
        if (now >= next_check_) {
            next_check_ = next = now + check_interval_;
            if (!is_headless_) check();
        }
        return next - now;
    }

private:
    Result<void, AudioError> open(const std::optional<std::string>& device) {
        shared_->mixer.start();
        auto stream = devices_->open_output(device, [shared = shared_](f32* stereo, int frames) {
            shared->clock.follow(frames, output_rate);
            shared->mixer.render(stereo, frames);
            shared->frames += static_cast<u64>(frames);
        });
        if (!stream) {
            shared_->mixer.stop();
            return fail(device_error(stream.error()));
        }
        stream_ = *std::move(stream);
        last_progress_ = Clock::now();
        shared_->sample_rate = output_rate;
        shared_->is_live = true;
        return {};
    }

    void close() {
        if (!stream_) return;
        shared_->is_live = false;
        stream_.reset(); // from here on no other thread renders
        shared_->clock.run_free();
        shared_->mixer.stop();
    }

    /// A device that has gone or hangs is replaced by the default one, and one that comes is used.
    void check() {
        shared_->mixer.tidy();
        const u64 frames = shared_->frames;
        if (stream_) {
            const auto now = Clock::now();
            if (std::exchange(last_frames_, frames) != frames) last_progress_ = now;
            if (!stream_->is_lost() && !shared_->mixer.is_jammed() && now - last_progress_ < stall_limit)
                return;
            log::warn(log_target, "Audio output stream stalled at {} frames over 2.5s; recovering stream",
                      frames);
            close();
        }
        if (const auto opened = open(wanted_))
            log::info(log_target, "Audio output plays again");
        else
            log::debug(log_target, "Still no audio output: {}", opened.error().text);
    }

    const std::shared_ptr<Shared> shared_;
    const std::shared_ptr<AudioDevices> devices_;
    const bool is_headless_;
    const std::chrono::milliseconds check_interval_;
    std::unique_ptr<OutputStream> stream_;
    std::optional<std::string> wanted_; // none: the system's default
    u64 last_frames_ = 0;
    Clock::time_point last_progress_;
    Clock::time_point next_check_ = Clock::now() + check_interval_;
    std::vector<std::pair<Clock::time_point, SynthCommand>> note_offs_;
};

/// Asks a driver that may hang for its devices. There is one question at a time, shared by all who ask.
class DeviceList {
public:
    std::vector<AudioDeviceDto> get(std::function<std::vector<AudioDeviceDto>()> ask) {
        constexpr auto limit = 800ms;
        std::unique_lock lock(mutex_);
        if (!answer_.valid() || answer_.wait_for(0s) == std::future_status::ready) {
            std::packaged_task<std::vector<AudioDeviceDto>()> task(std::move(ask));
            answer_ = task.get_future().share();
            std::thread(std::move(task)).detach();
        }
        const auto answer = answer_;
        lock.unlock();
        if (answer.wait_for(limit) != std::future_status::ready) return {};
        return answer.get();
    }

private:
    std::mutex mutex_;
    std::shared_future<std::vector<AudioDeviceDto>> answer_;
};

} // namespace

AudioSetup AudioSetup::from_environment() {
    const auto variable = [](const char* name) -> std::optional<std::string> {
        const char* value = std::getenv(name);
        return value ? std::optional<std::string>(value) : std::nullopt;
    };
    AudioSetup setup;
    const std::string headless = variable("ZORV_HEADLESS_AUDIO").value_or("");
    setup.headless = headless == "1" || lower_ascii(headless) == "true";
    setup.command_log = variable("ZORV_AUDIO_LOG");
    return setup;
}

class AudioHost::Impl {
public:
    Impl(const AudioSetup& setup, std::shared_ptr<Shared> shared)
        : is_headless(setup.headless), devices(setup.devices), shared(std::move(shared)),
          owner("zorv-audio-owner", std::make_unique<Output>(this->shared, setup)) {}

    void log_command(const SynthCommand& command) {
        std::lock_guard lock(log_mutex);
        command_log << json::compact(json::Value{{"cmd", command.to_json()}, {"ms", shared->clock.now_ms()}})
                    << std::endl;
    }

    const bool is_headless;
    const std::shared_ptr<AudioDevices> devices;
    const std::shared_ptr<Shared> shared;
    DeviceList inputs, outputs;
    std::mutex log_mutex;
    std::ofstream command_log;
    OwnerThread<Output> owner;
};

AudioHost::AudioHost(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
AudioHost::~AudioHost() = default;

Result<std::unique_ptr<AudioHost>, AudioError> AudioHost::start(const Path& soundfonts, AudioSetup setup) {
    const auto file = ensure_builtin_soundfont(soundfonts);
    if (!file) return fail(io_error(file.error()));

    const auto shared = std::make_shared<Shared>();
    shared->soundfont = FileStamp::of(*file);
    if (!setup.headless) {
        auto synth = load_synth(*file);
        if (!synth) { // although the file looked whole
            if (const auto rebuilt = rebuild_builtin_soundfont(*file); !rebuilt)
                return fail(io_error(rebuilt.error()));
            synth = load_synth(*file);
        }
        shared->mixer.set_synth(TRY(std::move(synth)));
    }

    auto impl = std::make_unique<Impl>(setup, shared);
    if (setup.headless && setup.command_log) {
        errno = 0;
        impl->command_log.open(*setup.command_log);
        if (!impl->command_log) return fail(io_error({errno, std::generic_category()}));
    }
    std::unique_ptr<AudioHost> host(new AudioHost(std::move(impl)));
    if (const auto opened = host->switch_output({}); !opened)
        log::warn(log_target,
                  "No active hardware audio output ({}); running AudioHost in headless clock mode",
                  opened.error().text);
    return host;
}

void AudioHost::send(SynthCommand command) {
    if (impl_->command_log.is_open()) impl_->log_command(command);
    impl_->shared->mixer.send(command);
}

void AudioHost::play_test_tone(u8 program, u8 key) {
    send(SynthCommand::program_change(0, program));
    send(SynthCommand::note_on(0, key, 96));
    impl_->owner.post([key, end = Clock::now() + 300ms](Output& output) {
        output.end_later(SynthCommand::note_off(0, key), end);
    });
}

f64 AudioHost::clock_ms() const { return impl_->shared->clock.now_ms(); }

Result<void, AudioError> AudioHost::switch_output(std::optional<std::string> device) {
    if (device) device = std::string(trim(*device));
    if (device && device->empty()) device.reset();
    const auto done = impl_->owner.ask([device](Output& output) { return output.switch_to(device); });
    if (!done) return fail(no_answer());
    return *done;
}

Result<void, AudioError> AudioHost::load_soundfont(const Path& file) {
    const auto stamp = FileStamp::of(file);
    {
        std::lock_guard lock(impl_->shared->mutex);
        if (stamp == impl_->shared->soundfont) return {};
    }
    const auto done = impl_->owner.ask([synth = TRY(load_synth(file)), stamp](Output& output) {
        output.play(synth, stamp);
        return true;
    });
    if (!done) return fail(no_answer());
    return {};
}

void AudioHost::set_monitor(MonitorSettings settings) { impl_->shared->mixer.monitor.set(settings); }

void AudioHost::attach_monitor_input(std::shared_ptr<SampleQueue> samples, u32 sample_rate) {
    impl_->owner.post(
        [=, shared = impl_->shared](Output&) { shared->mixer.set_guitar(samples, sample_rate); });
}

bool AudioHost::is_headless() const { return impl_->is_headless; }
bool AudioHost::is_live() const { return impl_->shared->is_live; }
u32 AudioHost::sample_rate() const { return impl_->shared->sample_rate; }

std::string AudioHost::soundfont() const {
    std::lock_guard lock(impl_->shared->mutex);
    return lossy_utf8(impl_->shared->soundfont.path.string());
}

std::optional<std::string> AudioHost::output_device() const {
    std::lock_guard lock(impl_->shared->mutex);
    return impl_->shared->device;
}

std::vector<AudioDeviceDto> AudioHost::inputs() const {
    if (impl_->is_headless) return {};
    return impl_->inputs.get([devices = impl_->devices] { return devices->inputs(); });
}

std::vector<AudioDeviceDto> AudioHost::outputs() const {
    if (impl_->is_headless) return {};
    return impl_->outputs.get([devices = impl_->devices] { return devices->outputs(); });
}

} // namespace zorv

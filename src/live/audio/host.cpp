/*
 * Starts the program's sound and hands requests from its threads to the objects that serve them.
 * Commands and monitor settings go straight to the shared mixer; once the host runs, opening a
 * device or swapping the mixer's sources is a task for the owner thread, which some callers wait
 * for and others only post. `AudioShared` joins both sides with the clock, the mixer and the
 * flags. A synthesiser must be set before the first output opens, because `Mixer::start` takes the
 * last of its sources.
 */
#include "live/audio/host.hpp"

#include "base/json/json.hpp"
#include "base/log.hpp"
#include "base/owner_thread.hpp"
#include "base/text.hpp"
#include "live/audio/output.hpp"
#include "synth/builtin_soundfont.hpp"

#include <cerrno>
#include <fstream>
#include <future>
#include <utility>

namespace zorv {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "zorv_desktop::audio_host";

AudioError soundfont_error(const std::string& reason) { return {"SoundFont error: " + reason}; }
AudioError io_error(const std::error_code& code) { return soundfont_error("I/O error: " + code.message()); }
AudioError device_error(const std::string& reason) { return {"Audio device error: " + reason}; }
AudioError no_answer() { return device_error("device did not answer"); }

Result<std::shared_ptr<SoundFontSynth>, AudioError> load_synth(const Path& file) {
    auto synth = SoundFontSynth::load(file, output_rate);
    if (!synth) return fail(soundfont_error(synth.error()));
    return std::shared_ptr(*std::move(synth));
}

/// Asks a driver that may hang for its devices. There is one question at a time, shared by all who ask.
class DeviceList {
public:
    // A question that is still open is joined, not repeated, so a hanging driver holds up one
    // thread and not one for each caller. Once it is answered, the next call asks afresh.
    std::vector<AudioDeviceDto> get(std::function<std::vector<AudioDeviceDto>()> ask) {
        constexpr auto limit = 800ms;
        std::unique_lock lock(mutex_);
        if (!answer_.valid() || answer_.wait_for(0s) == std::future_status::ready) {
            // `std::async` would not do: the last future of such a task waits in its destructor,
            // and a hanging driver would stop the caller there.
            std::packaged_task<std::vector<AudioDeviceDto>()> task(std::move(ask));
            answer_ = task.get_future().share();
            std::thread(std::move(task)).detach();
        }
        // The copy stays valid when another caller replaces `answer_`. The lock is released before
        // the wait, so that callers wait side by side and not one after the other.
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

// "1" and "true" in any case mean headless; "0", "yes" or an unset variable do not.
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
    Impl(const AudioSetup& setup, std::shared_ptr<AudioShared> shared)
        : is_headless(setup.headless), devices(setup.devices), shared(std::move(shared)),
          owner("zorv-audio-owner",
                std::make_unique<Output>(this->shared, setup.headless ? nullptr : setup.devices,
                                         setup.check_interval, setup.rest_after)) {}

    void log_command(const SynthCommand& command) {
        std::lock_guard lock(log_mutex);
        command_log << json::compact(json::Value{{"cmd", command.to_json()}, {"ms", shared->clock.now_ms()}})
                    << std::endl;
    }

    const bool is_headless;
    const std::shared_ptr<AudioDevices> devices;
    const std::shared_ptr<AudioShared> shared;
    DeviceList inputs, outputs;
    std::mutex log_mutex;
    std::ofstream command_log;
    // Declared last, so that it is built after `shared` and destroyed before the members above.
    OwnerThread<Output> owner;
};

AudioHost::AudioHost(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
AudioHost::~AudioHost() = default;

Result<std::unique_ptr<AudioHost>, AudioError> AudioHost::start(const Path& soundfonts, AudioSetup setup) {
    const auto file = ensure_builtin_soundfont(soundfonts);
    if (!file) return fail(io_error(file.error()));

    const auto shared = std::make_shared<AudioShared>();
    shared->set_soundfont(FileStamp::of(*file));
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
        // Cleared first, so that an error reported below is not left over from an earlier call.
        errno = 0;
        impl->command_log.open(*setup.command_log);
        if (!impl->command_log) return fail(io_error({errno, std::generic_category()}));
    }
    std::unique_ptr<AudioHost> host(new AudioHost(std::move(impl)));
    // A failure is only logged, since `Output::check` tries again at each interval. When headless
    // there are no devices, and the call succeeds without opening one.
    if (const auto opened = host->switch_output({}); !opened)
        log::warn(log_target,
                  "No active hardware audio output ({}); running AudioHost in headless clock mode",
                  opened.error().text);
    return host;
}

void AudioHost::send(SynthCommand command) {
    if (impl_->command_log.is_open()) impl_->log_command(command);
    stay_ready();
    impl_->shared->mixer.send(command);
}

void AudioHost::stay_ready() {
    // The time is stored before the flag is read, while `Output::rest` sets the flag before it
    // reads the time. So at least one side sees the other; in the opposite order a wish for sound
    // could be missed and the device stay closed.
    impl_->shared->wanted = AudioShared::Clock::now();
    // The plain read spares a write for each command, and the exchange lets only one of several
    // threads post the wake-up.
    if (impl_->shared->is_resting && impl_->shared->is_resting.exchange(false))
        impl_->owner.post([](Output& output) { output.wake(); });
}

void AudioHost::play_test_tone(u8 program, u8 key, u8 own_program) {
    send(SynthCommand::program_change(0, program));
    send(SynthCommand::note_on(0, key, 96));
    send(SynthCommand::program_change(0, own_program)); // a note keeps the voice that it began with
    impl_->owner.post([key](Output& output) {           // who may have opened a slow device for it first
        output.send_later(SynthCommand::note_off(0, key), Output::Clock::now() + 300ms);
    });
}

f64 AudioHost::clock_ms() const { return impl_->shared->clock.now_ms(); }

Result<void, AudioError> AudioHost::switch_output(std::optional<std::string> device) {
    if (device) device = std::string(trim(*device));
    // A name of nothing but blanks thus means the system's default.
    if (device && device->empty()) device.reset();
    stay_ready();
    // The outer result tells whether the owner thread answered in time, the inner one whether an
    // output could be opened.
    const auto done = impl_->owner.ask([device](Output& output) { return output.switch_to(device); });
    if (!done) return fail(no_answer());
    if (!*done) return fail(device_error(done->error()));
    return {};
}

Result<void, AudioError> AudioHost::load_soundfont(const Path& file) {
    // Taken before loading: if the file changes meanwhile, the older stamp is kept, and the next
    // call loads the file again.
    const auto stamp = FileStamp::of(file);
    if (stamp == impl_->shared->soundfont()) return {};
    // The file is loaded on the caller's thread, and a failure returns before anything is
    // replaced. The owner thread only swaps the synthesiser and then its stamp.
    const auto done =
        impl_->owner.ask([synth = TRY(load_synth(file)), stamp, shared = impl_->shared](Output&) {
            shared->mixer.set_synth(synth);
            shared->set_soundfont(stamp);
            return true;
        });
    if (!done) return fail(no_answer());
    return {};
}

Result<void, AudioError> AudioHost::check_soundfont(const Path& file) {
    TRY(load_synth(file));
    return {};
}

void AudioHost::set_monitor(MonitorSettings settings) { impl_->shared->mixer.monitor.set(settings); }

void AudioHost::attach_monitor_input(std::shared_ptr<SampleQueue> samples, u32 sample_rate) {
    // Posted, because the mixer's sources belong to the owner thread.
    impl_->owner.post(
        [=, shared = impl_->shared](Output&) { shared->mixer.set_guitar(samples, sample_rate); });
}

bool AudioHost::is_headless() const { return impl_->is_headless; }
std::shared_ptr<AudioDevices> AudioHost::devices() const { return is_headless() ? nullptr : impl_->devices; }
bool AudioHost::is_live() const { return impl_->shared->is_live; }
u32 AudioHost::sample_rate() const { return impl_->shared->sample_rate; }

std::string AudioHost::soundfont() const { return lossy_utf8(impl_->shared->soundfont().path.string()); }
std::optional<std::string> AudioHost::output_device() const { return impl_->shared->device(); }

std::vector<AudioDeviceDto> AudioHost::inputs() const {
    if (impl_->is_headless) return {};
    // The task holds the devices itself, since its detached thread may outlive the host.
    return impl_->inputs.get([devices = impl_->devices] { return devices->inputs(); });
}

std::vector<AudioDeviceDto> AudioHost::outputs() const {
    if (impl_->is_headless) return {};
    return impl_->outputs.get([devices = impl_->devices] { return devices->outputs(); });
}

} // namespace zorv

#include "live/audio/guitar_input.hpp"

#include "base/log.hpp"
#include "base/owner_thread.hpp"
#include "base/text.hpp"
#include "live/audio/guitar_interface.hpp"

#include <algorithm>
#include <array>
#include <semaphore>

namespace zorv {

static_assert(string_rate == output_rate);

namespace {

using namespace std::chrono_literals;

/// What the threads share.
class Sound {
public:
    Sound(std::function<bool(std::span<const f32, string_hop>, bool)> hear) : hear_(std::move(hear)) {}

    /// Called by the device's thread.
    void record(const f32* samples, std::size_t frames, std::size_t channels, std::size_t channel) {
        for (std::size_t i = 0; i < frames; ++i) {
            const f32 sample = samples[i * channels + channel];
            recorded_.push(sample);
            monitor->push(sample);
        }
        news_.release();
    }

    std::future<void> play(std::vector<f32> samples) {
        Test test{std::move(samples), {}};
        auto heard = test.heard.get_future();
        tests_.send(std::move(test));
        news_.release();
        return heard;
    }

    void set_device(std::optional<std::string> name) {
        {
            std::lock_guard lock(mutex_);
            device_ = std::move(name);
            is_live_ = device_.has_value();
        }
        news_.release();
    }
    std::optional<std::string> device() const {
        std::lock_guard lock(mutex_);
        return device_;
    }

    /// Hands everything on until stop() is called.
    void run() {
        while (!stopping_) {
            news_.acquire();
            while (recorded_.read_available() >= string_hop) {
                Hop hop;
                recorded_.pop(hop.data(), hop.size());
                hear(hop, true);
            }
            while (auto test = tests_.try_receive()) {
                hear_test(test->samples);
                test->heard.set_value();
            }
            fall_silent();
        }
    }
    void stop() {
        stopping_ = true;
        news_.release();
    }

    const std::shared_ptr<SampleQueue> monitor = std::make_shared<SampleQueue>();
    std::atomic<i32> wanted_channel = -1; // -1: the one that is played

private:
    using Hop = std::array<f32, string_hop>;
    struct Test {
        std::vector<f32> samples;
        std::promise<void> heard;
    };

    void hear(const Hop& hop, bool live) { note_sounds_ = hear_(hop, live); }

    void hear_test(const std::vector<f32>& samples) {
        // A pluck is known by what it changes: without a device there was nothing before it.
        for (int i = 0; i < 64 && !is_live_; ++i) hear({}, false);
        for (std::size_t i = 0; i < samples.size(); i += string_hop) {
            Hop hop{};
            std::copy_n(&samples[i], std::min(string_hop, samples.size() - i), hop.begin());
            hear(hop, false);
        }
    }

    /// Where no sound follows, a note would never end.
    void fall_silent() {
        constexpr int most_hops = 400; // two seconds
        for (int i = 0; i < most_hops && note_sounds_ && !is_live_; ++i) hear({}, false);
    }

    const std::function<bool(std::span<const f32, string_hop>, bool)> hear_;
    boost::lockfree::spsc_queue<f32, boost::lockfree::capacity<2 * output_rate>> recorded_;
    Channel<Test> tests_;
    std::counting_semaphore<> news_{0}; // the device's thread must not lock
    std::atomic<bool> stopping_ = false, is_live_ = false;
    bool note_sounds_ = false;

    mutable std::mutex mutex_; // guards the next line
    std::optional<std::string> device_;
};

/// Opens and watches the device.
class Capture {
public:
    Capture(GuitarInput::Setup setup, std::shared_ptr<Sound> sound)
        : setup_(std::move(setup)), sound_(std::move(sound)) {}
    ~Capture() { close(); }

    std::chrono::nanoseconds tick() {
        const auto now = Clock::now();
        if (now >= next_check_ || (stream_ && stream_->is_lost())) {
            next_check_ = now + setup_.check_interval;
            if (setup_.devices) check();
        }
        const std::chrono::nanoseconds until_check = next_check_ - now;
        return stream_ ? std::min<std::chrono::nanoseconds>(until_check, setup_.check_interval / 3)
                       : until_check;
    }

    Result<void, InputError> connect(const InputChoice& choice) {
        if (!setup_.devices && choice.device)
            return fail(InputError{true, "Audio input device not found: " + *choice.device});
        const auto name = setup_.devices ? wanted(choice, setup_.devices->inputs()) : std::nullopt;
        if (!name)
            close();
        else if (!stream_ || stream_->is_lost() || name != sound_->device())
            TRY(replace_by(*name));
        remember(choice);
        return {};
    }

    void prefer(const InputChoice& choice) {
        if (std::exchange(preferred_, choice) == choice) return;
        if (choice.automatic) { // the watch looks for one when there is none
            remember(choice);
        } else if (const auto connected = connect(choice); !connected) {
            remember(choice); // it may be plugged in later
            log::warn(log::program, "Audio input connect skipped for '{}': {}", choice.device.value_or(""),
                      connected.error().text);
        }
    }

private:
    using Clock = std::chrono::steady_clock;

    void remember(const InputChoice& choice) {
        choice_ = choice;
        sound_->wanted_channel = choice.channel ? *choice.channel : -1;
    }

    static std::optional<std::string> wanted(const InputChoice& choice,
                                             const std::vector<AudioDeviceDto>& inputs) {
        if (!choice.automatic) return choice.device;
        const auto best = best_guitar_interface(inputs);
        return best && guitar_interface_score(*best) >= sure_interface ? std::optional(best->name)
                                                                       : std::nullopt;
    }

    void check() {
        const auto inputs = setup_.devices->inputs();
        const auto is_listed = [&](const std::string& name) {
            return std::ranges::count(inputs, name, &AudioDeviceDto::name) > 0;
        };
        if (const auto name = sound_->device(); name && (stream_->is_lost() || !is_listed(*name))) {
            log::warn(
                log::program,
                "Audio input interface '{}' disconnected; tearing down stream and flushing active notes",
                *name);
            close();
        }
        if (stream_) return;
        const auto name = wanted(choice_, inputs);
        if (!name || !is_listed(*name)) return failed_.reset();
        if (const auto opened = open(*name)) {
            log::info(log::program, "Auto-connected external guitar audio interface '{}'", *name);
            failed_.reset();
        } else {
            log::at(failed_ == name ? log::Level::debug : log::Level::warn, log::program,
                    "Hot-plug audio auto-connect failed for '{}' ({})", *name, opened.error().text);
            failed_ = name;
        }
    }

    /// The old one first: two threads must not record at once.
    Result<void, InputError> replace_by(const std::string& name) {
        const auto before = sound_->device();
        close();
        auto opened = open(name);
        if (!opened && before) (void)open(*before);
        return opened;
    }

    Result<void, InputError> open(const std::string& name) {
        auto stream =
            TRY(setup_.devices->open_input(name, [=, sound = sound_, picker = ChannelPicker(name)](
                                                     const f32* samples, int frames, int channels) mutable {
                const auto count = static_cast<std::size_t>(frames),
                           width = static_cast<std::size_t>(channels);
                const i32 wanted = sound->wanted_channel;
                const auto channel =
                    picker.pick(samples, count, width,
                                wanted < 0 ? std::nullopt : std::optional(static_cast<u16>(wanted)));
                sound->record(samples, count, width, channel);
            }));
        stream_ = std::move(stream);
        sound_->set_device(name);
        return {};
    }

    void close() {
        if (!stream_) return;
        stream_.reset();
        sound_->set_device({});
    }

    const GuitarInput::Setup setup_;
    const std::shared_ptr<Sound> sound_;
    InputChoice choice_, preferred_;
    std::unique_ptr<AudioStream> stream_;
    std::optional<std::string> failed_; // warned about already
    Clock::time_point next_check_ = Clock::now();
};

} // namespace

class GuitarInput::Impl {
public:
    explicit Impl(Setup setup)
        : sound(std::make_shared<Sound>(std::move(setup.hear))),
          listener(start_thread("zorv-guitar-dsp", [sound = sound] { sound->run(); })),
          owner("zorv-guitar-owner", std::make_unique<Capture>(std::move(setup), sound)) {}
    ~Impl() {
        sound->stop();
        listener.join();
    }

    const std::shared_ptr<Sound> sound; // outlives a device that hangs
    std::thread listener;
    OwnerThread<Capture> owner;
};

GuitarInput::GuitarInput(Setup setup) : impl_(std::make_unique<Impl>(std::move(setup))) {}
GuitarInput::~GuitarInput() = default;

Result<void, InputError> GuitarInput::connect(InputChoice choice) {
    const auto connected =
        impl_->owner.ask([choice = std::move(choice)](Capture& capture) { return capture.connect(choice); });
    if (!connected) return fail(InputError{false, "device did not answer"});
    return *connected;
}
void GuitarInput::prefer(InputChoice choice) {
    impl_->owner.post([choice = std::move(choice)](Capture& capture) { capture.prefer(choice); });
}

const std::shared_ptr<SampleQueue>& GuitarInput::monitor() const { return impl_->sound->monitor; }
std::optional<std::string> GuitarInput::device() const { return impl_->sound->device(); }
std::optional<u16> GuitarInput::channel() const {
    const i32 channel = impl_->sound->wanted_channel;
    return channel < 0 ? std::nullopt : std::optional(static_cast<u16>(channel));
}

void GuitarInput::play_test(std::vector<f32> samples) {
    impl_->sound->play(std::move(samples)).wait_for(800ms);
}

ChannelPicker::ChannelPicker(std::string_view device) {
    // Their first input is for a microphone.
    constexpr std::string_view guitar_second[] = {"scarlett solo", "audiobox", "ur12"};
    const std::string name = lower_ascii(device);
    current_ = std::ranges::any_of(guitar_second,
                                   [&](std::string_view word) { return name.find(word) != name.npos; });
}

std::size_t ChannelPicker::pick(const f32* samples, std::size_t frames, std::size_t channels,
                                std::optional<u16> wanted) {
    if (wanted) return std::min<std::size_t>(*wanted, channels - 1);
    constexpr std::size_t most = 16;
    constexpr f32 audible = 2.5e-5f, silent = 1e-10f; // energy, for a frame and for all
    std::array<f32, most> energy{};
    const std::size_t heard = std::min(channels, most);
    for (std::size_t i = 0; i < frames; ++i)
        for (std::size_t c = 0; c < heard; ++c)
            energy[c] += samples[i * channels + c] * samples[i * channels + c];
    current_ = std::min(current_, heard - 1);
    const auto loudest = static_cast<std::size_t>(
        std::max_element(energy.begin(), energy.begin() + static_cast<std::ptrdiff_t>(heard)) -
        energy.begin());
    if (energy[loudest] > audible * static_cast<f32>(frames) &&
        (energy[current_] <= silent || energy[loudest] > 4 * energy[current_]))
        current_ = loudest;
    return current_;
}

} // namespace zorv

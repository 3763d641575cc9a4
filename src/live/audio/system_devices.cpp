// The system's sound devices through SDL, which speaks to every sound server and converts what a device wants
// differently.

#include "live/audio/devices.hpp"

#define SDL_MAIN_HANDLED
#include <SDL.h>
#include <alsa/asoundlib.h>

#include <atomic>
#include <mutex>
#include <shared_mutex>

namespace zorv {

namespace {

enum Direction { output, input };

/// ALSA would write to the console.
void ignore(const char*, int, const char*, int, const char*, ...) {}

/// What the streams know of the sound server.
struct Server {
    std::atomic<int> open_streams = 0;
    /// It may have ended. SDL would go on listing its devices.
    std::atomic<bool> is_doubtful = false;
};

class Stream : public AudioStream {
public:
    using Callback = std::function<void(f32* samples, int frames)>;

    Stream(Server& server, Direction direction, int channels, Callback callback)
        : server_(server), direction_(direction), channels_(channels), callback_(std::move(callback)) {
        ++server_.open_streams;
    }
    ~Stream() override {
        // A guitar's cable is pulled every day. When the speakers fall silent, the server may have ended.
        if (id_ && direction_ == output && has_ended()) server_.is_doubtful = true;
        if (id_) SDL_CloseAudioDevice(id_); // waits for the last call
        --server_.open_streams;
    }

    bool open(const char* name) {
        SDL_AudioSpec wish{};
        wish.freq = output_rate;
        wish.format = AUDIO_F32SYS;
        wish.channels = static_cast<Uint8>(channels_);
        wish.samples = direction_ == output ? output_frames : input_frames;
        wish.userdata = this;
        wish.callback = [](void* user, Uint8* bytes, int size) {
            Stream& self = *static_cast<Stream*>(user);
            self.callback_(reinterpret_cast<f32*>(bytes), size / (self.channels_ * int{sizeof(f32)}));
        };
        id_ = SDL_OpenAudioDevice(name, direction_, &wish, nullptr, 0);
        if (id_) SDL_PauseAudioDevice(id_, 0);
        return id_ != 0;
    }

    bool is_lost() const override { return has_ended() || server_.is_doubtful; }

private:
    bool has_ended() const { return SDL_GetAudioDeviceStatus(id_) == SDL_AUDIO_STOPPED; }

    Server& server_;
    const Direction direction_;
    const int channels_;
    const Callback callback_;
    SDL_AudioDeviceID id_ = 0;
};

class SystemAudio : public AudioDevices {
public:
    ~SystemAudio() override {
        if (is_started_) SDL_QuitSubSystem(SDL_INIT_AUDIO);
    }

    std::vector<AudioDeviceDto> inputs() override { return list(input); }
    std::vector<AudioDeviceDto> outputs() override { return list(output); }

    Result<std::unique_ptr<AudioStream>, std::string> open_output(const std::optional<std::string>& name,
                                                                  Fill fill) override {
        const auto inside = enter(output);
        if (server_.is_doubtful) return fail<std::string>("an input still holds on to the last sound server");
        auto stream = std::make_unique<Stream>(server_, output, 2, std::move(fill));
        if (stream->open(name ? name->c_str() : nullptr)) return stream;
        if (!name) is_started_ = false;
        return fail<std::string>(SDL_GetError());
    }

    Result<std::unique_ptr<AudioStream>, InputError> open_input(const std::string& name, Take take) override {
        const auto inside = enter(input);
        // Some drivers take any text for a device.
        const auto index = find(input, name);
        if (!index) return fail(InputError{true, "Audio input device not found: " + name});
        // Asked for fewer channels than there are, SDL mixes them: half a guitar's level, or nothing.
        SDL_AudioSpec spec{};
        const bool known = SDL_GetAudioDeviceSpec(*index, input, &spec) == 0 && spec.channels > 0;
        const int channels = known ? spec.channels : 1;
        auto stream = std::make_unique<Stream>(server_, input, channels,
                                               [take = std::move(take), channels](f32* samples, int frames) {
                                                   take(samples, frames, channels);
                                               });
        if (stream->open(name.c_str())) return stream;
        return fail(InputError{false, SDL_GetError()});
    }

private:
    static std::optional<int> find(Direction direction, const std::string& name) {
        for (int i = 0; i < SDL_GetNumAudioDevices(direction); ++i)
            if (const char* known = SDL_GetAudioDeviceName(i, direction); known && known == name) return i;
        return {};
    }

    struct Inside {
        SystemAudio& audio;
        std::shared_lock<std::shared_mutex> lock;
        ~Inside() {
            lock.unlock();
            audio.leave();
            SDL_TLSCleanup(); // of this thread: it would stay behind when one that is not SDL's own ends
        }
    };

    /// SDL chooses a sound server once. When that one has no device or has ended, another may have come up
    /// since: the next caller chooses anew, unless somebody is inside or a stream would end. Who wants an
    /// output always does: while nothing played, nobody could see the server end.
    Inside enter(Direction direction) {
        if (const std::unique_lock alone(mutex_, std::try_to_lock);
            alone && (!is_started_ || server_.is_doubtful || direction == output) &&
            server_.open_streams == 0) {
            snd_lib_error_set_handler(ignore);
            SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // the program ends itself
            SDL_QuitSubSystem(SDL_INIT_AUDIO);
            is_started_ = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
            server_.is_doubtful = false;
            for (const int event : {SDL_AUDIODEVICEADDED, SDL_AUDIODEVICEREMOVED})
                SDL_EventState(static_cast<Uint32>(event), SDL_IGNORE); // nobody would ever take them
        }
        return {*this, std::shared_lock(mutex_)};
    }

    /// Where there is no sound server, SDL looks ten times a second for what was plugged in. Nobody needs
    /// that while nothing plays or records.
    void leave() {
        const std::unique_lock alone(mutex_, std::try_to_lock);
        if (!alone || server_.open_streams > 0) return;
        if (const char* driver = SDL_GetCurrentAudioDriver(); !driver || driver != std::string_view("alsa"))
            return;
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        is_started_ = false;
    }

    std::vector<AudioDeviceDto> list(Direction direction) {
        const auto inside = enter(direction);
        std::string default_name;
        char* name = nullptr;
        SDL_AudioSpec spec{};
        if (SDL_GetDefaultAudioInfo(&name, &spec, direction) == 0 && name) default_name = name;
        SDL_free(name);

        std::vector<AudioDeviceDto> devices;
        for (int i = 0; i < SDL_GetNumAudioDevices(direction); ++i) {
            AudioDeviceDto device;
            const char* known = SDL_GetAudioDeviceName(i, direction);
            device.name = known ? known : direction == input ? "Unknown Input" : "Unknown Output";
            device.is_default = known && device.name == default_name;
            spec = {};
            if (SDL_GetAudioDeviceSpec(i, direction, &spec) == 0) {
                if (spec.freq > 0) device.sample_rate = static_cast<u32>(spec.freq);
                if (spec.channels > 0) device.channels = spec.channels;
            }
            devices.push_back(std::move(device));
        }
        return devices;
    }

    std::shared_mutex mutex_; // shared by all who use SDL, exclusive for who restarts it
    std::atomic<bool> is_started_ = false;
    Server server_;
};

} // namespace

std::shared_ptr<AudioDevices> system_audio_devices() { return std::make_shared<SystemAudio>(); }

} // namespace zorv

#include "synth/soundfont_synth.hpp"

#include "base/text.hpp"
#include "synth/bank/soundfont.hpp"

#include <fluidsynth.h>
#include <fmt/format.h>
#include <omp.h>

#include <algorithm>
#include <cstdio>

namespace zorv {

namespace {

constexpr int channels = 16, voices = 64;
constexpr int sustain = 64, sostenuto = 66, volume = 7, reset_controllers = 121;

/// As loud as it gets without clipping a full band.
constexpr f64 gain = 0.35;

/// FluidSynth's own level, 2, makes instruments that ask for much chorus 10 dB louder than without it.
constexpr f64 chorus_level = 0.4;

/// The built-in SoundFont means its decay times for an envelope that falls by 80.13 dB in that time;
/// FluidSynth's falls by 96 dB, and pianos would die too early. In 1200ths of a doubling.
constexpr f32 slower_decay = 313;

/// While a thread loads a SoundFont, FluidSynth's callbacks find here what they cannot be given.
struct Loading {
    explicit Loading(const Path& file) : file(file) { current = this; }
    ~Loading() { current = nullptr; }
    const Path& file;
    std::string first_error;
    static inline thread_local Loading* current = nullptr;
};

void keep_first_error(int level, const char* message, void*) {
    Loading* loading = Loading::current;
    if (loading && loading->first_error.empty() && level <= FLUID_ERR)
        loading->first_error = lossy_utf8(message);
}

std::FILE* file_of(void* handle) { return static_cast<std::FILE*>(handle); }
void* open(const char*) { return std::fopen(Loading::current->file.c_str(), "rb"); }
int close(void* handle) { return std::fclose(file_of(handle)); }
fluid_long_long_t tell(void* handle) { return std::ftell(file_of(handle)); }
int seek(void* handle, fluid_long_long_t offset, int origin) {
    return std::fseek(file_of(handle), static_cast<long>(offset), origin) == 0 ? FLUID_OK : FLUID_FAILED;
}
int read(void* to, fluid_long_long_t count, void* handle) {
    const auto size = static_cast<std::size_t>(count);
    return std::fread(to, 1, size, file_of(handle)) == size ? FLUID_OK : FLUID_FAILED;
}

/// FluidSynth shares samples between files of one name: every content needs its own.
std::string name_of_content(const Path& file) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(file, error).time_since_epoch().count();
    return fmt::format("{} of {} with {} bytes", file.string(), time,
                       std::filesystem::file_size(file, error));
}

void quieten_log() {
    for (const int level : {FLUID_PANIC, FLUID_ERR, FLUID_WARN, FLUID_INFO, FLUID_DBG})
        fluid_set_log_function(level, keep_first_error, nullptr);
}

} // namespace

void SoundFontSynth::free_settings(fluid_settings_t* settings) { delete_fluid_settings(settings); }
void SoundFontSynth::free_synth(fluid_synth_t* synth) { delete_fluid_synth(synth); }

Result<std::unique_ptr<SoundFontSynth>, std::string> SoundFontSynth::load(const Path& soundfont,
                                                                          u32 sample_rate) {
    const auto start = read_start(soundfont, 4096);
    if (!start) return fail("I/O error: " + start.error().message());
    if (start->size() < 12) return fail<std::string>("SoundFont parse error: the file is too short");

    // FluidSynth does not wait for its own first use: a second synthesiser made meanwhile plays 37 dB too
    // loud.
    static const bool ready = [] {
        quieten_log();
        fluid_settings_t* settings = new_fluid_settings();
        free_synth(new_fluid_synth(settings));
        free_settings(settings);
        return true;
    }();
    (void)ready;
    omp_set_num_threads(1); // else every thread that loads keeps helpers for ever
    const Loading loading(soundfont);

    std::unique_ptr<SoundFontSynth> self(new SoundFontSynth);
    self->settings_.reset(new_fluid_settings());
    auto* settings = self->settings_.get();
    fluid_settings_setnum(settings, "synth.sample-rate", sample_rate);
    fluid_settings_setnum(settings, "synth.gain", gain);
    fluid_settings_setnum(settings, "synth.chorus.level", chorus_level);
    // The room for changes between two blocks of sound grows with this; what finds none is lost.
    fluid_settings_setint(settings, "synth.polyphony", 4 * voices);
    fluid_settings_setint(settings, "synth.threadsafe-api", 0);
    fluid_settings_setint(settings, "synth.cpu-cores", 1);
    self->synth_.reset(new_fluid_synth(settings));
    auto* synth = self->synth_.get();
    if (!synth) return fail("Synthesizer initialization error: " + loading.first_error);
    fluid_synth_set_polyphony(synth, voices);

    auto* loader = new_fluid_defsfloader(settings);
    fluid_sfloader_set_callbacks(loader, open, read, seek, tell, close);
    fluid_synth_add_sfloader(synth, loader);
    if (fluid_synth_sfload(synth, name_of_content(soundfont).c_str(), 1) == FLUID_FAILED)
        return fail("SoundFont parse error: " + loading.first_error);

    self->is_builtin_ = start->find(bank::soundfont_marker) != start->npos;
    self->volumes_.fill(127);
    for (int channel = 0; channel < channels; ++channel) self->slow_decay(channel);
    self->restore_volumes();
    return self;
}

void SoundFontSynth::handle(const SynthCommand& command) {
    const auto [kind, channel, number, value] = command;
    if (channel >= channels) return;
    auto* synth = synth_.get();
    const int limited = std::clamp<int>(value, 0, 127);
    switch (kind) {
    case SynthCommand::Kind::note_on: fluid_synth_noteon(synth, channel, number, limited); break;
    case SynthCommand::Kind::note_off: fluid_synth_noteoff(synth, channel, number); break;
    case SynthCommand::Kind::control_change:
        // Notes that only a pedal holds would sound for ever when the pedal is forgotten.
        if (number == reset_controllers) raise_pedals(channel);
        fluid_synth_cc(synth, channel, std::min<int>(number, 127), limited);
        if (number == reset_controllers) slow_decay(channel);
        break;
    case SynthCommand::Kind::set_channel_gain:
        volumes_[channel] = static_cast<u8>(limited);
        fluid_synth_cc(synth, channel, volume, limited);
        break;
    case SynthCommand::Kind::program_change:
        fluid_synth_program_change(synth, channel, std::min<int>(number, 127));
        break;
    case SynthCommand::Kind::pitch_bend:
        fluid_synth_pitch_bend(synth, channel, std::clamp<int>(value, -8192, 8191) + 8192);
        break;
    case SynthCommand::Kind::all_notes_off:
        for (int i = 0; i < channels; ++i) raise_pedals(i);
        fluid_synth_all_notes_off(synth, -1);
        restore_volumes();
        break;
    case SynthCommand::Kind::reset:
        fluid_synth_system_reset(synth);
        fluid_synth_all_sounds_off(synth, -1); // afterwards: the reset lets notes fade, even silenced ones
        for (int i = 0; i < channels; ++i) slow_decay(i);
        restore_volumes();
        break;
    }
}

void SoundFontSynth::render(f32* stereo, int frames) {
    fluid_synth_write_float(synth_.get(), frames, stereo, 0, 2, stereo, 1, 2);
}

void SoundFontSynth::raise_pedals(int channel) {
    fluid_synth_cc(synth_.get(), channel, sustain, 0);
    fluid_synth_cc(synth_.get(), channel, sostenuto, 0);
}

void SoundFontSynth::restore_volumes() {
    for (int channel = 0; channel < channels; ++channel)
        fluid_synth_cc(synth_.get(), channel, volume, volumes_[static_cast<std::size_t>(channel)]);
}

void SoundFontSynth::slow_decay(int channel) {
    if (is_builtin_) fluid_synth_set_gen(synth_.get(), channel, GEN_VOLENVDECAY, slower_decay);
}

} // namespace zorv

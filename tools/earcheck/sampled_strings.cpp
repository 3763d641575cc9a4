/*
 * Plays strings from the samples of a SoundFont, rendered by FluidSynth. make_sampled_strings asks
 * program for the shared Program of a file and program number, and gives each player a Strings of
 * its own on top. Program renders a pitch when it is first asked for and keeps it; Strings only
 * reads these samples, at its own speeds and levels. Locks guard what is shared, while a Strings
 * has none and belongs to one thread at a time.
 */
#include "base/biquad.hpp"
#include "base/files.hpp"
#include "guitar/detection.hpp"
#include "instrument.hpp"

#include <cmath>
#include <fluidsynth.h>
#include <map>
#include <mutex>
#include <random>

namespace zorv::earcheck {

namespace {

/// The notes of one program, each sounded once, when it is first needed.
class Program {
public:
    Program(const Path& file, u8 program) : settings_(new_fluid_settings()) {
        // Rendered at the rate at which Strings reads the samples, so a speed of 1 keeps the
        // pitch.
        fluid_settings_setnum(settings_, "synth.sample-rate", string_rate);
        fluid_settings_setint(settings_, "synth.reverb.active", 0);
        fluid_settings_setint(settings_, "synth.chorus.active", 0);
        fluid_settings_setint(settings_, "synth.dynamic-sample-loading", 1);
        synth_ = new_fluid_synth(settings_);
        const int font = fluid_synth_sfload(synth_, file.c_str(), 1);
        fluid_synth_program_select(synth_, 0, font, 0, program);
        f32 loudest = 0;
        for (const f32 sample : note(48)) loudest = std::max(loudest, std::abs(sample));
        level_ = 0.16f / std::max(loudest, 1e-6f);
    }
    // A copy would free the same synth and settings a second time.
    Program(const Program&) = delete;
    ~Program() {
        // The synth uses the settings, so it has to go first.
        delete_fluid_synth(synth_);
        delete_fluid_settings(settings_);
    }

    const std::vector<f32>& note(u8 pitch) {
        // Held while rendering too, as all threads share the one synth. The reference stays good
        // after the lock is released: a map doesn't move its elements, and filled samples aren't
        // changed again.
        std::lock_guard lock(mutex_);
        std::vector<f32>& samples = notes_[pitch];
        if (!samples.empty()) return samples;
        std::vector<f32> right(static_cast<std::size_t>(seconds * string_rate));
        samples.resize(right.size());
        fluid_synth_noteon(synth_, 0, pitch, 100);
        fluid_synth_write_float(synth_, static_cast<int>(right.size()), samples.data(), 0, 1, right.data(), 0,
                                1);
        // Without this the note would ring on into the next pitch rendered.
        fluid_synth_all_sounds_off(synth_, 0);
        for (std::size_t i = 0; i < right.size(); ++i) samples[i] = (samples[i] + right[i]) * level_;
        return samples;
    }

private:
    static constexpr f64 seconds = 6;
    fluid_settings_t* settings_;
    fluid_synth_t* synth_;
    f32 level_ = 1;
    std::mutex mutex_;
    std::map<u8, std::vector<f32>> notes_;
};

std::shared_ptr<Program> program(const SampledStrings& strings, InstrumentKind kind) {
    static std::mutex mutex;
    static std::map<std::pair<std::string_view, u8>, std::shared_ptr<Program>> programs;
    const Path file = Path("/usr/share/sounds") / strings.file;
    const u8 number = kind == InstrumentKind::Bass ? strings.bass : strings.guitar;
    std::lock_guard lock(mutex);
    // The key only views the file's name, so that text has to outlast the static map. If the file
    // is missing, the entry stays null and the next call looks again.
    auto& known = programs[{strings.file, number}];
    if (!known && std::filesystem::exists(file)) known = std::make_shared<Program>(file, number);
    return known;
}

class Strings : public Instrument {
public:
    Strings(std::shared_ptr<Program> notes, u64 seed) : notes_(std::move(notes)), random_(seed) {
        // Each string is out of tune by up to 7 cents either way, drawn once and kept: a speed
        // between about 0.996 and 1.004.
        for (String& string : strings_) string.speed = std::exp2(between(-7, 7) / 1200);
    }

    void strike(std::size_t at, u8 pitch, Touch touch, f64 force) override {
        String& string = strings_[at];
        // The old note moves over and dies away quickly instead of breaking off with a click. A
        // note still fading from an earlier stroke is dropped.
        string.fading = string.sounding;
        string.fading.kept = fading(0.006);
        const f64 skipped_ms = touch == Touch::slur ? 12 : 0; // no pick, no click
        string.sounding = {&notes_->note(pitch), skipped_ms * string_rate / 1000, force, 1};
        if (touch == Touch::palm_mute) string.sounding.kept = fading(between(0.05, 0.1));
        if (touch == Touch::scratch) string.sounding.kept = fading(between(0.004, 0.01));
    }
    void damp(std::size_t at) override {
        for (Voice* voice : {&strings_[at].sounding, &strings_[at].fading}) voice->kept = fading(0.012);
    }

    // Adds to what is in samples, so the caller provides the silence or the sound beneath. Each
    // call goes on where the last one ended.
    void sound(std::span<f32> samples) override {
        for (String& string : strings_)
            for (Voice* voice : {&string.sounding, &string.fading})
                for (f32& sample : samples) sample += static_cast<f32>(voice->next(string.speed));
    }

private:
    struct Voice {
        const std::vector<f32>* note = nullptr;
        f64 at = 0, level = 0, kept = 1;

        // Reads between two samples, as speed is seldom 1: at 10.25 it takes 0.75 of sample 10 and
        // 0.25 of sample 11. A string not yet struck, or a note at its end, gives 0.
        f64 next(f64 speed) {
            const auto i = static_cast<std::size_t>(at);
            if (!note || i + 1 >= note->size()) return 0;
            const f64 part = at - static_cast<f64>(i);
            at += speed;
            level *= kept;
            return level * ((1 - part) * (*note)[i] + part * (*note)[i + 1]);
        }
    };
    struct String {
        Voice sounding, fading;
        f64 speed = 1;
    };

    // The factor for each sample that leaves about 37 % of the level after the given time, and 14
    // % after twice that.
    static f64 fading(f64 seconds) { return std::exp(-1 / (seconds * string_rate)); }
    f64 between(f64 low, f64 high) { return std::uniform_real_distribution(low, high)(random_); }

    // Keeps the program alive, since the voices point into its samples.
    const std::shared_ptr<Program> notes_;
    std::mt19937_64 random_;
    std::array<String, 6> strings_;
};

} // namespace

std::unique_ptr<Instrument> make_sampled_strings(const SampledStrings& strings, InstrumentKind kind,
                                                 u64 seed) {
    // Null if the SoundFont isn't there, which the caller has to check.
    auto notes = program(strings, kind);
    return notes ? std::make_unique<Strings>(std::move(notes), seed) : nullptr;
}

} // namespace zorv::earcheck

#pragma once
// Turns commands into sound with the instruments of a SoundFont. Used by one thread at a time; after loading,
// nothing here waits or reads files.

#include "base/files.hpp"
#include "synth/command.hpp"

#include <array>
#include <memory>
#include <string>

struct _fluid_hashtable_t;
struct _fluid_synth_t;

namespace zorv {

class SoundFontSynth {
public:
    /// Fails with the reason, for the user.
    static Result<std::unique_ptr<SoundFontSynth>, std::string> load(const Path& soundfont, u32 sample_rate);

    /// Commands for a channel or key that does not exist do nothing; other values are held at their limits.
    void handle(const SynthCommand& command);
    /// Writes left and right in turn.
    void render(f32* stereo, int frames);

private:
    SoundFontSynth() = default;
    void raise_pedals(int channel);
    void restore_volumes();
    void slow_decay(int channel);

    template <auto free> struct Free {
        void operator()(auto* object) const { free(object); }
    };
    static void free_settings(_fluid_hashtable_t* settings);
    static void free_synth(_fluid_synth_t* synth);

    std::unique_ptr<_fluid_hashtable_t, Free<free_settings>> settings_;
    std::unique_ptr<_fluid_synth_t, Free<free_synth>> synth_;
    std::array<u8, 16> volumes_{}; // as set by set_channel_gain
    bool is_builtin_ = false;
};

} // namespace zorv

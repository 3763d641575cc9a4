#pragma once
// What the synthesiser is told. Any thread may send one (see AudioHost): it is small and plain, so that it
// reaches the audio thread without a lock.

#include "base/json/value.hpp"
#include "base/types.hpp"

namespace zorv {

struct SynthCommand {
    enum class Kind : u8 {
        note_on,
        note_off,
        control_change,
        set_channel_gain,
        program_change,
        pitch_bend,
        all_notes_off,
        reset,
    };

    Kind kind{};
    u8 channel{}; // 0 to 15; beyond it the command does nothing
    u8 number{};  // key, controller or program
    i16 value{};  // velocity, the controller's value, gain (0 to 127) or bend (-8192 to 8191)

    static constexpr SynthCommand note_on(u8 channel, u8 key, u8 velocity) {
        return {Kind::note_on, channel, key, velocity};
    }
    static constexpr SynthCommand note_off(u8 channel, u8 key) { return {Kind::note_off, channel, key, 0}; }
    static constexpr SynthCommand control_change(u8 channel, u8 controller, u8 value) {
        return {Kind::control_change, channel, controller, value};
    }
    /// The volume that a channel keeps through every reset.
    static constexpr SynthCommand set_channel_gain(u8 channel, u8 gain) {
        return {Kind::set_channel_gain, channel, 0, gain};
    }
    static constexpr SynthCommand program_change(u8 channel, u8 program) {
        return {Kind::program_change, channel, program, 0};
    }
    static constexpr SynthCommand pitch_bend(u8 channel, i16 bend) {
        return {Kind::pitch_bend, channel, 0, bend};
    }
    /// Lets all notes fade and all pedals go.
    static constexpr SynthCommand all_notes_off() { return {Kind::all_notes_off, 0, 0, 0}; }
    static constexpr SynthCommand reset() { return {Kind::reset, 0, 0, 0}; }

    /// As the command log shows it: {"NoteOn":{"channel":0,"key":60,"velocity":100}}, "Reset".
    json::Value to_json() const;

    bool operator==(const SynthCommand&) const = default;
};

} // namespace zorv

#pragma once
// What a player does on a keyboard, and how it reads as bytes on a cable.

#include "base/types.hpp"

#include <span>
#include <string>
#include <vector>

namespace zorv {

struct MidiEvent {
    enum class Kind : u8 {
        note_on,
        note_off,
        control_change,
        pitch_bend,
        program_change,
        device_disconnected,
        device_connected,
    };

    Kind kind{};
    u8 channel{}; // 0 to 15
    u8 number{};  // note, controller or program
    i16 value{};  // velocity (1 to 127), the controller's value or bend (-8192 to 8191)

    static constexpr MidiEvent note_on(u8 channel, u8 note, u8 velocity) {
        return {Kind::note_on, channel, note, velocity};
    }
    static constexpr MidiEvent note_off(u8 channel, u8 note) { return {Kind::note_off, channel, note, 0}; }
    static constexpr MidiEvent control_change(u8 channel, u8 controller, u8 value) {
        return {Kind::control_change, channel, controller, value};
    }
    static constexpr MidiEvent pitch_bend(u8 channel, i16 bend) {
        return {Kind::pitch_bend, channel, 0, bend};
    }
    static constexpr MidiEvent program_change(u8 channel, u8 program) {
        return {Kind::program_change, channel, program, 0};
    }

    /// The message for an output; empty when there is nothing to send.
    std::vector<u8> bytes() const;

    bool operator==(const MidiEvent&) const = default;
};

/// An event with its source, as the program's one listener gets it.
struct MidiInput {
    std::string device_name;
    MidiEvent event;
    u64 timestamp_us{}; // since the program's start

    bool operator==(const MidiInput&) const = default;
};

/// Reads the bytes of one connection. Keyboards leave out a status that repeats, also across deliveries.
class MidiParser {
public:
    std::vector<MidiEvent> parse(std::span<const u8> bytes);

private:
    u8 running_status_ = 0; // 0: none
};

} // namespace zorv

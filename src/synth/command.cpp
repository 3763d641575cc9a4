#include "synth/command.hpp"

namespace zorv {

json::Value SynthCommand::to_json() const {
    const auto named = [](const char* name, json::Value fields) {
        return json::Value{{name, std::move(fields)}};
    };
    switch (kind) {
    case Kind::note_on: return named("NoteOn", {{"channel", channel}, {"key", number}, {"velocity", value}});
    case Kind::note_off: return named("NoteOff", {{"channel", channel}, {"key", number}});
    case Kind::control_change:
        return named("ControlChange", {{"channel", channel}, {"controller", number}, {"value", value}});
    case Kind::set_channel_gain: return named("SetChannelGain", {{"channel", channel}, {"gain", value}});
    case Kind::program_change: return named("ProgramChange", {{"channel", channel}, {"program", number}});
    case Kind::pitch_bend: return named("PitchBend", {{"channel", channel}, {"value", value}});
    case Kind::all_notes_off: return "AllNotesOff";
    case Kind::reset: return "Reset";
    }
    return {};
}

} // namespace zorv

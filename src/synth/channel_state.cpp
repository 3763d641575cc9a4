#include "synth/channel_state.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr int volume = 7, sustain = 64, sostenuto = 66, reset_controllers = 121;

/// They set a parameter that other controllers chose before, and mean nothing by themselves.
constexpr bool is_data_entry(int controller) {
    return controller == 6 || controller == 38 || (controller >= 96 && controller <= 101);
}

/// Bank, volume, pan, balance, sound and effects belong to the instrument and not to the way it is played.
constexpr bool survives_reset(int controller) {
    const int coarse = controller < 64 ? controller % 32 : controller;
    return coarse == 0 || coarse == 7 || coarse == 8 || coarse == 10 || (coarse >= 70 && coarse <= 79) ||
           (coarse >= 91 && coarse <= 95);
}

} // namespace

ChannelState::ChannelState() {
    for (auto& channel : channels_) channel.controllers.fill(unset);
}

void ChannelState::follow(const SynthCommand& command) {
    if (command.channel >= channels_.size()) return;
    auto& channel = channels_[command.channel];
    const u8 limited = static_cast<u8>(std::clamp<i16>(command.value, 0, 127));
    switch (command.kind) {
    case SynthCommand::Kind::note_on:
    case SynthCommand::Kind::note_off: break;
    case SynthCommand::Kind::control_change:
        if (command.number < channel.controllers.size() && !is_data_entry(command.number)) {
            channel.controllers[command.number] = limited;
        } else if (command.number == reset_controllers) {
            channel.bend = 0;
            for (std::size_t i = 0; i < channel.controllers.size(); ++i)
                if (!survives_reset(static_cast<int>(i))) channel.controllers[i] = unset;
        }
        break;
    case SynthCommand::Kind::set_channel_gain:
        channel.gain = limited;
        channel.controllers[volume] = unset;
        break;
    case SynthCommand::Kind::program_change: channel.program = std::min<u8>(command.number, 127); break;
    case SynthCommand::Kind::pitch_bend: channel.bend = command.value; break;
    case SynthCommand::Kind::all_notes_off:
        for (auto& each : channels_)
            for (const int controller : {volume, sustain, sostenuto}) each.controllers[controller] = unset;
        break;
    case SynthCommand::Kind::reset:
        for (auto& each : channels_) {
            each.program = unset;
            each.bend = 0;
            each.controllers.fill(unset);
        }
        break;
    }
}

std::vector<SynthCommand> ChannelState::commands() const {
    std::vector<SynthCommand> commands;
    for (u8 i = 0; i < channels_.size(); ++i) {
        const auto& channel = channels_[i];
        commands.push_back(SynthCommand::set_channel_gain(i, channel.gain));
        for (u8 controller = 0; controller < channel.controllers.size();
             ++controller) // banks before the program
            if (const u8 value = channel.controllers[controller]; value != unset)
                commands.push_back(SynthCommand::control_change(i, controller, value));
        if (channel.program != unset) commands.push_back(SynthCommand::program_change(i, channel.program));
        if (channel.bend) commands.push_back(SynthCommand::pitch_bend(i, channel.bend));
    }
    return commands;
}

} // namespace zorv

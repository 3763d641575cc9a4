#pragma once
// How the 16 channels are set, whether a synthesiser plays or not. A new one starts from here.

#include "synth/command.hpp"

#include <array>
#include <vector>

namespace zorv {

class ChannelState {
public:
    ChannelState();
    /// Notes pass without a trace.
    void follow(const SynthCommand& command);
    /// What brings a synthesiser from its start to this state.
    std::vector<SynthCommand> commands() const;

private:
    static constexpr u8 unset = 255; // as a synthesiser starts
    struct Channel {
        u8 gain = 127;
        u8 program = unset;
        i16 bend = 0;
        std::array<u8, 120> controllers;
    };
    std::array<Channel, 16> channels_;
};

} // namespace zorv

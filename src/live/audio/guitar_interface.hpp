#pragma once
// Which input a guitar or bass is plugged into, to judge by its name.

#include "live/audio/devices.hpp"

namespace zorv {

/// Only inputs with this score are chosen without asking.
constexpr i32 sure_interface = 60;

i32 guitar_interface_score(const AudioDeviceDto& input);
/// The first of the best; none has a score of 0 or less.
std::optional<AudioDeviceDto> best_guitar_interface(const std::vector<AudioDeviceDto>& inputs);

} // namespace zorv

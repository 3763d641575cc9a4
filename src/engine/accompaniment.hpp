#pragma once
// The channels of what the system plays beside the learner.

#include "core/score.hpp"

#include <bitset>
#include <memory>

namespace zorv {

using Channels = std::bitset<256>;

/// The next one to take for a part of the system's own. None when all are used.
std::optional<u8> free_channel(const Channels& used);

/// The same piece with its accompaniment off the learner's channels: those of their notes, for both hands,
/// and the one on which they are heard. Its voices and pedals go along. The hand that a learner leaves to the
/// system stays with them. A part for which no channel is free stays too.
std::shared_ptr<const SongScore> with_own_channels(std::shared_ptr<const SongScore> score, u8 heard_on);

} // namespace zorv

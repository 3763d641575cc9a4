/*
 * Gives lanes their channels, collects their notes and narrows instruments to the keys a role
 * should use. channel_for_lane finds or appends a channel and returns its index; LanePart::add
 * writes notes under its part's channel index into the ensemble's shared list. Channels are only
 * appended here, so an index stays valid. as_used shrinks an instrument's range and fold brings a
 * key into such a range by octaves.
 */
#include "band/notes.hpp"

#include "band/voicing.hpp"
#include "base/enum_table.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace zorv::band {

namespace {

ChannelFamily family_of(LaneKind kind) {
    switch (kind) {
    case LaneKind::Drum: return ChannelFamily::Drums;
    case LaneKind::Bass: return ChannelFamily::Bass;
    case LaneKind::Chords: return ChannelFamily::Chords;
    case LaneKind::Pad: return ChannelFamily::Pad;
    case LaneKind::Drone: return ChannelFamily::Drone;
    // Guide and riff lanes share one family, so with the same instrument they also share a
    // channel.
    case LaneKind::Guide:
    case LaneKind::Riff: return ChannelFamily::Line;
    case LaneKind::Fill: return ChannelFamily::Fill;
    }
    return {};
}

u8 pan_of(ChannelFamily family, std::size_t pitched_before) {
    constexpr u8 sides[] = {44, 86, 34, 96, 52};
    switch (family) {
    case ChannelFamily::Drums:
    case ChannelFamily::Bass: return 64;
    case ChannelFamily::Pad:
    case ChannelFamily::Drone: return 72;
    default: return sides[pitched_before % std::size(sides)];
    }
}

} // namespace

u64 Ensemble::channel_for_lane(const Lane& lane) {
    const ChannelFamily family = family_of(lane.kind);
    const std::string_view name = lane.instrument ? lane.instrument->name : "drums";
    const auto found = std::ranges::find_if(
        channels, [&](const BandChannel& c) { return c.family == family && c.name == name; });
    if (found != channels.end()) return static_cast<u64>(found - channels.begin());

    // The number of pitched channels made so far picks both the next entry of the request's
    // channels and the pan. Drums are not counted, as they keep channel 9 and use up no entry.
    const auto pitched = static_cast<std::size_t>(std::ranges::count_if(
        channels, [](const BandChannel& c) { return c.family != ChannelFamily::Drums; }));
    BandChannel made{std::string(name), plan.style.kits.front(), family, 9, pan_of(family, pitched)};
    if (lane.instrument) {
        const auto& free = plan.request.channels;
        made.program = lane.instrument->program;
        if (pitched < free.size()) {
            made.channel = free[pitched];
        } else {
            warnings.push_back(fmt::format("no free channel for {}", name));
            // Once the list is used up, the latest entry with the same instrument name lends its
            // channel, else the last one in the list is shared. The new family still gets a
            // BandChannel of its own. The list must not be empty.
            const auto same = std::find_if(channels.rbegin(), channels.rend(),
                                           [&](const BandChannel& c) { return c.name == name; });
            made.channel = same == channels.rend() ? free.back() : same->channel;
        }
    }
    channels.push_back(std::move(made));
    return channels.size() - 1;
}

std::optional<u64> Ensemble::drum_channel() const {
    const auto found = std::ranges::find(channels, ChannelFamily::Drums, &BandChannel::family);
    if (found == channels.end()) return {};
    return static_cast<u64>(found - channels.begin());
}

void LanePart::add(u64 tick, u64 duration, int key, f32 velocity, f32 weight, f64 offset_ms) const {
    // A duration of zero becomes one tick. The key is cut to u8 without a test, so it must already
    // be in range.
    ensemble.notes.push_back({ordinal, channel_index, tick, std::max<u64>(duration, 1), offset_ms,
                              velocity * lane.volume, weight, static_cast<u8>(key)});
}

BandInstrument as_used(BandInstrument instrument, LaneKind kind, Register reg) {
    constexpr EnumTable<Register, u8> highest_chord_keys{{76, 84, 96}};
    const auto limit = [&](int highest) {
        instrument.highest = static_cast<u8>(std::min<int>(instrument.highest, highest));
    };
    // Taken before any limit applies, so the rules below measure from the instrument's own range.
    // For a pad from 36 to 96 the top becomes max(72, 84) = 84, and the bottom can rise to 72 at
    // most.
    const int lowest = instrument.lowest, highest = instrument.highest;
    if (kind == LaneKind::Bass) limit(50);
    if (kind == LaneKind::Chords) limit(std::max<int>(highest_chord_keys[reg], lowest + 28));
    if (kind == LaneKind::Chords || kind == LaneKind::Pad || kind == LaneKind::Drone)
        limit(std::max(lowest + 36, highest - 12));
    if (kind == LaneKind::Chords || kind == LaneKind::Pad || kind == LaneKind::Guide)
        instrument.lowest = std::clamp<u8>(lowest_chord_key, lowest, std::max(lowest, highest - 24));
    return instrument;
}

// With a range of 28 to 50, key 64 goes to 52 and then 40. The lower limit is applied last, so it
// wins if the range is narrower than an octave.
int fold(int key, const BandInstrument& instrument) {
    while (key > instrument.highest) key -= 12;
    while (key < instrument.lowest) key += 12;
    return key;
}

} // namespace zorv::band

#pragma once
// The band plays: a request becomes notes. The same request always gives the same notes.

#include "band/request.hpp"

namespace zorv::band {

/// What a channel does in the band; the track roles "drums", "bass", "chords", "pad", "drone", "line",
/// "fill".
enum class ChannelFamily : u8 { Drums, Bass, Chords, Pad, Drone, Line, Fill };

struct BandChannel {
    std::string name; // the instrument, or "drums"
    u8 program{};
    ChannelFamily family{};
    u8 channel{}; // MIDI, 9 for drums
    u8 pan = 64;
};

struct BandEvent {
    u64 tick{}, duration{};
    u16 channel_index{}; // in BandRender::channels
    u8 channel{};        // MIDI
    u8 key{}, velocity{};
};

struct VolumeChange {
    u64 tick{}; // of a bar
    u8 channel{}, volume{};
};

/// Ticks count from the start of the count-in.
struct CountInClick {
    u64 tick{}, duration{};
    u8 channel{}, key{}, velocity{};
    std::optional<u8> beat; // from 1; none between beats
};

struct BandRender {
    std::vector<BandChannel> channels;
    std::vector<BandEvent> events;            // by tick, channel and key
    std::vector<VolumeChange> volume_changes; // by tick and channel
    std::vector<CountInClick> clicks;
    std::vector<std::string> warnings;
    u64 count_in_ticks{};
    BandKey key;
    u8 density{};
};

BandResult<BandRender> render_band(const BandRequest& request);

/// Held chords for a learner who takes their time.
struct PadChord {
    std::vector<u8> keys; // from the lowest
    u64 start{}, end{};
    u8 velocity{};
};

struct PadPart {
    std::vector<PadChord> chords; // one for each chord of the piece
    u32 hold_ms{}, fade_ms{};     // it waits so long, then fades
    u8 program{}, channel{}, volume{};
};

BandResult<PadPart> render_pad(const BandRequest& request);

} // namespace zorv::band

/*
 * Turns the bytes of a connection into events, and events back into bytes. The parser walks
 * through one delivery, takes the status from the stream or from the last channel message, and
 * lets the helpers eat the data bytes from the same span, so that whatever they leave is looked at
 * next. Only the running status outlives a delivery.
 */
#include "midi/event.hpp"

#include <algorithm>
#include <optional>

namespace zorv {

namespace {

/// The data bytes of a message. Clock ticks may stand between them.
class DataBytes {
public:
    explicit DataBytes(std::span<const u8>& rest) : rest_(rest) {}

    /// Reads `count` bytes; false when another message begins or the delivery ends before that.
    bool read(int count) {
        for (int i = 0; i < count;) {
            if (rest_.empty()) return false;
            const u8 byte = rest_.front();
            // The new status stays in the span for the parser, so a message cut short costs only
            // itself.
            if (byte >= 0x80 && byte < 0xF8) return false;
            rest_ = rest_.subspan(1);
            if (byte < 0x80) data[i++] = byte;
        }
        return true;
    }

    u8 data[2]{};

private:
    std::span<const u8>& rest_;
};

std::optional<MidiEvent> read_channel_message(u8 status, std::span<const u8>& rest) {
    const u8 channel = status & 0x0F, type = status >> 4;
    DataBytes bytes(rest);
    // Pressure is read as well, though it yields no event: its data bytes, if left, would pass for
    // another message under the running status.
    if (!bytes.read(type == 0xC || type == 0xD ? 1 : 2)) return {};
    const auto [first, second] = bytes.data;
    switch (type) {
    case 0x8: return MidiEvent::note_off(channel, first);
    case 0x9:
        return second ? MidiEvent::note_on(channel, first, second) : MidiEvent::note_off(channel, first);
    case 0xB: return MidiEvent::control_change(channel, first, second);
    case 0xC: return MidiEvent::program_change(channel, first);
    // The low seven bits come first: 0 and 64 make 8192, which becomes bend 0, the centre.
    case 0xE: return MidiEvent::pitch_bend(channel, static_cast<i16>((second << 7 | first) - 8192));
    default: return {}; // pressure
    }
}

void skip_system_message(u8 status, std::span<const u8>& rest) {
    if (status == 0xF0) {
        // Without an end in this delivery all the rest is skipped; data that follows in the next
        // one is dropped for want of a status.
        const auto end = std::ranges::find(rest, 0xF7);
        rest = {end == rest.end() ? end : end + 1, rest.end()};
    } else {
        DataBytes(rest).read(status == 0xF2 ? 2 : status == 0xF1 || status == 0xF3 ? 1 : 0);
    }
}

} // namespace

std::vector<MidiEvent> MidiParser::parse(std::span<const u8> rest) {
    std::vector<MidiEvent> events;
    while (!rest.empty()) {
        const u8 byte = rest.front();
        // A data byte under a running status stays, as it is the first of the next message.
        // Without a status it is dropped, so the loop moves on.
        if (byte >= 0x80 || !running_status_) rest = rest.subspan(1);
        if (byte >= 0xF8) continue; // clock and the like: may stand anywhere
        if (byte >= 0xF0) {
            running_status_ = 0;
            skip_system_message(byte, rest);
            continue;
        }
        if (byte >= 0x80) running_status_ = byte;
        if (!running_status_) continue;
        if (const auto event = read_channel_message(running_status_, rest)) events.push_back(*event);
    }
    return events;
}

std::vector<u8> MidiEvent::bytes() const {
    const auto message = [&](int type, int first, int second) {
        return std::vector<u8>{static_cast<u8>(type << 4 | (channel & 0x0F)), static_cast<u8>(first & 0x7F),
                               static_cast<u8>(second & 0x7F)};
    };
    switch (kind) {
    case Kind::note_on: return message(0x9, number, value);
    case Kind::note_off: return message(0x8, number, 0);
    case Kind::control_change: return message(0xB, number, value);
    case Kind::pitch_bend: {
        // The centre, 0, becomes 8192 and goes out as 0 and 64, since `message` keeps the low
        // seven bits of each part.
        const int bend = std::clamp<int>(value, -8192, 8191) + 8192;
        return message(0xE, bend, bend >> 7);
    }
    case Kind::program_change: {
        auto bytes = message(0xC, number, 0);
        bytes.pop_back();
        return bytes;
    }
    case Kind::device_disconnected:
    case Kind::device_connected: break;
    }
    return {};
}

} // namespace zorv

#include "core/midi_file.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <set>

namespace zorv {
namespace {

constexpr u64 longest_number = 0x0FFF'FFFF;

/// What comes first at one tick. A note that ends there is released before the pedal is pressed anew, which
/// would hold it, and before another begins; one without length after it was struck.
enum class Rank : u8 { Name, Time, NoteOff, Program, Sustain, NoteOn, EmptyNoteOff };

struct Event {
    u64 tick;
    Rank rank;
    u8 status;
    u8 size; // of data
    std::array<u8, 5> data;
    std::string_view text{}; // follows the data
};

Event message(u64 tick, Rank rank, u8 kind, u8 channel, u8 a, u8 b) {
    const u8 status = kind << 4 | std::min<u8>(channel, 15);
    const u8 size = kind == 0xC ? 1 : 2;
    return {tick, rank, status, size, {std::min<u8>(a, 127), std::min<u8>(b, 127)}};
}

Event name(std::string_view text) { return {0, Rank::Name, 0xFF, 1, {0x03}, text}; }

class ChunkWriter {
public:
    explicit ChunkWriter(std::string_view kind) : bytes_(kind) { bytes_.append(4, '\0'); }

    void byte(u8 value) { bytes_ += static_cast<char>(value); }
    void big_endian(u32 value, int bytes) {
        while (bytes-- > 0) byte(static_cast<u8>(value >> 8 * bytes));
    }
    void length(u32 value) {
        for (int shift = 21; shift > 0; shift -= 7)
            if (value >> shift) byte(0x80 | (value >> shift & 0x7F));
        byte(value & 0x7F);
    }
    void text(std::string_view text) { bytes_ += text; }

    std::string finish() && {
        const u32 size = static_cast<u32>(bytes_.size() - 8);
        for (int i = 0; i < 4; ++i) bytes_[4 + i] = static_cast<char>(size >> 8 * (3 - i));
        return std::move(bytes_);
    }

private:
    std::string bytes_;
};

std::string write_track(std::vector<Event> events) {
    std::ranges::stable_sort(events, {},
                             [](const Event& event) { return std::pair(event.tick, event.rank); });
    ChunkWriter chunk("MTrk");
    u64 tick = 0;
    u8 running = 0;
    for (const Event& event : events) {
        chunk.length(static_cast<u32>(std::min(event.tick - tick, longest_number)));
        tick = event.tick;
        if (event.status != running) chunk.byte(event.status);
        running = event.status == 0xFF ? 0 : event.status;
        for (u8 i = 0; i < event.size; ++i) {
            chunk.byte(event.data[i]);
            // A meta event is its type, then the length of the rest.
            if (i == 0 && event.status == 0xFF)
                chunk.length(static_cast<u32>(event.size - 1 + event.text.size()));
        }
        chunk.text(event.text);
    }
    for (const u8 byte : {0x00, 0xFF, 0x2F, 0x00}) chunk.byte(byte);
    return std::move(chunk).finish();
}

std::vector<Event> conductor_events(const SongScore& score) {
    std::vector<Event> events;
    if (!score.title.empty()) events.push_back(name(score.title));
    for (const TempoEvent& tempo : score.tempo_map.tempos) {
        const u32 us = std::clamp<u32>(tempo.us_per_quarter, 1, 0xFF'FFFF);
        events.push_back({tempo.tick,
                          Rank::Time,
                          0xFF,
                          4,
                          {0x51, static_cast<u8>(us >> 16), static_cast<u8>(us >> 8), static_cast<u8>(us)}});
    }
    for (const TimeSigEvent& metre : score.tempo_map.time_sigs) {
        const u8 power = static_cast<u8>(std::countr_zero(std::max<u8>(metre.denominator, 1)));
        events.push_back(
            {metre.tick, Rank::Time, 0xFF, 5, {0x58, std::max<u8>(metre.numerator, 1), power, 24, 8}});
    }
    for (const KeySigEvent& key : score.tempo_map.key_sigs)
        events.push_back({key.tick, Rank::Time, 0xFF, 3, {0x59, static_cast<u8>(key.fifths), key.is_minor}});
    return events;
}

struct Part {
    std::string name;
    std::vector<Event> events;
};

std::map<u64, Part> parts_of(const SongScore& score) {
    std::map<u64, Part> parts;
    for (const TrackInfo& track : score.tracks) parts.try_emplace(track.index, Part{track.name, {}});
    for (const NoteEvent& note : score.notes)
        if (!parts.contains(note.track_idx))
            parts[note.track_idx].name = fmt::format("Track {}", note.track_idx + 1);
    if (parts.empty() && !score.controls.empty()) parts[0].name = "Track 1";
    for (auto& [index, part] : parts)
        if (!part.name.empty()) part.events.push_back(name(part.name));
    return parts;
}

void add_programs(const SongScore& score, std::map<u64, Part>& parts) {
    std::set<u8> chosen; // channels that start with a program change of their own
    for (const ControlEvent& control : score.controls)
        if (std::holds_alternative<ProgramChange>(control) && control.tick() == 0)
            chosen.insert(control.channel());
    for (const TrackInfo& track : score.tracks)
        if (track.program != 0 && !chosen.contains(track.channel))
            parts[track.index].events.push_back(
                message(0, Rank::Program, 0xC, track.channel, track.program, 0));
}

void add_controls(const SongScore& score, std::map<u64, Part>& parts) {
    std::map<u8, u64> part_of_channel;
    std::vector<const TrackInfo*> tracks;
    for (const TrackInfo& track : score.tracks) tracks.push_back(&track);
    std::ranges::stable_sort(tracks, {}, &TrackInfo::index);
    for (const TrackInfo* track : tracks) part_of_channel.try_emplace(track->channel, track->index);
    for (const NoteEvent& note : score.notes) part_of_channel.try_emplace(note.channel, note.track_idx);

    for (const ControlEvent& control : score.controls) {
        const auto found = part_of_channel.find(control.channel());
        Part& part = found == part_of_channel.end() ? parts.begin()->second : parts[found->second];
        if (const auto* pedal = std::get_if<SustainPedal>(&control))
            part.events.push_back(message(pedal->tick, Rank::Sustain, 0xB, pedal->channel, 64, pedal->value));
        if (const auto* change = std::get_if<ProgramChange>(&control))
            part.events.push_back(
                message(change->tick, Rank::Program, 0xC, change->channel, change->program, 0));
    }
}

void add_notes(const SongScore& score, std::map<u64, Part>& parts) {
    for (const NoteEvent& note : score.notes) {
        auto& events = parts[note.track_idx].events;
        const u8 velocity = std::max<u8>(note.velocity, 1); // 0 would release the note
        events.push_back(
            message(note.start_tick, Rank::NoteOn, 0x9, note.channel, note.pitch_midi, velocity));
        const Rank off = note.duration_ticks > 0 ? Rank::NoteOff : Rank::EmptyNoteOff;
        events.push_back(message(end_tick(note), off, 0x8, note.channel, note.pitch_midi, 0));
    }
}

} // namespace

Result<std::string, ScoreError> write_midi_bytes(const SongScore& score) {
    const auto error = [](std::string text) {
        return fail(ScoreError{ScoreError::MidiEncode, std::move(text)});
    };
    if (score.ppqn == 0 || score.ppqn > 0x7FFF)
        return error(fmt::format("invalid PPQN {} for SMF encoding", score.ppqn));
    std::size_t longest_name = score.title.size();
    for (const TrackInfo& track : score.tracks) longest_name = std::max(longest_name, track.name.size());
    if (longest_name > longest_number) return error("a name is too long");

    std::map<u64, Part> parts = parts_of(score);
    add_programs(score, parts);
    add_controls(score, parts);
    add_notes(score, parts);

    ChunkWriter header("MThd");
    header.big_endian(1, 2);
    header.big_endian(static_cast<u32>(1 + parts.size()), 2);
    header.big_endian(score.ppqn, 2);
    std::string file = std::move(header).finish() + write_track(conductor_events(score));
    for (auto& [index, part] : parts) file += write_track(std::move(part.events));
    return file;
}

} // namespace zorv

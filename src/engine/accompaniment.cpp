#include "engine/accompaniment.hpp"

#include "engine/note_result.hpp"

#include <algorithm>
#include <map>

namespace zorv {

namespace {

/// Notes that leave a channel together, because they sound with one voice.
struct Part {
    u8 from{};
    u8 program{};

    auto operator<=>(const Part&) const = default;
};

u8 program_of(const SongScore& score, const NoteEvent& note) {
    return note.track_idx < score.tracks.size() ? score.tracks[note.track_idx].program : 0;
}

void set_channel(ControlEvent& control, u8 channel) {
    std::visit([&](auto& event) { event.channel = channel; }, control);
}

/// A part takes its voice along, and the pedal that held it. Later changes of the voice are surely its own
/// only when it was alone on its channel.
std::vector<ControlEvent> distribute(const SongScore& score, const std::map<Part, u8>& moves,
                                     const Channels& players) {
    const auto was_alone = [&](const Part& part) {
        return std::ranges::none_of(score.notes, [&](const NoteEvent& note) {
            return note.channel == part.from && program_of(score, note) != part.program;
        });
    };
    std::vector<ControlEvent> controls;
    std::map<Part, bool> alone;
    for (const auto& [part, to] : moves) {
        controls.push_back(ProgramChange{0, 0, to, part.program});
        alone[part] = was_alone(part);
    }
    for (const ControlEvent& control : score.controls) {
        bool stays = true;
        for (const auto& [part, to] : moves) {
            if (part.from != control.channel()) continue;
            stays = players.test(part.from);
            if (alone[part] || std::holds_alternative<SustainPedal>(control))
                set_channel(controls.emplace_back(control), to);
        }
        if (stays) controls.push_back(control);
    }
    return controls;
}

} // namespace

std::optional<u8> free_channel(const Channels& used) {
    for (const u8 channel : {2, 3, 4, 5, 6, 7, 8, 10, 11, 15, 12, 13, 14})
        if (!used.test(channel)) return channel;
    return {};
}

std::shared_ptr<const SongScore> with_own_channels(std::shared_ptr<const SongScore> score, u8 heard_on) {
    Channels players, used;
    for (const NoteEvent& note : score->notes) {
        used.set(note.channel);
        if (is_to_play(*score, note, HandFilter::Both)) players.set(note.channel);
    }
    used.set(heard_on);

    const auto is_in_the_way = [&](const NoteEvent& note) {
        return (note.channel == heard_on || players.test(note.channel)) &&
               note.channel != percussion_channel && !is_to_play(*score, note, HandFilter::Both);
    };
    std::map<Part, u8> moves;
    for (const NoteEvent& note : score->notes) {
        if (!is_in_the_way(note)) continue;
        const Part part{note.channel, program_of(*score, note)};
        if (moves.contains(part)) continue;
        const auto channel = free_channel(used);
        if (!channel) continue;
        used.set(*channel);
        moves[part] = *channel;
    }
    if (moves.empty()) return score;

    auto moved = std::make_shared<SongScore>(*score);
    moved->controls = distribute(*score, moves, players);
    for (NoteEvent& note : moved->notes)
        if (const auto move = moves.find({note.channel, program_of(*score, note)});
            move != moves.end() && is_in_the_way(note))
            note.channel = move->second;
    return moved;
}

} // namespace zorv

#pragma once
// Who plays which track of a compiled set. The band and the planner tell the parts apart by these names and
// channels.

#include "core/score.hpp"

namespace zorv {

struct VoiceTrack {
    std::string_view voice; // in lesson text; its second voice has a "2" behind the name
    std::string_view name;  // of the track; none for the instrument's own
    Hand hand;
    u8 channel;
};

inline constexpr std::string_view tune_track = "Tune";     // a melody above the learner's part
inline constexpr std::string_view rival_track = "Bramble"; // the rival's part

// clang-format off
inline constexpr VoiceTrack track_roles[] = {
    {"rh",    "Right hand", Hand::Right,         0},
    {"lh",    "Left hand",  Hand::Left,          1},
    {"gtr",   "",           Hand::Unassigned,    0},
    {"call",  "Call",       Hand::Accompaniment, 2},
    {"tune",  tune_track,   Hand::Accompaniment, 3},
    {"rival", rival_track,  Hand::Accompaniment, 4},
};
// clang-format on

/// A note of the tune that others play. Whoever accompanies makes room for it, as for the learner's notes.
inline bool is_of_tune(const NoteEvent& note, const SongScore& score) {
    return note.track_idx < score.tracks.size() && score.tracks[note.track_idx].name == tune_track;
}

} // namespace zorv

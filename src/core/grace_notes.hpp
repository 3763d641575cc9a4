#pragma once
// Grace notes are written without a length. They sound just before the beat they lead to, one after another.

#include "core/score.hpp"

#include <map>
#include <string_view>

namespace zorv {

class GraceNotes {
public:
    /// `note` is a place in the score's notes. One that `joins` the last is struck together with it.
    void add(const NoteEvent& note, std::size_t place, std::string_view voice, bool joins);
    /// Gives them their time. The score's notes stand as they were added, its tempos are raw.
    void put_before_beats(SongScore& score) const;

private:
    struct Beat {
        u64 track;
        std::string_view voice;
        u64 tick;
        auto operator<=>(const Beat&) const = default;
    };
    using Turn = std::vector<std::size_t>; // notes struck together

    std::map<Beat, std::vector<Turn>> turns_;
};

} // namespace zorv

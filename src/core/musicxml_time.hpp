#pragma once
// Musical time in a MusicXML document: how far its elements move on, and where its bars begin.

#include "core/tempo.hpp"
#include "core/xml.hpp"

namespace zorv {

/// Where a part stands while its measures are read, in ticks.
class MusicXmlPosition {
public:
    explicit MusicXmlPosition(u16 ppqn) : ppqn_(ppqn) {}

    void enter_measure(u64 start) {
        start_ = now_ = anchor_ = furthest_ = start;
        before_ = 0;
    }
    /// Follows a child of the measure, whatever it is.
    void follow(const xml::Element& element);

    u64 now() const { return now_; }
    u64 furthest() const { return furthest_; }
    /// Of the note or rest that was followed last. Grace notes have no length.
    u64 note_start() const { return note_start_; }
    u64 note_length() const { return note_length_; }

private:
    u64 duration_of(const xml::Element& element) const;
    void advance(u64 ticks);
    void follow_note(const xml::Element& note);

    u64 ppqn_;
    u64 divisions_ = 1; // of a quarter note
    u64 start_ = 0, now_ = 0, furthest_ = 0;
    u64 before_ = 0; // how far a backup led before the bar: what follows makes it good first
    u64 anchor_ = 0; // where the rest of a chord joins in
    u64 note_start_ = 0, note_length_ = 0;
};

struct MusicXmlBars {
    std::vector<u64> starts; // of each measure, the same in all parts
    std::vector<TimeSigEvent> time_sigs;
};

/// A bar ends where the longest of its parts ends. One without a note or rest lasts as long as its metre.
MusicXmlBars lay_out_bars(const xml::Element& root, u16 ppqn);

} // namespace zorv

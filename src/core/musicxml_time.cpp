#include "core/musicxml_time.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {
namespace {

using xml::Element;

struct Metre {
    u8 beats = 4, beat_type = 4;

    u64 ticks(u16 ppqn) const { return std::max<u64>(beats * u64{4} * ppqn / beat_type, 1); }
};

/// Additive metres are summed: 3+2 eighths are five.
std::optional<Metre> metre_in(const Element& attributes) {
    const auto time = attributes.child("time");
    if (!time) return {};
    u32 beats = 0;
    for (const std::string_view group : split_trimmed(time->child_text("beats").value_or(""), '+')) {
        const u8 count = xml::number<u8>(group).value_or(0);
        if (count == 0) return {};
        beats += count;
    }
    const u8 beat_type = xml::number<u8>(*time, "beat-type").value_or(0);
    if (beats > 255 || beat_type == 0) return {};
    return Metre{static_cast<u8>(beats), beat_type};
}

struct Measure {
    u64 content = 0; // of its longest part
    bool has_notes = false;
    std::optional<Metre> change;
};

/// Metres are taken from the first part that tells any.
std::vector<Measure> measures_of(const Element& root, u16 ppqn) {
    std::vector<Measure> measures;
    bool has_metre = false;
    for (const Element part : root.children()) {
        if (part.name() != "part") continue;
        const bool is_first = !has_metre;
        MusicXmlPosition position(ppqn);
        std::size_t index = 0;
        for (const Element element : part.children()) {
            if (element.name() != "measure") continue;
            if (index == measures.size()) measures.emplace_back();
            Measure& measure = measures[index++];
            position.enter_measure(0);
            for (const Element child : element.children()) {
                position.follow(child);
                measure.has_notes |= child.name() == "note";
                if (!is_first || child.name() != "attributes") continue;
                if (const auto metre = metre_in(child)) measure.change = metre;
                has_metre |= measure.change.has_value();
            }
            measure.content = std::max(measure.content, position.furthest());
        }
    }
    return measures;
}

} // namespace

u64 MusicXmlPosition::duration_of(const Element& element) const {
    const u64 duration = xml::number<u64>(element, "duration").value_or(0);
    if (ppqn_ % divisions_ == 0) return multiply_saturating(duration, ppqn_ / divisions_);
    return add_saturating(multiply_saturating(duration, ppqn_), divisions_ / 2) / divisions_;
}

void MusicXmlPosition::advance(u64 ticks) {
    const u64 repaid = std::min(before_, ticks);
    before_ -= repaid;
    now_ = add_saturating(now_, ticks - repaid);
    furthest_ = std::max(furthest_, now_);
}

void MusicXmlPosition::follow_note(const Element& note) {
    note_start_ = now_;
    note_length_ = 0;
    if (note.has_child("grace")) return;
    note_length_ = duration_of(note);
    if (note.has_child("chord")) {
        note_start_ = anchor_;
        return;
    }
    anchor_ = now_;
    advance(note_length_);
}

void MusicXmlPosition::follow(const Element& element) {
    const std::string_view name = element.name();
    if (name == "note")
        follow_note(element);
    else if (name == "backup") {
        const u64 back = duration_of(element), inside = std::min(back, now_ - start_);
        before_ = add_saturating(before_, back - inside);
        now_ -= inside;
    } else if (name == "forward")
        advance(duration_of(element));
    else if (name == "attributes")
        if (const u64 divisions = xml::number<u64>(element, "divisions").value_or(0)) divisions_ = divisions;
}

MusicXmlBars lay_out_bars(const Element& root, u16 ppqn) {
    MusicXmlBars bars;
    u64 start = 0, expected = 0;
    Metre metre;
    for (const Measure& measure : measures_of(root, ppqn)) {
        metre = measure.change.value_or(metre);
        // Behind a bar of another length the metre begins anew, or all later bar lines would be off.
        if (measure.change || start != expected)
            bars.time_sigs.push_back({start, metre.beats, metre.beat_type});
        bars.starts.push_back(start);
        expected = add_saturating(start, metre.ticks(ppqn));
        // Upbeats, halves beside a repeat and free bars are as long as what they hold, marked so or not.
        const bool is_filled = measure.has_notes && measure.content > 0;
        start = is_filled ? add_saturating(start, measure.content) : expected;
    }
    return bars;
}

} // namespace zorv

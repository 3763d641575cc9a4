#include "core/musicxml.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "core/xml.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <tuple>

namespace zorv {
namespace {

using xml::escape;

struct Part {
    std::string name;
    bool two_staves = false; // the piano's
    bool is_percussion = false;
    u8 channel = 0;
    u8 program = 0;
    std::vector<const NoteEvent*> notes{};

    bool has(Hand hand) const {
        return std::ranges::any_of(notes, [&](const NoteEvent* note) { return note->hand == hand; });
    }
};

struct Measure {
    u64 start, end;
    const MeasureMarker& marker;
    u64 length() const { return end - start; }
};

/// What of a note lies within one bar.
struct Segment {
    const NoteEvent* note;
    u64 start, length;
    u8 staff;
    bool tie_start, tie_stop;
    u64 end() const { return start + length; }
};

/// Segments that begin and end together, the lowest first.
using Chord = std::vector<Segment>;
using Voice = std::vector<Chord>;

u64 sounding_end(const NoteEvent& note) {
    return add_saturating(note.start_tick, std::max<u64>(note.duration_ticks, 1));
}

bool is_accompaniment(const SongScore& score, const NoteEvent& note) {
    if (!is_played(note)) return true;
    if (note.track_idx >= score.tracks.size()) return false;
    const TrackInfo& track = score.tracks[note.track_idx];
    return track.is_percussion || track.default_hand == Hand::Accompaniment;
}

std::vector<Part> parts_of(const SongScore& score) {
    const bool is_piano = score.instrument == InstrumentKind::Piano;
    Part piano{.name = "Piano", .two_staves = true};
    std::map<u64, std::vector<const NoteEvent*>> by_track;
    for (const NoteEvent& note : score.notes) {
        if (is_piano && !is_accompaniment(score, note))
            piano.notes.push_back(&note);
        else
            by_track[note.track_idx].push_back(&note);
    }

    std::vector<Part> parts;
    if (!piano.notes.empty()) parts.push_back(std::move(piano));
    for (auto& [index, notes] : by_track) {
        Part part =
            is_piano
                ? Part{.name = fmt::format("Accompaniment {}", parts.size() + 1), .channel = 2, .program = 48}
                : Part{.name = fmt::format("Guitar {}", parts.size() + 1), .channel = 0, .program = 24};
        const auto track = std::ranges::find(score.tracks, index, &TrackInfo::index);
        if (track != score.tracks.end())
            part = {.name = track->name,
                    .is_percussion = track->is_percussion,
                    .channel = track->channel,
                    .program = track->program};
        part.notes = std::move(notes);
        parts.push_back(std::move(part));
    }
    return parts;
}

struct NoteType {
    std::string_view name;
    bool dotted = false;
    bool triplet = false;
};

NoteType type_of(u64 ticks, u64 quarter) {
    if (ticks >= 4 * quarter) return {"whole"};
    if (ticks == 3 * quarter) return {"half", true};
    if (ticks >= 2 * quarter) return {"half"};
    if (2 * ticks == 3 * quarter) return {"quarter", true};
    if (ticks >= quarter) return {"quarter"};
    if (4 * ticks == 3 * quarter) return {"eighth", true};
    if (3 * ticks == 2 * quarter) return {"quarter", false, true};
    if (3 * ticks == quarter) return {"eighth", false, true};
    if (4 * ticks < quarter) return {"32nd"};
    if (2 * ticks < quarter) return {"16th"};
    return {"eighth"};
}

/// A length that takes several notes on paper, as five eighths do, in the values to tie together. What lies
/// off the grid of sixteenths was played and not written: it stays one note of about its length.
std::vector<u64> written_lengths(u64 ticks, u64 quarter) {
    u64 sixteenths = 4 * ticks / quarter;
    if (sixteenths * quarter != 4 * ticks) return {ticks};
    std::vector<u64> lengths;
    for (const u64 value : {16, 12, 8, 6, 4, 3, 2, 1}) {
        for (; value <= sixteenths; sixteenths -= value) lengths.push_back(value * quarter / 4);
    }
    return lengths;
}

bool is_known_dynamic(std::string_view marking) {
    static constexpr std::array<std::string_view, 26> known{
        "p",    "pp",    "ppp",    "pppp", "ppppp", "pppppp", "f",   "ff",   "fff",
        "ffff", "fffff", "ffffff", "mp",   "mf",    "sf",     "sfp", "sfpp", "fp",
        "rf",   "rfz",   "sfz",    "sffz", "fz",    "n",      "pf",  "sfzp"};
    return std::ranges::find(known, marking) != known.end();
}

/// Hands out the segments of one bar after another.
class BarCutter {
public:
    explicit BarCutter(const Part& part) : part_(part), notes_(part.notes) {
        std::ranges::stable_sort(notes_, {}, &NoteEvent::start_tick);
    }

    /// By staff, 1 or 2.
    std::map<u8, std::vector<Voice>> cut(const Measure& measure) {
        while (next_ < notes_.size() && notes_[next_]->start_tick < measure.end)
            sounding_.push_back(notes_[next_++]);
        std::erase_if(sounding_, [&](const NoteEvent* note) { return sounding_end(*note) <= measure.start; });

        std::vector<Segment> segments;
        for (const NoteEvent* note : sounding_) {
            const u64 start = std::max(note->start_tick, measure.start), end = sounding_end(*note);
            const u8 staff = part_.two_staves && note->hand == Hand::Left ? 2 : 1;
            segments.push_back({note, start, std::min(end, measure.end) - start, staff, end > measure.end,
                                note->start_tick < start});
        }
        std::ranges::stable_sort(segments, {}, [](const Segment& segment) {
            return std::tuple(segment.start, segment.length, segment.note->pitch_midi);
        });
        std::map<u8, std::vector<Voice>> staves;
        for (const Segment& segment : segments) add(segment, staves[segment.staff]);
        return staves;
    }

private:
    static void add(const Segment& segment, std::vector<Voice>& voices) {
        for (Voice& voice : voices) {
            Chord& last = voice.back();
            if (last.front().start == segment.start && last.front().length == segment.length)
                return last.push_back(segment);
        }
        for (Voice& voice : voices)
            if (voice.back().front().end() <= segment.start) return voice.push_back({segment});
        voices.push_back({{segment}});
    }

    const Part& part_;
    std::vector<const NoteEvent*> notes_; // by start
    std::size_t next_ = 0;
    std::vector<const NoteEvent*> sounding_;
};

class Writer {
public:
    explicit Writer(const SongScore& score) : score_(score), quarter_(std::max<u64>(score.ppqn, 1)) {
        if (score.measures.empty()) {
            u64 end = score.notes.empty() ? 4 * quarter_ : 0;
            for (const NoteEvent& note : score.notes) end = std::max(end, end_tick(note));
            own_measures_ = score.tempo_map.measures(end);
        }
        const auto& markers = score.measures.empty() ? own_measures_ : score.measures;
        for (std::size_t i = 0; i < markers.size(); ++i) {
            const MeasureMarker& marker = markers[i];
            const u64 full = marker.numerator * quarter_ * 4 / std::max<u64>(marker.denominator, 1);
            const u64 end = i + 1 < markers.size() ? markers[i + 1].start_tick : marker.start_tick + full;
            measures_.push_back({marker.start_tick, std::max(end, marker.start_tick + 1), marker});
        }
    }

    std::string write() && {
        const std::vector<Part> parts = parts_of(score_);
        line(R"(<?xml version="1.0" encoding="UTF-8"?>)");
        line(R"(<score-partwise version="3.1">)");
        line("  <work><work-title>{}</work-title></work>", escape(score_.title));
        if (!is_blank(score_.composer)) {
            line("  <identification>");
            line(R"(    <creator type="composer">{}</creator>)", escape(score_.composer));
            line("  </identification>");
        }
        line("  <part-list>");
        for (std::size_t i = 0; i < parts.size(); ++i) write_part_entry(parts[i], fmt::format("P{}", i + 1));
        line("  </part-list>");
        for (std::size_t i = 0; i < parts.size(); ++i) {
            line(R"(  <part id="P{}">)", i + 1);
            write_part(parts[i]);
            line("  </part>");
        }
        line("</score-partwise>");
        return std::move(text_);
    }

private:
    template <class... Args> void line(fmt::format_string<Args...> format, Args&&... args) {
        fmt::format_to(std::back_inserter(text_), format, std::forward<Args>(args)...);
        text_ += '\n';
    }

    void write_part_entry(const Part& part, std::string_view id) {
        line(R"(    <score-part id="{}">)", id);
        line("      <part-name>{}</part-name>", escape(part.name));
        line(R"(      <score-instrument id="{}-I1"><instrument-name>{}</instrument-name></score-instrument>)",
             id, escape(part.name));
        line(R"(      <midi-instrument id="{}-I1">)", id);
        line("        <midi-channel>{}</midi-channel>", part.channel + 1);
        line("        <midi-program>{}</midi-program>", part.program + 1);
        line("      </midi-instrument>");
        line("    </score-part>");
    }

    void write_part(const Part& part) {
        const bool has_left = part.two_staves && part.has(Hand::Left);
        const bool has_upper_staff = !has_left || part.has(Hand::Right);
        BarCutter cutter(part);
        last_marking_.clear();
        f64 last_bpm = 0;
        const MeasureMarker* previous = nullptr;
        for (const Measure& measure : measures_) {
            const MeasureMarker& marker = measure.marker;
            line(R"(    <measure number="{}">)", marker.number);
            if (!previous || marker.numerator != previous->numerator ||
                marker.denominator != previous->denominator)
                write_attributes(part, marker, !previous, has_left);
            const f64 bpm = score_.tempo_map.bpm_at_tick(measure.start);
            if (!previous || std::abs(bpm - last_bpm) > 0.05) {
                write_tempo(bpm);
                last_bpm = bpm;
            }
            previous = &marker;

            auto staves = cutter.cut(measure);
            if (has_left) staves[2];
            if (has_upper_staff) staves[1];
            bool is_first = true;
            const auto go_back = [&] {
                if (!is_first) line("      <backup><duration>{}</duration></backup>", measure.length());
                is_first = false;
            };
            for (const auto& [staff, voices] : staves) {
                const u8 written_staff = part.two_staves ? staff : 0;
                if (voices.empty()) {
                    go_back();
                    write_silent_bar(measure.length(), written_staff);
                }
                for (const Voice& voice : voices) {
                    go_back();
                    write_voice(voice, measure, written_staff);
                }
            }
            line("    </measure>");
        }
    }

    void write_attributes(const Part& part, const MeasureMarker& marker, bool is_first, bool has_left) {
        line("      <attributes>");
        if (is_first) {
            const auto& keys = score_.tempo_map.key_sigs;
            const KeySigEvent key = keys.empty() ? KeySigEvent{} : keys.front();
            line("        <divisions>{}</divisions>", quarter_);
            line("        <key>");
            line("          <fifths>{}</fifths>", key.fifths);
            line("          <mode>{}</mode>", key.is_minor ? "minor" : "major");
            line("        </key>");
        }
        line("        <time>");
        line("          <beats>{}</beats>", marker.numerator);
        line("          <beat-type>{}</beat-type>", marker.denominator);
        line("        </time>");
        if (is_first) {
            if (has_left) {
                line("        <staves>2</staves>");
                line(R"(        <clef number="1"><sign>G</sign><line>2</line></clef>)");
                line(R"(        <clef number="2"><sign>F</sign><line>4</line></clef>)");
            } else if (part.is_percussion)
                line("        <clef><sign>percussion</sign></clef>");
            else
                line("        <clef><sign>G</sign><line>2</line></clef>");
        }
        line("      </attributes>");
    }

    void write_tempo(f64 bpm) {
        line(R"(      <direction placement="above">)");
        line("        "
             "<direction-type><metronome><beat-unit>quarter</beat-unit><per-minute>{}</per-minute></"
             "metronome></direction-type>",
             round_to<u64>(bpm));
        line(R"(        <sound tempo="{:.2f}"/>)", bpm);
        line("      </direction>");
    }

    void write_voice(const Voice& voice, const Measure& measure, u8 staff) {
        u64 at = measure.start;
        for (const Chord& chord : voice) {
            const Segment& first = chord.front();
            if (first.start > at) write_gap(first.start - at, staff);
            const auto& marking = first.note->dynamic_marking;
            if (marking && *marking != last_marking_) write_dynamics(*marking);
            at = first.start;
            for (const u64 length : written_lengths(first.length, quarter_)) {
                for (Segment piece : chord) {
                    const bool in_chord = piece.note != first.note;
                    piece.tie_stop |= at > first.start;
                    piece.tie_start |= at + length < first.end();
                    piece.length = length;
                    write_note(piece, in_chord, staff);
                }
                at += length;
            }
        }
        if (at < measure.end) write_gap(measure.end - at, staff);
    }

    void write_dynamics(const std::string& marking) {
        last_marking_ = marking;
        const std::string text = escape(marking);
        line(
            R"(      <direction placement="below"><direction-type><dynamics>{}</dynamics></direction-type></direction>)",
            is_known_dynamic(marking) ? fmt::format("<{}/>", text)
                                      : fmt::format("<other-dynamics>{}</other-dynamics>", text));
    }

    void write_type(const NoteType& type) {
        line("        <type>{}</type>", type.name);
        if (type.dotted) line("        <dot/>");
        if (type.triplet)
            line("        "
                 "<time-modification><actual-notes>3</actual-notes><normal-notes>2</normal-notes></"
                 "time-modification>");
    }

    void write_gap(u64 ticks, u8 staff) {
        for (const u64 length : written_lengths(ticks, quarter_))
            write_rest(length, type_of(length, quarter_), staff);
    }

    /// One rest; in a metre like 5/8, whose bar no note value fills, it is the whole rest.
    void write_silent_bar(u64 ticks, u8 staff) {
        const bool one_value = written_lengths(ticks, quarter_).size() == 1;
        write_rest(ticks, one_value ? type_of(ticks, quarter_) : NoteType{"whole"}, staff);
    }

    void write_rest(u64 ticks, const NoteType& type, u8 staff) {
        line("      <note>");
        line("        <rest/>");
        line("        <duration>{}</duration>", ticks);
        write_type(type);
        if (staff) line("        <staff>{}</staff>", staff);
        line("      </note>");
    }

    void write_pitch(u8 pitch) {
        const bool flats = !score_.tempo_map.key_sigs.empty() && score_.tempo_map.key_sigs.front().fifths < 0;
        const std::string_view steps = flats ? "CDDEEFGGAABB" : "CCDDEFFGGAAB";
        const char step = steps[pitch % 12];
        const bool is_black = 0b0101'0100'1010 >> pitch % 12 & 1;
        line("        <pitch>");
        line("          <step>{}</step>", step);
        if (is_black) line("          <alter>{}</alter>", flats ? -1 : 1);
        line("          <octave>{}</octave>", pitch / 12 - 1);
        line("        </pitch>");
    }

    void write_note(const Segment& segment, bool in_chord, u8 staff) {
        const NoteEvent& note = *segment.note;
        line("      <note>");
        if (in_chord) line("        <chord/>");
        write_pitch(note.pitch_midi);
        line("        <duration>{}</duration>", segment.length);
        if (segment.tie_stop) line(R"(        <tie type="stop"/>)");
        if (segment.tie_start) line(R"(        <tie type="start"/>)");
        write_type(type_of(segment.length, quarter_));
        if (staff) line("        <staff>{}</staff>", staff);
        write_notations(segment);
        if (note.lyric) line("        <lyric><text>{}</text></lyric>", escape(*note.lyric));
        line("      </note>");
    }

    void write_notations(const Segment& segment) {
        const NoteEvent& note = *segment.note;
        const bool has_technique = note.finger || note.string_num || note.fret;
        if (!segment.tie_stop && !segment.tie_start && !has_technique) return;
        line("        <notations>");
        if (segment.tie_stop) line(R"(          <tied type="stop"/>)");
        if (segment.tie_start) line(R"(          <tied type="start"/>)");
        if (has_technique) {
            line("          <technical>");
            if (note.finger) line("            <fingering>{}</fingering>", *note.finger);
            if (note.string_num) line("            <string>{}</string>", *note.string_num);
            if (note.fret) line("            <fret>{}</fret>", *note.fret);
            line("          </technical>");
        }
        line("        </notations>");
    }

    const SongScore& score_;
    const u64 quarter_; // in ticks, which are the document's divisions
    std::vector<MeasureMarker> own_measures_;
    std::vector<Measure> measures_;
    std::string last_marking_;
    std::string text_;
};

} // namespace

std::string write_musicxml_str(const SongScore& score) { return Writer(score).write(); }

} // namespace zorv

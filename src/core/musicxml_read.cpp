#include "core/musicxml.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "core/finish.hpp"
#include "core/grace_notes.hpp"
#include "core/musicxml_time.hpp"
#include "core/parts.hpp"
#include "core/xml.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bitset>
#include <map>
#include <numeric>

namespace zorv {
namespace {

using Text = std::optional<std::string_view>;
using xml::Element;
using xml::number;

// One element may name thousands of notes or parts, each with its own copy.
constexpr std::size_t longest_name = 200;

/// A tempo that can be played.
std::optional<f64> positive(Text text) {
    const auto value = number<f64>(text ? Text(trim(*text)) : text);
    return value && std::isfinite(*value) && *value > 0 ? value : std::nullopt;
}

template <class T> struct Named {
    std::string_view name;
    T value;
};
template <class T, std::size_t N>
T find_or(const Named<T> (&table)[N], std::optional<std::string_view> name, T otherwise) {
    for (const auto& row : table)
        if (row.name == name) return row.value;
    return otherwise;
}

constexpr u8 plain_velocity = 80;
constexpr Named<u8> velocities[]{{"pppp", 24}, {"ppp", 24}, {"pp", 38},   {"p", 54},
                                 {"mp", 68},   {"mf", 82},  {"f", 98},    {"fp", 108},
                                 {"sfz", 108}, {"ff", 112}, {"fff", 124}, {"ffff", 124}};
constexpr Named<f64> quarters[]{{"whole", 4},    {"half", 2},    {"quarter", 1},
                                {"eighth", 0.5}, {"16th", 0.25}, {"32nd", 0.125}};
constexpr Named<int> steps[]{{"C", 0}, {"D", 2}, {"E", 4}, {"F", 5}, {"G", 7}, {"A", 9}, {"B", 11}};

using Staves = std::bitset<256>;

/// Notes that name no staff stand on the first.
/// The key signature that many semitones higher, with the fewest sharps or flats.
i8 transposed(i8 fifths, i64 semitones) {
    if (semitones % 12 == 0) return fifths;
    const i64 around = (fifths + 7 * semitones) % 12;
    return static_cast<i8>(around > 6 ? around - 12 : around < -5 ? around + 12 : around);
}

u8 staff_number(std::optional<u8> named) { return std::max<u8>(named.value_or(1), 1); }

bool is_tablature(const Element& clef) {
    return clef.name() == "clef" && equal_ignoring_case(clef.child_text("sign").value_or(""), "TAB");
}

/// The staves of tablature with notes on them. Others beside them tell the same once more.
Staves tablature_of(const Element& part) {
    Staves tablature, used;
    for (const Element measure : part.children())
        for (const Element element : measure.children()) {
            if (element.name() == "attributes")
                for (const Element clef : element.children())
                    if (is_tablature(clef)) tablature.set(staff_number(number<u8>(clef.attribute("number"))));
            if (tablature.any() && element.name() == "note" && element.has_child("pitch"))
                used.set(staff_number(number<u8>(element, "staff")));
        }
    return tablature & used;
}

struct PartInfo {
    std::string_view name;
    u8 channel = 0;
    u8 program = 0;
    bool is_percussion = false;
};

class PartReader {
public:
    PartReader(SongScore& score, GraceNotes& grace_notes, const PartInfo& info)
        : score_(score), map_(score.tempo_map), grace_notes_(grace_notes), info_(info),
          index_(score.tracks.size()), position_(score.ppqn) {}

    /// `bars` are the starts of all measures.
    void read(const Element& part, std::span<const u64> bars) {
        tablature_ = tablature_of(part);
        for (const Element measure : part.children()) {
            if (measure.name() != "measure") continue;
            position_.enter_measure(bars.front());
            bars = bars.subspan(1);
            read_measure(measure);
        }
    }

    Hand default_hand() const {
        if (info_.is_percussion) return Hand::Accompaniment;
        if (has_upper_staff_ == has_lower_staff_) return Hand::Unassigned;
        return has_upper_staff_ ? Hand::Right : Hand::Left;
    }
    u64 note_count() const { return note_count_; }
    bool has_tablature() const { return has_tablature_; }
    /// Without strings unless the part tells them.
    GuitarTuning tuning() const {
        GuitarTuning tuning{"custom", "Custom", {}};
        for (const auto& [line, pitch] : tuning_) tuning.open_midi.push_back(pitch);
        return tuning;
    }

private:
    void read_measure(const Element& measure) {
        for (const Element element : measure.children()) {
            const std::string_view name = element.name();
            position_.follow(element);
            if (name == "note")
                read_note(element);
            else if (name == "attributes")
                read_attributes(element);
            else if (name == "direction")
                read_direction(element);
            else if (name == "sound")
                add_tempo(positive(element.attribute("tempo")));
        }
    }

    void read_attributes(const Element& attributes) {
        for (const Element element : attributes.children()) {
            has_tablature_ |= is_tablature(element);
            if (element.name() == "transpose") read_transposition(element);
            if (element.name() == "staff-details") read_tuning(element);
        }
        if (const auto key = attributes.child("key"); key && (index_ == 0 || map_.key_sigs.empty()))
            read_key(*key);
    }

    void read_key(const Element& key) {
        const auto fifths = number<i8>(key, "fifths");
        if (!fifths) return;
        const bool is_minor = equal_ignoring_case(key.child_text("mode").value_or(""), "minor");
        const u8 staff = number<u8>(key.attribute("number")).value_or(1);
        map_.key_sigs.push_back({position_.now(), transposed(*fifths, transposition_of(staff)), is_minor});
    }

    /// For one staff, or else for all.
    void read_transposition(const Element& transpose) {
        const u8 staff = number<u8>(transpose.attribute("number")).value_or(all_staves);
        if (staff == all_staves) transposition_.clear();
        const i64 octaves = number<i32>(transpose, "octave-change").value_or(0);
        transposition_[staff] = round_to<i32>(number<f64>(transpose, "chromatic").value_or(0)) + 12 * octaves;
    }

    i64 transposition_of(u8 staff) const {
        auto found = transposition_.find(staff_number(staff));
        if (found == transposition_.end()) found = transposition_.find(all_staves);
        return found == transposition_.end() ? 0 : found->second;
    }

    void read_tuning(const Element& staff) {
        for (const Element string : staff.children()) {
            const u8 line = number<u8>(string.attribute("line")).value_or(0); // from the lowest
            if (string.name() != "staff-tuning" || line == 0 || line > most_strings) continue;
            if (const auto pitch = read_pitch(string, "tuning-step", "tuning-octave", "tuning-alter"))
                tuning_[line] = clamp_pitch(*pitch);
        }
    }

    void read_direction(const Element& direction) {
        std::optional<f64> sound, metronome;
        for (const Element element : direction.descendants()) {
            const std::string_view name = element.name();
            if (name == "sound" && !sound) sound = positive(element.attribute("tempo"));
            if (name == "metronome" && !metronome) metronome = read_metronome(element);
            if (name == "dynamics") read_dynamics(element);
        }
        add_tempo(sound ? sound : metronome);
    }

    /// In quarter notes a minute.
    static std::optional<f64> read_metronome(const Element& metronome) {
        const auto per_minute = positive(metronome.child_text("per-minute"));
        if (!per_minute) return {};
        const f64 dot = metronome.has_child("beat-unit-dot") ? 1.5 : 1;
        return *per_minute * find_or(quarters, metronome.child_text("beat-unit"), 1.0) * dot;
    }

    void read_dynamics(const Element& dynamics) {
        for (const Element marking : dynamics.children()) {
            marking_ = first_chars(marking.name(), longest_name);
            velocity_ = find_or(velocities, marking.name(), plain_velocity);
            return;
        }
    }

    void add_tempo(std::optional<f64> quarters_per_minute) {
        if (!quarters_per_minute) return;
        const u32 us = std::max<u32>(round_to<u32>(60'000'000 / *quarters_per_minute), 1);
        map_.tempos.push_back({position_.now(), us, 0});
    }

    void read_note(const Element& element) {
        const auto written = element.child("pitch");
        if (!written || element.has_child("rest")) return;
        const auto pitch = read_pitch(*written, "step", "octave", "alter");
        if (!pitch) return;

        u8 staff = number<u8>(element, "staff").value_or(0);
        if (tablature_.any() && !tablature_[staff_number(staff)]) return;
        const u8 sounding = clamp_pitch(*pitch + transposition_of(staff));
        if (tablature_.any()) staff = 0; // as if it were alone: nobody's left hand
        NoteEvent note{.pitch_midi = sounding,
                       .start_tick = position_.note_start(),
                       .duration_ticks = position_.note_length(),
                       .velocity = velocity_,
                       .channel = info_.channel,
                       .track_idx = index_,
                       .hand = hand_of(staff)};
        const auto notations = element.child("notations");
        if (const auto technical = notations ? notations->child("technical") : std::nullopt) {
            note.finger = number<u8>(*technical, "fingering");
            note.string_num = number<u8>(*technical, "string");
            note.fret = number<u8>(*technical, "fret");
            has_tablature_ |= note.string_num || note.fret;
        }
        const Ties ties = read_ties(element, notations);
        if (ties.stop && lengthen_tied_note(note, staff, ties.start)) return;

        note.dynamic_marking = marking_;
        if (const auto lyric = element.child("lyric")) note.lyric = lyric->child_text("text");
        if (ties.start) tied_[{sounding, staff}] = score_.notes.size();
        if (element.has_child("grace"))
            grace_notes_.add(note, score_.notes.size(), element.child_text("voice").value_or(""),
                             element.has_child("chord"));
        score_.notes.push_back(std::move(note));
        ++note_count_;
    }

    /// May lie beyond the range of MIDI until it is transposed.
    static std::optional<i64> read_pitch(const Element& pitch, std::string_view step_name,
                                         std::string_view octave_name, std::string_view alter_name) {
        std::string step(pitch.child_text(step_name).value_or(""));
        if (step.size() == 1) step[0] &= ~0x20; // to upper case
        const int semitone = find_or(steps, Text(step), -1);
        if (semitone < 0) return {};
        const i64 octave = number<i32>(pitch, octave_name).value_or(4);
        return semitone + 12 * (octave + 1) + round_to<i32>(number<f64>(pitch, alter_name).value_or(0));
    }

    static u8 clamp_pitch(i64 pitch) { return static_cast<u8>(std::clamp<i64>(pitch, 0, 127)); }

    Hand hand_of(u8 staff) {
        if (info_.is_percussion) return Hand::Accompaniment;
        has_upper_staff_ |= staff == 1;
        has_lower_staff_ |= staff == 2;
        return staff == 1 ? Hand::Right : staff == 2 ? Hand::Left : Hand::Unassigned;
    }

    struct Ties {
        bool start = false, stop = false;
    };

    static Ties read_ties(const Element& note, const std::optional<Element>& notations) {
        Ties ties;
        const auto look_at = [&](const Element& parent, std::string_view name) {
            for (const Element tie : parent.children()) {
                if (tie.name() != name) continue;
                ties.start |= tie.attribute("type") == "start";
                ties.stop |= tie.attribute("type") == "stop";
            }
        };
        look_at(note, "tie");
        if (notations) look_at(*notations, "tied");
        return ties;
    }

    /// Joins a note to the one it is tied to, if there is one that lasts until it begins: on its own staff,
    /// or else on another.
    bool lengthen_tied_note(const NoteEvent& note, u8 staff, bool goes_on) {
        const u64 rounding = score_.ppqn / 64;
        const auto touches = [&](const auto& tied) {
            const NoteEvent& first = score_.notes[tied.second];
            return tied.first.first == note.pitch_midi && first.start_tick <= note.start_tick &&
                   add_saturating(end_tick(first), rounding) >= note.start_tick;
        };
        auto found = tied_.find({note.pitch_midi, staff});
        if (found == tied_.end() || !touches(*found))
            found = std::find_if(tied_.lower_bound({note.pitch_midi, 0}),
                                 tied_.upper_bound({note.pitch_midi, 255}), touches);
        if (found == tied_.end() || !touches(*found)) return false;
        NoteEvent& first = score_.notes[found->second];
        first.duration_ticks = std::max(end_tick(note), end_tick(first)) - first.start_tick;
        if (!goes_on) tied_.erase(found);
        return true;
    }

    static constexpr u8 all_staves = 0;
    static constexpr u8 most_strings = 8;

    SongScore& score_;
    TempoMap& map_; // raw changes, in any order
    GraceNotes& grace_notes_;
    const PartInfo info_;
    const u64 index_;

    MusicXmlPosition position_;
    Staves tablature_;                // if any, no other staff counts
    std::map<u8, i64> transposition_; // semitones by staff
    std::map<u8, u8> tuning_;         // open strings by line
    u8 velocity_ = plain_velocity;
    std::optional<std::string> marking_;
    bool has_upper_staff_ = false, has_lower_staff_ = false;
    u64 note_count_ = 0;
    bool has_tablature_ = false;
    std::map<std::pair<u8, u8>, std::size_t> tied_; // pitch and staff to the first note
};

std::string title_of(const Element& root) {
    const auto work = root.child("work");
    const Text title = work ? work->child_text("work-title") : std::nullopt;
    return std::string(title ? *title : root.child_text("movement-title").value_or(""));
}

std::string composer_of(const Element& root) {
    const auto identification = root.child("identification");
    if (!identification) return {};
    std::optional<Element> credited;
    for (const Element creator : identification->children()) {
        if (creator.name() != "creator") continue;
        const bool is_composer = creator.attribute("type") == "composer";
        if (!credited || is_composer) credited = creator;
        if (is_composer) break;
    }
    return std::string(credited ? credited->text().value_or("") : "");
}

std::map<std::string_view, PartInfo> part_list_of(const Element& root) {
    std::map<std::string_view, PartInfo> parts;
    const auto list = root.child("part-list");
    if (!list) return parts;
    u64 position = 0;
    for (const Element part : list->children()) {
        if (part.name() != "score-part") continue;
        PartInfo info{.name = part.child_text("part-name").value_or("Part"),
                      .channel =
                          static_cast<u8>(position == percussion_channel ? 10 : std::min<u64>(position, 15))};
        if (const auto midi = part.child("midi-instrument")) {
            if (const auto channel = number<u8>(*midi, "midi-channel")) {
                info.channel = static_cast<u8>(std::clamp(*channel - 1, 0, 15));
                info.is_percussion = *channel == percussion_channel + 1;
            }
            info.program =
                static_cast<u8>(std::clamp(number<u8>(*midi, "midi-program").value_or(0) - 1, 0, 127));
        }
        parts[part.attribute("id").value_or("")] = info;
        ++position;
    }
    return parts;
}

/// Fine enough to hold every duration exactly, where a score can be.
u16 resolution_of(const Element& root) {
    constexpr u64 finest = 32767, usual = 480;
    u64 multiple = 1;
    bool found = false, has_grace_notes = false;
    for (const Element element : root.descendants()) {
        has_grace_notes |= element.name() == "grace";
        if (element.name() != "divisions") continue;
        const u64 divisions = number<u64>(element.text()).value_or(0);
        if (divisions == 0) continue;
        multiple = multiply_saturating(multiple / std::gcd(multiple, divisions), divisions);
        found = true;
    }
    if (!found || multiple > finest) return usual;
    // Durations don't tell how short a grace note is.
    const u64 finer = has_grace_notes ? std::lcm(multiple, usual) : multiple;
    return static_cast<u16>(finer <= finest ? finer : multiple);
}

/// What all parts share.
struct Piece {
    std::map<std::string_view, PartInfo> part_list;
    MusicXmlBars bars;
    GraceNotes grace_notes{};
    bool has_tablature = false;
};

void add_part(SongScore& score, const Element& part, Piece& piece) {
    const u64 index = score.tracks.size();
    const std::string unlisted = fmt::format("Part {}", index + 1);
    PartInfo info{.name = unlisted, .channel = static_cast<u8>(std::min<u64>(index, 15))};
    const auto listed = piece.part_list.find(part.attribute("id").value_or(""));
    if (listed != piece.part_list.end()) info = listed->second;
    if (info.program != 0) score.controls.push_back(ProgramChange{0, 0, info.channel, info.program});

    PartReader reader(score, piece.grace_notes, info);
    reader.read(part, piece.bars.starts);
    score.tracks.push_back({.index = index,
                            .name = std::string(first_chars(info.name, longest_name)),
                            .channel = info.channel,
                            .program = info.program,
                            .is_percussion = info.is_percussion,
                            .default_hand = reader.default_hand(),
                            .note_count = reader.note_count()});
    if (score.tuning.open_midi.empty()) score.tuning = reader.tuning();
    piece.has_tablature |= reader.has_tablature();
}

InstrumentKind instrument_of(std::vector<TrackInfo> pitched, bool has_tablature) {
    std::erase_if(pitched, &TrackInfo::is_percussion);
    if (!pitched.empty() && std::ranges::all_of(pitched, is_bass_track)) return InstrumentKind::Bass;
    if (has_tablature || std::ranges::any_of(pitched, is_guitar_track)) return InstrumentKind::Guitar;
    return InstrumentKind::Piano;
}

auto xml_error(std::string message) {
    return fail(ScoreError{ScoreError::MusicXmlParse, std::move(message)});
}

} // namespace

Result<SongScore, ScoreError> read_musicxml_str(std::string_view text, std::string_view fallback_title) {
    if (is_blank(text)) return xml_error("empty MusicXML input");
    const auto document = xml::Document::parse(text);
    if (!document) return xml_error(document.error());
    const Element root = document->root();
    if (root.name() != "score-partwise")
        return xml_error(
            fmt::format("unsupported root element <{}>; expected <score-partwise>", root.name()));

    SongScore score;
    score.title = title_of(root);
    score.composer = composer_of(root);
    score.ppqn = resolution_of(root);
    Piece piece{part_list_of(root), lay_out_bars(root, score.ppqn)};
    score.tempo_map.time_sigs = std::move(piece.bars.time_sigs);
    for (const Element part : root.children())
        if (part.name() == "part") add_part(score, part, piece);
    if (score.tracks.empty()) return xml_error("MusicXML document contains no <part> elements");

    score.instrument = instrument_of(score.tracks, piece.has_tablature);
    piece.grace_notes.put_before_beats(score);
    if (!finish_imported_score(score, fallback_title, ScoreEnd::LastNote))
        return xml_error("the piece has too many bars");
    return score;
}

} // namespace zorv

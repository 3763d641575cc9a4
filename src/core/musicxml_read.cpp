#include "core/musicxml.hpp"

#include "base/numbers.hpp"
#include "base/text.hpp"
#include "core/finish.hpp"
#include "core/xml.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <numeric>

namespace zorv {
namespace {

using Text = std::optional<std::string_view>;
using xml::Element;

// One element may name thousands of notes or parts, each with its own copy.
constexpr std::size_t longest_name = 200;

template <class T> std::optional<T> number(Text text) {
    if (!text) return {};
    if (text->starts_with('+') && !text->starts_with("+-")) text->remove_prefix(1);
    return parse_number<T>(*text);
}

template <class T> std::optional<T> number(const Element& parent, std::string_view child) {
    return number<T>(parent.child_text(child));
}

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

struct PartInfo {
    std::string_view name;
    u8 channel = 0;
    u8 program = 0;
    bool is_percussion = false;
};

class PartReader {
public:
    PartReader(SongScore& score, const PartInfo& info)
        : score_(score), map_(score.tempo_map), info_(info), index_(score.tracks.size()) {}

    void read(const Element& part) {
        for (const Element measure : part.children())
            if (measure.name() == "measure") read_measure(measure);
    }

    Hand default_hand() const {
        if (info_.is_percussion) return Hand::Accompaniment;
        if (has_upper_staff_ == has_lower_staff_) return Hand::Unassigned;
        return has_upper_staff_ ? Hand::Right : Hand::Left;
    }
    u64 note_count() const { return note_count_; }
    bool has_tablature() const { return has_tablature_; }

private:
    void read_measure(const Element& measure) {
        cursor_ = last_onset_ = furthest_ = measure_start_;
        // Behind a pickup or an overfull bar the metre begins anew, or all later bar lines would be off.
        if (index_ == 0 && measure_start_ != expected_start_)
            map_.time_sigs.push_back({measure_start_, beats_, beat_type_});
        for (const Element element : measure.children()) {
            const std::string_view name = element.name();
            if (name == "note")
                read_note(element);
            else if (name == "backup")
                read_backup(element);
            else if (name == "forward")
                read_forward(element);
            else if (name == "attributes")
                read_attributes(element);
            else if (name == "direction")
                read_direction(element);
            else if (name == "sound")
                add_tempo(positive(element.attribute("tempo")));
        }
        // A pickup bar is as long as what is in it.
        const u64 whole_note = 4 * u64{score_.ppqn};
        const u64 length = std::max<u64>(beats_ * whole_note / beat_type_, 1);
        expected_start_ = add_saturating(measure_start_, length);
        const bool is_pickup = measure.attribute("implicit") == "yes" && furthest_ > measure_start_;
        measure_start_ = is_pickup ? furthest_ : std::max(expected_start_, furthest_);
    }

    u64 ticks(u64 duration) const {
        const u64 ppqn = score_.ppqn;
        if (ppqn % divisions_ == 0) return multiply_saturating(duration, ppqn / divisions_);
        return add_saturating(multiply_saturating(duration, ppqn), divisions_ / 2) / divisions_;
    }

    void advance(u64 ticks) {
        cursor_ = add_saturating(cursor_, ticks);
        furthest_ = std::max(furthest_, cursor_);
    }

    void read_backup(const Element& backup) {
        if (const auto duration = number<u64>(backup, "duration"))
            cursor_ -= std::min(ticks(*duration), cursor_);
    }

    void read_forward(const Element& forward) {
        if (const auto duration = number<u64>(forward, "duration")) advance(ticks(*duration));
    }

    void read_attributes(const Element& attributes) {
        if (const auto divisions = number<u64>(attributes, "divisions").value_or(0)) divisions_ = divisions;
        if (const auto key = attributes.child("key"))
            if (const auto fifths = number<i8>(*key, "fifths");
                fifths && (index_ == 0 || map_.key_sigs.empty())) {
                const bool is_minor = equal_ignoring_case(key->child_text("mode").value_or(""), "minor");
                map_.key_sigs.push_back({cursor_, *fifths, is_minor});
            }
        if (const auto time = attributes.child("time")) {
            const u8 beats = number<u8>(*time, "beats").value_or(0);
            const u8 beat_type = number<u8>(*time, "beat-type").value_or(0);
            if (beats != 0 && beat_type != 0) {
                if (index_ == 0 || map_.time_sigs.empty())
                    map_.time_sigs.push_back({cursor_, beats, beat_type});
                beats_ = beats;
                beat_type_ = beat_type;
            }
        }
        for (const Element clef : attributes.children())
            if (clef.name() == "clef" && equal_ignoring_case(clef.child_text("sign").value_or(""), "TAB"))
                has_tablature_ = true;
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
        map_.tempos.push_back({cursor_, us, 0});
    }

    void read_note(const Element& element) {
        u64 start = cursor_, length = 0;
        if (!element.has_child("grace")) {
            length = ticks(number<u64>(element, "duration").value_or(0));
            if (element.has_child("chord"))
                start = last_onset_;
            else {
                last_onset_ = cursor_;
                advance(length);
            }
        }
        if (element.has_child("rest")) return;
        const auto pitch = read_pitch(element);
        if (!pitch) return;

        const u8 staff = number<u8>(element, "staff").value_or(0);
        NoteEvent note{.pitch_midi = *pitch,
                       .start_tick = start,
                       .duration_ticks = length,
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
        if (ties.start) tied_[{*pitch, staff}] = score_.notes.size();
        score_.notes.push_back(std::move(note));
        ++note_count_;
    }

    static std::optional<u8> read_pitch(const Element& note) {
        const auto pitch = note.child("pitch");
        if (!pitch) return {};
        std::string step(pitch->child_text("step").value_or(""));
        if (step.size() == 1) step[0] &= ~0x20; // to upper case
        const int semitone = find_or(steps, Text(step), -1);
        if (semitone < 0) return {};
        const i64 octave = number<i32>(*pitch, "octave").value_or(4);
        const i64 alter = round_to<i32>(number<f64>(*pitch, "alter").value_or(0));
        return static_cast<u8>(std::clamp<i64>(semitone + 12 * (octave + 1) + alter, 0, 127));
    }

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

    /// Joins a note to the one it is tied to, if there is one: on its own staff, or else on another.
    bool lengthen_tied_note(const NoteEvent& note, u8 staff, bool goes_on) {
        auto found = tied_.find({note.pitch_midi, staff});
        if (found == tied_.end()) found = tied_.lower_bound({note.pitch_midi, 0});
        if (found == tied_.end() || found->first.first != note.pitch_midi) return false;
        NoteEvent& first = score_.notes[found->second];
        if (end_tick(note) > first.start_tick) first.duration_ticks = end_tick(note) - first.start_tick;
        if (!goes_on) tied_.erase(found);
        return true;
    }

    SongScore& score_;
    TempoMap& map_; // raw changes, in any order
    const PartInfo info_;
    const u64 index_;

    u64 divisions_ = 1; // of a quarter note
    u8 beats_ = 4, beat_type_ = 4;
    u8 velocity_ = plain_velocity;
    std::optional<std::string> marking_;
    u64 measure_start_ = 0, cursor_ = 0, last_onset_ = 0, furthest_ = 0;
    u64 expected_start_ = 0; // of the measure, by the metre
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
    u64 multiple = 1;
    bool found = false;
    for (const Element element : root.descendants()) {
        if (element.name() != "divisions") continue;
        const u64 divisions = number<u64>(element.text()).value_or(0);
        if (divisions == 0) continue;
        multiple = multiply_saturating(multiple / std::gcd(multiple, divisions), divisions);
        found = true;
    }
    return found && multiple <= 32767 ? static_cast<u16>(multiple) : 480;
}

/// Whether it is written for strings.
bool add_part(SongScore& score, const Element& part, const std::map<std::string_view, PartInfo>& list) {
    const u64 index = score.tracks.size();
    const std::string unlisted = fmt::format("Part {}", index + 1);
    PartInfo info{.name = unlisted, .channel = static_cast<u8>(std::min<u64>(index, 15))};
    if (const auto listed = list.find(part.attribute("id").value_or("")); listed != list.end())
        info = listed->second;
    if (info.program != 0) score.controls.push_back(ProgramChange{0, 0, info.channel, info.program});

    PartReader reader(score, info);
    reader.read(part);
    score.tracks.push_back({.index = index,
                            .name = std::string(first_chars(info.name, longest_name)),
                            .channel = info.channel,
                            .program = info.program,
                            .is_percussion = info.is_percussion,
                            .default_hand = reader.default_hand(),
                            .note_count = reader.note_count()});
    return reader.has_tablature();
}

bool is_guitar_track(const TrackInfo& track) {
    return track.program / 8 == 3 || lower_ascii(track.name).find("guitar") != std::string::npos;
}

bool is_bass_track(const TrackInfo& track) {
    const std::string name = lower_ascii(track.name);
    return track.program / 8 == 4 || name.find("bass guitar") != name.npos ||
           name.find("electric bass") != name.npos;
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
    bool has_tablature = false;
    score.title = title_of(root);
    score.composer = composer_of(root);
    score.ppqn = resolution_of(root);
    const auto list = part_list_of(root);
    for (const Element part : root.children())
        if (part.name() == "part") has_tablature |= add_part(score, part, list);
    if (score.tracks.empty()) return xml_error("MusicXML document contains no <part> elements");

    score.instrument = instrument_of(score.tracks, has_tablature);
    if (!finish_imported_score(score, fallback_title, ScoreEnd::LastNote))
        return xml_error("the piece has too many bars");
    return score;
}

} // namespace zorv

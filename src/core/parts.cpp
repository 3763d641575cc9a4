#include "core/parts.hpp"

#include "base/text.hpp"
#include "core/hands.hpp"

#include <algorithm>
#include <array>
#include <map>

namespace zorv {
namespace {

struct Part {
    const TrackInfo* track;
    std::vector<const NoteEvent*> notes{};

    bool has_hand(Hand hand) const {
        return std::ranges::any_of(notes, [&](const NoteEvent* note) { return note->hand == hand; });
    }
    bool has_two_staves() const { return has_hand(Hand::Left) && has_hand(Hand::Right); }
    f64 mean_pitch() const {
        f64 sum = 0;
        for (const NoteEvent* note : notes) sum += note->pitch_midi;
        return sum / static_cast<f64>(notes.size());
    }
};
using Parts = std::vector<Part>;

Parts pitched_parts(const SongScore& score) {
    Parts parts;
    for (const TrackInfo& track : score.tracks) parts.push_back({&track});
    for (const NoteEvent& note : score.notes)
        if (note.track_idx < parts.size() && note.channel != percussion_channel)
            parts[note.track_idx].notes.push_back(&note);
    std::erase_if(parts, [](const Part& part) { return part.notes.empty() || part.track->is_percussion; });
    return parts;
}

/// Those that hold, or all if none does.
template <class Holds> Parts preferred(const Parts& parts, Holds holds) {
    Parts found;
    std::ranges::copy_if(parts, std::back_inserter(found), holds);
    return found.empty() ? parts : found;
}

Parts fullest(const Parts& parts) {
    if (parts.empty()) return {};
    return {*std::ranges::max_element(parts, {}, [](const Part& part) { return part.notes.size(); })};
}

constexpr std::size_t most_strings = 8;

bool can_have(InstrumentKind instrument, const GuitarTuning& tuning) {
    const auto fits = [&](InstrumentKind kind) { return tuning_for_open_strings(kind, tuning) == tuning; };
    // Four strings are enough for a guitar, but not those of a bass.
    return fits(instrument) && (instrument == InstrumentKind::Bass || !fits(InstrumentKind::Bass));
}

bool has_word_bass(std::string_view name) { // not a bassoon
    const std::string lower = lower_ascii(name);
    for (std::size_t at = lower.find("bass"); at != lower.npos; at = lower.find("bass", at + 1))
        if (at + 4 == lower.size() || lower[at + 4] < 'a' || lower[at + 4] > 'z') return true;
    return false;
}

bool belongs_to(InstrumentKind instrument, const TrackInfo& track) {
    switch (instrument) {
    case InstrumentKind::Piano:
        // Most files name no program, which reads as piano. No other name takes such a track away: "bass" is
        // also the left hand of a minuet.
        return track.program / 8 == 0 || lower_ascii(track.name).find("piano") != std::string::npos;
    case InstrumentKind::Guitar: return is_guitar_track(track) && !is_bass_track(track);
    case InstrumentKind::Bass: return is_bass_track(track) || has_word_bass(track.name);
    }
    return false;
}

/// Wider than a hand in a tenth of what it strikes.
bool needs_both_hands(Part part, u16 ppqn) {
    constexpr int widest = 14;
    u64 strokes = 0, wide = 0;
    visit_strokes(part.notes, ppqn, [&](const auto& stroke) {
        ++strokes;
        wide += stroke.back()->pitch_midi - stroke.front()->pitch_midi > widest;
    });
    return wide * 10 >= strokes;
}

Parts for_pianist(const Parts& pitched, u16 ppqn) {
    Parts parts = preferred(pitched, &Part::has_two_staves);
    if (!parts.empty() && !parts.front().has_two_staves())
        parts =
            preferred(parts, [](const Part& part) { return belongs_to(InstrumentKind::Piano, *part.track); });
    // Tracks of one channel are the staves of one instrument.
    std::map<u8, Part> pianos;
    for (const Part& part : parts) {
        Part& piano = pianos.try_emplace(part.track->channel, Part{part.track}).first->second;
        piano.notes.insert(piano.notes.end(), part.notes.begin(), part.notes.end());
    }
    Parts whole; // pianos of their own: two of them are two people
    for (const auto& [channel, piano] : pianos)
        if (piano.has_two_staves() || needs_both_hands(piano, ppqn)) whole.push_back(piano);
    if (whole.empty()) return parts;
    const u8 channel = fullest(whole).front().track->channel;
    std::erase_if(parts, [&](const Part& part) { return part.track->channel != channel; });
    return parts;
}

bool is_on_neck(const SongScore& score, const Part& part, InstrumentKind instrument) {
    const GuitarTuning tuning = tuning_for(score, part.notes, instrument);
    const auto off = std::ranges::count_if(part.notes, [&](const NoteEvent* note) {
        return !lowest_position(tuning, note->pitch_midi, top_fret);
    });
    return static_cast<std::size_t>(off) * 2 <= part.notes.size();
}

/// Less than one stroke in fifty needs a string twice or more than five frets.
bool can_one_guitarist_play(const SongScore& score, const Parts& parts) {
    std::vector<const NoteEvent*> notes;
    for (const Part& part : parts) notes.insert(notes.end(), part.notes.begin(), part.notes.end());
    SongScore trial{.ppqn = score.ppqn};
    for (const NoteEvent* note : notes) {
        trial.notes.push_back(*note);
        trial.notes.back().hand = Hand::Unassigned;
    }
    assign_string_frets(trial, tuning_for(score, notes, InstrumentKind::Guitar));

    notes.clear();
    for (const NoteEvent& note : trial.notes)
        if (note.string_num && note.fret) notes.push_back(&note);
    u64 strokes = 0, impossible = 0;
    visit_strokes(notes, score.ppqn, [&](const auto& stroke) {
        ++strokes;
        std::set<u8> strings, frets;
        for (const NoteEvent* note : stroke) {
            strings.insert(*note->string_num);
            if (*note->fret > 0) frets.insert(*note->fret);
        }
        impossible +=
            strings.size() < stroke.size() || (!frets.empty() && *frets.rbegin() - *frets.begin() >= 5);
    });
    return impossible * 50 < strokes;
}

Parts for_strings(const SongScore& score, const Parts& pitched, InstrumentKind instrument) {
    Parts parts = preferred(pitched, [&](const Part& part) { return is_on_neck(score, part, instrument); });
    parts = preferred(parts, [&](const Part& part) { return belongs_to(instrument, *part.track); });
    if (parts.size() < 2) return parts;
    if (instrument == InstrumentKind::Bass) return {*std::ranges::min_element(parts, {}, &Part::mean_pitch)};
    return can_one_guitarist_play(score, parts) ? parts : fullest(parts);
}

} // namespace

bool is_guitar_track(const TrackInfo& track) {
    return track.program / 8 == 3 || lower_ascii(track.name).find("guitar") != std::string::npos;
}

bool is_bass_track(const TrackInfo& track) {
    const std::string name = lower_ascii(track.name);
    return track.program / 8 == 4 || name.find("bass guitar") != name.npos ||
           name.find("electric bass") != name.npos;
}

std::set<u64> choose_parts(const SongScore& score, InstrumentKind instrument) {
    const Parts pitched = pitched_parts(score);
    const Parts chosen = instrument == InstrumentKind::Piano ? for_pianist(pitched, score.ppqn)
                                                             : for_strings(score, pitched, instrument);
    std::set<u64> indices;
    for (const Part& part : chosen) indices.insert(part.track->index);
    return indices;
}

GuitarTuning tuning_for(const SongScore& score, const std::vector<const NoteEvent*>& notes,
                        InstrumentKind instrument) {
    constexpr int furthest = 7; // semitones from the usual: a position beyond them contradicts its pitch
    GuitarTuning tuning = can_have(instrument, score.tuning) ? score.tuning : default_tuning(instrument);
    auto& open = tuning.open_midi;
    std::array<bool, 256> seen{};
    for (const NoteEvent* note : notes) {
        const u8 string = note->string_num.value_or(0);
        if (!note->fret || string == 0 || string > open.size() + 1 || seen[string]) continue;
        const int pitch = note->pitch_midi - *note->fret;
        const bool is_new = string > open.size(); // below all others
        const int usual = is_new ? open.front() - 5 : open[open.size() - string];
        if (open.size() + is_new > most_strings || std::abs(pitch - usual) > furthest) continue;
        seen[string] = true;
        if (is_new) open.insert(open.begin(), 0);
        open[open.size() - string] = static_cast<u8>(pitch);
    }
    const auto known = std::ranges::find(tunings(instrument), open, &GuitarTuning::open_midi);
    return known == tunings(instrument).end() ? GuitarTuning{"custom", "Custom", open} : *known;
}

} // namespace zorv

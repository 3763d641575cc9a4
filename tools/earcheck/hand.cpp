/*
 * Works out from a written score what the hands do. Played notes that start almost together are
 * gathered into steps, and each step becomes one grip with its strokes in the order of the hand.
 * Marks and strum directions of a designed set, if there is one, decide touch and direction. How
 * long a string is held depends on later steps too, so all steps are gathered before the first
 * grip is made.
 */
#include "hand.hpp"

#include <algorithm>
#include <limits>
#include <map>

namespace zorv::earcheck {

namespace {

constexpr f64 ever = std::numeric_limits<f64>::infinity();
constexpr f64 together_ms = 12;

class Hands {
public:
    // Keeps a reference to the score and pointers to its notes, so the score must outlive this
    // object and its notes must not move. They are expected in order of time.
    Hands(const SongScore& score, const design::Variant* set) : score_(score), set_(set) {
        for (const NoteEvent& note : score.notes) {
            // A note whose track index points to no track counts as the learner's.
            const bool others = note.track_idx < score.tracks.size() &&
                                score.tracks[note.track_idx].default_hand == Hand::Accompaniment;
            if (!is_played(note) || others) continue;
            // Measured from the first note of the step and not from the latest, so close notes
            // cannot chain: starts at 0, 10 and 20 ms give one step of two notes and one of a
            // single note.
            if (steps_.empty() || note.start_ms > steps_.back().front()->start_ms + together_ms)
                steps_.emplace_back();
            steps_.back().push_back(&note);
        }
    }

    std::vector<Grip> grips() const {
        std::vector<Grip> grips;
        for (std::size_t i = 0; i < steps_.size(); ++i) {
            const NoteEvent& first = *steps_[i].front();
            Grip& grip = grips.emplace_back(first.start_ms);
            for (const NoteEvent* note : steps_[i])
                grip.strokes.push_back(
                    {string_of(*note), note->pitch_midi, touch_of(*note), held_ms(i, *note)});
            // From the lowest string up, which is a downstroke; an upstroke turns the order round.
            std::ranges::sort(grip.strokes, {}, &Stroke::string);
            if (is_upwards(first.start_tick)) std::ranges::reverse(grip.strokes);
            grip.is_strum = grip.strokes.size() >= 3;
            grip.is_slow = has(first, "slow") || has(first, "roll");
            if (i == 0) continue;
            Grip& last = grips[i - 1];
            // The grip before is corrected here as well, so each ends with the smaller of its two
            // gaps. Grips at 0, 500 and 800 ms get 500, 300 and 300. A lone grip keeps infinity.
            grip.room_ms = grip.time_ms - last.time_ms;
            last.room_ms = std::min(last.room_ms, grip.room_ms);
        }
        return grips;
    }

private:
    bool has(const NoteEvent& note, std::string_view mark) const {
        // Tick and pitch must both agree, so in a chord one note can bear a mark that the others
        // lack. Without a set there are no marks.
        return set_ && std::ranges::any_of(set_->marks, [&](const design::NoteMark& m) {
                   return m.tick == note.start_tick && m.pitch_midi == note.pitch_midi && m.mark == mark;
               });
    }
    bool is_upwards(u64 tick) const {
        if (!set_) return false;
        const auto strum = std::ranges::find(set_->strums, tick, &design::Strum::tick);
        return strum != set_->strums.end() && strum->direction == design::StrumDirection::Up;
    }
    Touch touch_of(const NoteEvent& note) const {
        // With several marks the first match wins: a scratch before a palm mute, and either before
        // a slur.
        if (has(note, "x")) return Touch::scratch;
        if (has(note, "pm")) return Touch::palm_mute;
        return has(note, "ho") || has(note, "po") || has(note, "sl") ? Touch::slur : Touch::pluck;
    }
    std::size_t string_of(const NoteEvent& note) const {
        const std::size_t strings = score_.tuning.open_midi.size();
        // Scores count strings from the highest as 1, grips from the lowest as 0: of six strings,
        // 6 becomes 0 and 1 becomes 5. A missing or impossible number falls through to the lowest
        // place on the neck for this pitch.
        if (note.string_num && *note.string_num >= 1 && *note.string_num <= strings)
            return strings - *note.string_num;
        const auto place = lowest_position(score_.tuning, note.pitch_midi);
        return place ? strings - place->string_num : 0;
    }

    /// Open strings ring on, a shape is held as long as its strings are picked, and the finger of a tune
    /// leaves when its note ends. On a bass both hands damp.
    f64 held_ms(std::size_t step, const NoteEvent& note) const {
        // The order of the tests matters: this mark lets a string ring even on a bass, which is
        // otherwise damped by the next rule.
        if (has(note, "let")) return ever;
        if (has(note, "staccato") || score_.instrument == InstrumentKind::Bass) return note.duration_ms;
        const std::size_t string = string_of(note);
        if (string < score_.tuning.open_midi.size() && note.pitch_midi <= score_.tuning.open_midi[string])
            return ever;
        constexpr f64 foreseen_ms = 2500;
        // Which pitch each string has in the grip as it is gathered from this step on.
        std::map<std::size_t, u8> shape;
        f64 until_ms = note.start_ms + note.duration_ms;
        for (std::size_t i = step; i < steps_.size(); ++i) {
            if (steps_[i].front()->start_ms > note.start_ms + foreseen_ms) break;
            // An entry stays as it was when its string comes again, so a different pitch there
            // means that the fingers have moved on. Three strings or more make a shape, fewer a
            // tune. If a shape is picked every 300 ms from 0 and changes at 1200, the first note
            // is held for 900 ms.
            for (const NoteEvent* next : steps_[i])
                if (shape.emplace(string_of(*next), next->pitch_midi).first->second != next->pitch_midi)
                    return shape.size() >= 3 ? until_ms - note.start_ms : note.duration_ms;
            until_ms = std::max(until_ms, steps_[i].front()->start_ms);
        }
        return shape.size() >= 3 ? until_ms - note.start_ms : note.duration_ms;
    }

    const SongScore& score_;
    // May be null: then all strokes go down and no note has a mark.
    const design::Variant* const set_;
    std::vector<std::vector<const NoteEvent*>> steps_;
};

} // namespace

std::vector<Grip> grips_of(const SongScore& score, const design::Variant* set) {
    return Hands(score, set).grips();
}

} // namespace zorv::earcheck

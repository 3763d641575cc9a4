#pragma once
// The live state as the interface sees it, sixty times a second.

#include "core/instrument.hpp"
#include "engine/live_score.hpp"
#include "engine/note_result.hpp"
#include "perform/activity.hpp"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace zorv {

/// An input that was just graded, to light up its key.
struct NoteFlash {
    u8 pitch_midi{};
    NoteGrade outcome{};
    f64 delta_ms{}; // from the note it was meant for
    f64 time_ms{};
};
JSON_RECORD(NoteFlash, KEY(pitch_midi), KEY(outcome), KEY(delta_ms), KEY(time_ms))

/// What the guitar or bass was last heard to play.
struct GuitarTuner {
    f32 rms_db = -120; // silence
    std::optional<f64> freq_hz;
    std::optional<u8> midi_note;
    std::optional<std::string> note_name;
    f64 cents_offset{};
    f64 confidence{};
    bool is_onset{};
    std::optional<std::string> experimental_chord;
    f64 experimental_chord_confidence{};
    u64 pluck_seq{};
    std::optional<u8> last_note_midi;
    u64 muted_pluck_seq{};
    std::optional<std::string> last_pluck_quality; // "buzz" or "muted"
};
JSON_RECORD(GuitarTuner, KEY(rms_db), KEY(freq_hz), KEY(midi_note), KEY(note_name), KEY(cents_offset),
            KEY(confidence), KEY(is_onset), KEY(experimental_chord), KEY(experimental_chord_confidence),
            KEY(pluck_seq), KEY(last_note_midi), KEY(muted_pluck_seq), KEY(last_pluck_quality))

/// As it stands here it tells of a program that is running and nobody practising.
struct TelemetryFrame {
    f64 server_time_ms{};
    bool has_active_session{};
    std::optional<std::string> session_id, source_type, source_id;
    InstrumentKind instrument{};
    f64 playhead_ms{}, duration_ms{};
    bool is_playing{}, is_paused{}, is_waiting_for_input{}, is_finished{};
    std::vector<u8> waiting_pitches, pressed_pitches;
    bool sustain_down{};
    u32 current_combo{};
    f64 accuracy_pct = 100;
    u64 notes_hit{}, notes_missed{}, notes_wrong{};
    std::optional<std::string> active_chord_name;
    std::vector<NoteFlash> recent_flashes;  // the last 12, oldest first
    std::map<u32, NoteGrade> note_outcomes; // by the note's id in the score
    GuitarTuner guitar_tuner;
    std::optional<u32> bot_live_score, player_live_score;
    std::optional<std::string> bot_name;
    std::optional<ActivityStatus> activity;
    std::optional<LiveScore> live_score;
    bool freeplay_recording{};
    u64 freeplay_note_count{};
    bool physical_midi_connected{};
    std::optional<std::string> connected_midi_input;
    std::vector<std::string> connected_midi_ports;
    std::optional<std::string> connected_audio_input;
    bool in_count_in{};
};
JSON_RECORD(TelemetryFrame, KEY(server_time_ms), KEY(has_active_session), KEY(session_id), KEY(source_type),
            KEY(source_id), KEY(instrument), KEY(playhead_ms), KEY(duration_ms), KEY(is_playing),
            KEY(is_paused), KEY(is_waiting_for_input), KEY(is_finished), KEY(waiting_pitches),
            KEY(pressed_pitches), KEY(sustain_down), KEY(current_combo), KEY(accuracy_pct), KEY(notes_hit),
            KEY(notes_missed), KEY(notes_wrong), KEY(active_chord_name), KEY(recent_flashes),
            KEY(note_outcomes), KEY(guitar_tuner), KEY(bot_live_score), KEY(player_live_score), KEY(bot_name),
            KEY(activity, Omit), KEY(live_score, Omit), KEY(freeplay_recording), KEY(freeplay_note_count),
            KEY(physical_midi_connected), KEY(connected_midi_input), KEY(connected_midi_ports),
            KEY(connected_audio_input), KEY(in_count_in))

} // namespace zorv

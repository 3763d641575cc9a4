// The picture of the live state. Each part is taken under its own lock, so it is no single moment.

#include "core/note_names.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"
#include "live/state.hpp"
#include "live/strings.hpp"
#include "live/telemetry.hpp"
#include "midi/manager.hpp"
#include "perform/evaluate.hpp"

namespace zorv {

namespace {

void describe(const LiveSession& live, TelemetryFrame& frame) {
    const PracticeSession& session = live.session;
    const SessionStatus status = session.status();
    frame.has_active_session = true;
    frame.session_id = live.id;
    frame.source_type = live.source_type;
    frame.source_id = live.source_id;
    frame.instrument = live.instrument;
    frame.playhead_ms = session.playhead_ms();
    frame.duration_ms = session.duration_ms();
    frame.is_playing = live.is_playing();
    frame.is_paused = live.paused;
    frame.is_waiting_for_input = session.waiting();
    frame.is_finished = session.finished();
    frame.in_count_in = session.counting_in();
    frame.waiting_pitches = status.waiting_pitches;
    frame.current_combo = session.combo();
    frame.accuracy_pct = status.accuracy_pct;
    frame.notes_hit = status.hits;
    frame.notes_missed = status.missed;
    frame.notes_wrong = session.wrong_notes();
    frame.recent_flashes = live.flashes;
    for (const NoteResult& note : session.note_results())
        frame.note_outcomes.insert_or_assign(note.note_id, note.grade);
    if (!live.free_play) frame.live_score = session.live_score();
    if (live.plan) frame.activity = evaluate_activity(*live.plan, session, session.finished());
    if (const auto& duel = live.duel) {
        frame.bot_name = duel->opponent.display_name;
        if (duel->run) {
            frame.player_live_score = duel_points(duel->kind, session.duel_measures()).total;
            frame.bot_live_score = duel->rival_points(session);
        }
    }
    if (frame.activity && frame.activity->rival_points) { // on a lesson's stage other rules hold
        frame.player_live_score = frame.activity->player_points->total;
        frame.bot_live_score = frame.activity->rival_points->total;
    }
}

} // namespace

TelemetryFrame LiveState::telemetry_frame() {
    TelemetryFrame frame;
    frame.server_time_ms = clock_ms();

    HeldInput held = input.held();
    frame.active_chord_name = name_chord(held.pitches);
    frame.pressed_pitches = std::move(held.pitches);
    frame.sustain_down = held.sustain;
    frame.freeplay_recording = held.recording;
    frame.freeplay_note_count = held.recorded_notes;

    MidiStatus keyboards = midi.status();
    frame.physical_midi_connected = keyboards.connected();
    frame.connected_midi_input = std::move(keyboards.input_label);
    frame.connected_midi_ports = std::move(keyboards.inputs);

    frame.guitar_tuner = strings.tuner();
    frame.connected_audio_input = guitar_input.device();

    session.with([&](const LiveSession* live) {
        if (live) describe(*live, frame);
    });
    return frame;
}

} // namespace zorv

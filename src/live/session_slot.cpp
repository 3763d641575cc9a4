#include "live/session_slot.hpp"

#include "curriculum/lesson_rules.hpp"
#include "engine/accompaniment.hpp"
#include "live/audio/host.hpp"
#include "live/live_input.hpp"
#include "live/metronome.hpp"
#include "live/state.hpp"
#include "midi/manager.hpp"
#include "perform/score_performance.hpp"

#include <algorithm>

namespace zorv {

LiveSession::LiveSession(std::shared_ptr<const SongScore> score, const SessionConfig& config,
                         MixLevels levels)
    : session(with_own_channels(std::move(score), player_channel), config),
      conductor(perform_score(*session.score()), levels) {
    prepare();
}

void LiveSession::perform(Performance performance) {
    const auto players = std::ranges::find(performance.tracks, player_channel, &PerformanceTrack::channel);
    if (players != performance.tracks.end()) tone_program = players->program.value_or(tone_program);
    conductor = Conductor(std::move(performance), conductor.levels());
    prepare();
}

void LiveSession::follow(ActivityPlan rules) {
    plan = std::move(rules);
    prepare();
}

void LiveSession::rebuild(const SessionConfig& config) {
    session.restart(plan ? allowed_config(plan->rules.activity, plan->rules.wait_policy, config) : config);
    flashes.clear();
    prepare();
}

void LiveSession::prepare() {
    conductor.set_count_in(session.config().count_in_bars);
    session.extend_duration(conductor.performance().duration_ms);
    if (plan) zorv::prepare(session, *plan);
    played_channels_.reset();
    const SongScore& score = *session.score();
    for (const NoteEvent& note : score.notes)
        if (is_to_play(score, note, session.config().hand_filter)) played_channels_.set(note.channel);
}

bool LiveSession::is_players_channel(u8 channel) const {
    return channel == player_channel || played_channels_.test(channel);
}

void LiveSession::advance(f64 elapsed_ms, SessionEvents& due) {
    if (is_playing()) {
        session.advance(elapsed_ms);
        collect_flashes();
    }
    conductor.advance(session, elapsed_ms, is_playing(), due);
}

void LiveSession::set_voice(u8 program) {
    tone_program = program;
    conductor.set_program(program);
}

void LiveSession::hear(PlayedInputEvent event, f64 latency_ms) {
    // Keys let go during a pause must not count as held for ever.
    if (free_play || session.finished() || (event.is_note_on && !is_playing())) return;
    used_sustain_pedal |= event.sustain_down;
    event.timestamp_ms = std::max(session.playhead_ms() - session.tempo().in_score({latency_ms}), 0.0);
    session.handle_input(event, latency_ms);
    collect_flashes();
}

void LiveSession::collect_flashes() {
    constexpr std::size_t most = 12;
    std::vector<GradedEvent> graded;
    session.take_graded(graded);
    for (const GradedEvent& event : graded)
        flashes.push_back({event.pitch, event.grade, event.offset_ms, event.time_ms});
    if (flashes.size() > most) flashes.erase(flashes.begin(), flashes.end() - most);
}

namespace {

void silence(LiveState& state) {
    state.audio.send(SynthCommand::all_notes_off());
    state.midi.silence_output();
}

/// Else a wheel that was left bent puts the next piece out of tune.
void centre_controls(LiveState& state) {
    constexpr u8 reset_controllers = 121;
    state.audio.send(SynthCommand::control_change(player_channel, reset_controllers, 0));
    (void)state.midi.send(MidiEvent::control_change(player_channel, reset_controllers, 0));
}

} // namespace

std::unique_ptr<LiveSession> replace_session(LiveState& state, std::unique_ptr<LiveSession> next,
                                             std::optional<std::string_view> only_of) {
    {
        std::lock_guard lock(state.session.mutex_);
        LiveSession* running = state.session.live_.get();
        if (only_of && (!running || running->account_id != *only_of)) return {};
        SessionEvents last;
        if (running) running->conductor.close(last);
        if (running) sound(state, *running, last);
        silence(state);
        centre_controls(state);
        const u8 voice = next ? next->tone_program : state.input.voice.load();
        state.audio.send(SynthCommand::program_change(player_channel, voice));
        state.session.live_.swap(next);
    }
    state.input.let_go();
    return next;
}

void sound(LiveState& state, const LiveSession& live, const SessionEvents& events) {
    const auto send = [&](const SynthCommand& command, const MidiEvent& message) {
        state.audio.send(command);
        state.midi.send(message);
    };
    for (const auto& [kind, channel, first, second] : events) {
        switch (kind) {
        case SessionEvent::NoteOn:
            send(SynthCommand::note_on(channel, first, second), MidiEvent::note_on(channel, first, second));
            break;
        case SessionEvent::NoteOff:
            send(SynthCommand::note_off(channel, first), MidiEvent::note_off(channel, first));
            break;
        case SessionEvent::Controller:
            send(SynthCommand::control_change(channel, first, second),
                 MidiEvent::control_change(channel, first, second));
            break;
        case SessionEvent::Program: {
            const u8 voice = live.is_players_channel(channel) ? live.tone_program : first;
            send(SynthCommand::program_change(channel, voice), MidiEvent::program_change(channel, voice));
            break;
        }
        case SessionEvent::Click: click(state.audio, channel == 1); break;
        case SessionEvent::AllNotesOff: silence(state); break;
        }
    }
}

} // namespace zorv

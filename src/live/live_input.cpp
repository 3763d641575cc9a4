#include "live/live_input.hpp"

#include "base/log.hpp"
#include "live/audio/host.hpp"
#include "live/session_slot.hpp"
#include "live/state.hpp"
#include "midi/manager.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr u8 sustain_controller = 64;
constexpr bool silences_everything(u8 controller) {
    return controller == 120 || controller == 121 || controller == 123;
}

void grade(LiveState& state, const PlayedInputEvent& event, f64 ago_ms = 0) {
    state.session.with([&](LiveSession* live) {
        if (live) live->hear(event, state.input.latency_ms + ago_ms);
    });
}

void turn_controller(LiveState& state, u8 controller, u8 value) {
    state.audio.send(SynthCommand::control_change(player_channel, controller, value));
    if (controller == sustain_controller) hold_pedal(state, value >= 64);
    if (!silences_everything(controller)) return;
    for (const u8 pitch : state.input.held().pitches) release(state, pitch);
    hold_pedal(state, false);
}

} // namespace

void press(LiveState& state, const PlayedNote& note) {
    if (note.audible) state.audio.send(SynthCommand::note_on(player_channel, note.pitch, note.velocity));
    const auto event =
        state.input.follow(note.pitch, note.velocity, state.clock_ms() - note.ago_ms, note.cents);
    if (note.graded) grade(state, event, note.ago_ms);
}

void release(LiveState& state, u8 pitch, f64 ago_ms) {
    state.audio.send(SynthCommand::note_off(player_channel, pitch));
    grade(state, state.input.follow(pitch, 0, state.clock_ms() - ago_ms), ago_ms);
}

void hold_pedal(LiveState& state, bool down) {
    state.input.hold_pedal(down);
    grade(state, {.sustain_down = down});
}

void set_voice(LiveState& state, u8 program) {
    state.input.voice = program;
    state.session.with([&](LiveSession* live) {
        if (live) live->set_voice(program);
        state.audio.send(SynthCommand::program_change(player_channel, program));
    });
}

u8 heard_voice(LiveState& state) {
    return state.session.with(
        [&](const LiveSession* live) { return live ? live->tone_program : state.input.voice.load(); });
}

void hear(LiveState& state, const MidiInput& input) {
    const MidiEvent& event = input.event;
    const u8 value = static_cast<u8>(event.value);
    switch (event.kind) {
    case MidiEvent::Kind::note_on:
        if (!state.input.is_heard_already(input)) press(state, {event.number, value});
        break;
    case MidiEvent::Kind::note_off: release(state, event.number); break;
    case MidiEvent::Kind::control_change: turn_controller(state, event.number, value); break;
    case MidiEvent::Kind::pitch_bend:
        return state.audio.send(SynthCommand::pitch_bend(player_channel, event.value));
    case MidiEvent::Kind::program_change:
        if (event.channel == player_channel) return set_voice(state, event.number);
        return state.audio.send(SynthCommand::program_change(event.channel, event.number));
    case MidiEvent::Kind::device_disconnected:
        return log::warn(log::program, "MIDI device disconnected: {}", input.device_name);
    case MidiEvent::Kind::device_connected:
        return log::info(log::program, "MIDI device reconnected: {}", input.device_name);
    }
    state.midi.send(event); // for those who hear themselves through another instrument
}

HeldInput LiveInput::held() const {
    std::lock_guard lock(mutex_);
    HeldInput held{{}, sustain_, recording_, notes_};
    for (u32 pitch = 0; pitch < pressed_.size(); ++pitch)
        if (pressed_[pitch]) held.pitches.push_back(static_cast<u8>(pitch));
    return held;
}

void LiveInput::let_go() {
    std::lock_guard lock(mutex_);
    pressed_.reset();
    sustain_ = false;
}

PlayedInputEvent LiveInput::follow(u8 pitch, u8 velocity, f64 time_ms, std::optional<f64> cents) {
    std::lock_guard lock(mutex_);
    const bool struck = velocity > 0;
    pressed_[pitch] = struck;
    PlayedInputEvent event{std::max(time_ms - started_ms_, 0.0), pitch, velocity, struck, sustain_, cents};
    if (recording_) {
        events_.push_back(event);
        notes_ += struck;
    }
    return event;
}

void LiveInput::hold_pedal(bool down) {
    std::lock_guard lock(mutex_);
    sustain_ = down;
}

bool LiveInput::is_heard_already(const MidiInput& stroke) {
    constexpr u64 apart_us = 20'000; // no finger is that fast
    std::lock_guard lock(mutex_);
    auto& last = strokes_.at(stroke.event.number);
    if (last && stroke.timestamp_us < last->timestamp_us + apart_us &&
        (last->event.channel != stroke.event.channel || last->device_name != stroke.device_name))
        return true;
    last = stroke;
    return false;
}

void LiveInput::start_recording(std::string account_id, InstrumentKind instrument, f64 now_ms) {
    std::lock_guard lock(mutex_);
    recording_ = true;
    recorded_account_ = std::move(account_id);
    instrument_ = instrument;
    started_ms_ = now_ms;
    events_.clear();
    notes_ = 0;
}

void LiveInput::drop_recording_of(std::string_view account_id) {
    std::lock_guard lock(mutex_);
    if (recorded_account_ != account_id) return;
    recording_ = false;
    notes_ = 0;
    events_.clear();
}

Recording LiveInput::stop_recording(f64 now_ms) {
    std::lock_guard lock(mutex_);
    recording_ = false;
    notes_ = 0;
    Recording recording{instrument_, std::max(now_ms - started_ms_, 0.0), std::exchange(events_, {})};
    if (!recording.events.empty()) recording.duration_ms = recording.events.back().timestamp_ms;
    return recording;
}

} // namespace zorv

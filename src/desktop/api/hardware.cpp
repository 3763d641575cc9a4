// What is plugged in, what is connected, and the instruments on the screen.

#include "base/enum_table.hpp"
#include "core/instrument.hpp"
#include "desktop/api/routes.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/audio/host.hpp"
#include "live/live_input.hpp"
#include "midi/manager.hpp"

namespace zorv {

namespace {

struct HardwareDevicesDto {
    std::vector<MidiDeviceDto> midi_inputs, midi_outputs;
    std::vector<AudioDeviceDto> audio_inputs, audio_outputs;
    std::vector<GuitarTuning> tunings, bass_tunings;
    std::optional<std::string> connected_midi_input;
    std::vector<std::string> connected_midi_ports;
    std::optional<std::string> connected_audio_input;
    std::optional<u16> audio_input_channel;
    bool audio_output_active{};
};
JSON_RECORD(HardwareDevicesDto, KEY(midi_inputs), KEY(midi_outputs), KEY(audio_inputs), KEY(audio_outputs),
            KEY(tunings), KEY(bass_tunings), KEY(connected_midi_input), KEY(connected_midi_ports),
            KEY(connected_audio_input), KEY(audio_input_channel), KEY(audio_output_active))

struct ConnectMidiRequest {
    std::string device_name;
};
JSON_RECORD(ConnectMidiRequest, KEY(device_name))

struct TestToneRequest {
    std::optional<InstrumentKind> instrument;
    std::optional<u8> program;
};
JSON_RECORD(TestToneRequest, KEY(instrument), KEY(program))

struct VirtualMidiRequest {
    std::string kind;
    std::optional<u8> pitch, velocity;
    std::optional<bool> down;
};
JSON_RECORD(VirtualMidiRequest, KEY(kind), KEY(pitch), KEY(velocity), KEY(down))

std::vector<GuitarTuning> tuning_list(InstrumentKind instrument) {
    const auto all = tunings(instrument);
    return {all.begin(), all.end()};
}

HardwareDevicesDto list_devices(LiveState& state) {
    HardwareDevicesDto devices;
    devices.midi_inputs = state.midi.list_inputs().value_or(std::vector<MidiDeviceDto>{});
    devices.midi_outputs = state.midi.list_outputs().value_or(std::vector<MidiDeviceDto>{});
    devices.audio_inputs = state.audio.inputs();
    devices.audio_outputs = state.audio.outputs();
    devices.tunings = tuning_list(InstrumentKind::Guitar);
    devices.bass_tunings = tuning_list(InstrumentKind::Bass);
    const MidiStatus midi = state.midi.status();
    devices.connected_midi_input = midi.input_label;
    devices.connected_midi_ports = midi.inputs;
    devices.connected_audio_input = state.guitar_input.device();
    devices.audio_input_channel = state.guitar_input.channel();
    devices.audio_output_active = state.audio.is_live();
    return devices;
}

ApiError midi_failure(const MidiError& error) {
    switch (error.kind) {
    case MidiError::Kind::init: return {500, error.detail};
    case MidiError::Kind::port_not_found: return {404, error.text()};
    default: return bad_request(error.detail);
    }
}

Result<json::Value, ApiError> connect_midi(LiveState& state, const ConnectMidiRequest& request) {
    const std::string name(trim(request.device_name));
    const auto status = name.empty() ? state.midi.disconnect_inputs() : state.midi.connect_input(name);
    if (!status) return fail(midi_failure(status.error()));
    return json::Value{{"connected_midi_input", status->input_label},
                       {"connected_midi_ports", json::to_value(status->inputs)}};
}

Result<json::Value, ApiError> play_test_tone(LiveState& state, const Request& request) {
    struct Tone {
        u8 program, note;
    };
    constexpr EnumTable<InstrumentKind, Tone> tones{{{0, 69}, {24, 52}, {33, 33}}};
    const auto wish = TRY(read_optional_body<TestToneRequest>(request, "invalid test-tone payload: "));
    const InstrumentKind instrument = wish.instrument.value_or(InstrumentKind::Piano);
    const Tone tone = tones[instrument];
    const u8 program = std::min<u8>(wish.program.value_or(tone.program), 127);
    state.audio.play_test_tone(program, tone.note, heard_voice(state));
    return json::Value{
        {"instrument", id(instrument)}, {"midi_note", tone.note}, {"ok", true}, {"program", program}};
}

Result<json::Value, ApiError> play_virtual_keyboard(LiveState& state, const VirtualMidiRequest& request) {
    const std::string& kind = request.kind;
    if (!request.pitch && (kind == "note_on" || kind == "note_off"))
        return fail(bad_request(fmt::format("missing 'pitch' for {}", kind)));
    if (kind == "note_on")
        state.midi.press_virtual_key(*request.pitch, request.velocity.value_or(100));
    else if (kind == "note_off")
        state.midi.release_virtual_key(*request.pitch);
    else if (kind == "sustain")
        state.midi.hold_virtual_pedal(request.down.value_or(false));
    else if (kind == "all_off")
        state.midi.release_virtual_keyboard();
    else
        return fail(bad_request(fmt::format("unknown virtual-midi kind '{}'", kind)));
    return json::Value{{"ok", true}};
}

} // namespace

void add_hardware_routes(Router& router, LiveState& state) {
    router.get("/api/hardware/devices", [&](const Request&) { return list_devices(state); });
    router.post<ConnectMidiRequest>(
        "/api/hardware/midi/connect",
        [&](const Request&, ConnectMidiRequest request) { return connect_midi(state, request); });
    router.post("/api/hardware/test-tone",
                [&](const Request& request) { return play_test_tone(state, request); });
    router.post<VirtualMidiRequest>(
        "/api/hardware/virtual-midi",
        [&](const Request&, VirtualMidiRequest request) { return play_virtual_keyboard(state, request); });
}

} // namespace zorv

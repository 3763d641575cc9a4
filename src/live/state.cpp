#include "live/state.hpp"

#include "base/log.hpp"
#include "live/ambient_player.hpp"
#include "live/audio/guitar_input.hpp"
#include "live/live_input.hpp"
#include "live/metronome.hpp"
#include "live/session_slot.hpp"
#include "live/strings.hpp"
#include "live/telemetry_feed.hpp"
#include "midi/manager.hpp"

#include <fmt/ranges.h>

namespace zorv {

namespace {

void connect_keyboards(MidiManager& midi) {
    const auto names = midi.auto_connect_inputs();
    if (!names)
        log::warn(log::program, "MIDI auto-connect on startup failed ({}); falling back to Virtual QWERTY",
                  names.error().text());
    else if (names->empty())
        log::info(
            log::program,
            "No physical MIDI inputs detected at startup; watching for hot-plug (Virtual QWERTY active)");
    else
        log::info(log::program, "Auto-connected physical MIDI inputs on startup: {}", *names);
}

} // namespace

struct LiveState::Parts {
    Parts(LiveState& state, std::unique_ptr<AudioHost> host, std::shared_ptr<MidiDevices> devices)
        : midi(std::move(devices)), audio(std::move(host)), metronome(*audio), music(*audio),
          telemetry([&state] { return json::compact(state.telemetry_frame()); },
                    [this] { midi.wake_listener(); }),
          strings(state) {}

    MidiManager midi;
    SessionSlot session;
    LiveInput input;
    const std::unique_ptr<AudioHost> audio; // before the parts that play through it
    Metronome metronome;
    AmbientPlayer music;
    TelemetryFeed telemetry;
    Strings strings;
};

LiveState::LiveState(std::unique_ptr<AudioHost> audio, std::shared_ptr<MidiDevices> midi)
    : parts_(std::make_unique<Parts>(*this, std::move(audio), std::move(midi))), audio(*parts_->audio),
      midi(parts_->midi), session(parts_->session), input(parts_->input), metronome(parts_->metronome),
      music(parts_->music), telemetry(parts_->telemetry), strings(parts_->strings),
      guitar_input_(std::make_unique<GuitarInput>(GuitarInput::Setup{
          this->audio.devices(), [this](auto samples, bool live) { return strings.hear(samples, live); }})),
      guitar_input(*guitar_input_) {
    this->audio.attach_monitor_input(guitar_input.monitor(), output_rate);
    connect_keyboards(this->midi);
}

LiveState::~LiveState() = default;

f64 LiveState::clock_ms() const { return audio.clock_ms(); }
void LiveState::wake_scheduler() { midi.wake_listener(); }

void LiveState::stop() {
    stopping_ = true;
    wake_scheduler();
}

} // namespace zorv

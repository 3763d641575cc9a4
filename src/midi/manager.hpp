#pragma once
// All MIDI that the program has to do with. Keyboards are heard as soon as they are plugged in; the keyboard
// on the screen is one more of them. The thread "zorv-midi-owner" opens and closes the ports, because a
// driver may hang; callers wait for it a few seconds at the most. Another thread, "zorv-midi-output", waits
// for the instrument that is played on.

#include "base/json/json.hpp"
#include "midi/devices.hpp"
#include "midi/event.hpp"

#include <chrono>
#include <memory>
#include <optional>

namespace zorv {

constexpr std::string_view virtual_keyboard_name = "Virtual QWERTY Keyboard";

struct MidiDeviceDto {
    u64 index{};
    std::string name;
    bool is_virtual{};
    bool operator==(const MidiDeviceDto&) const = default;
};
JSON_RECORD(MidiDeviceDto, KEY(index), KEY(name), KEY(is_virtual))

struct MidiError {
    enum class Kind { init, port_not_found, connection, send, no_output };
    Kind kind{};
    std::string detail; // the port's name or the driver's reason

    std::string text() const;
    bool operator==(const MidiError&) const = default;
};

struct MidiStatus {
    std::vector<std::string> inputs;        // open keyboards, in the order of their connection
    std::optional<std::string> input_label; // what the user sees as the input
    std::optional<std::string> output_name;
    u64 held_notes{};
    bool sustain{};

    bool connected() const { return !inputs.empty(); }
};

class MidiManager {
public:
    explicit MidiManager(std::shared_ptr<MidiDevices> devices = system_midi_devices());
    ~MidiManager();

    /// The next thing that was played, in order; none when nothing waits. For one listener.
    std::optional<MidiInput> next_input();
    /// Returns as soon as there is one, and when the time is up.
    void wait_for_input(std::chrono::nanoseconds limit);
    /// Ends that wait: there is something else to do.
    void wake_listener();

    /// The keyboard on the screen. Values are cut to 7 bits.
    void press_virtual_key(u8 note, u8 velocity);
    void release_virtual_key(u8 note);
    void hold_virtual_pedal(bool down);
    void release_virtual_keyboard();

    /// Quick: nothing here asks a device.
    MidiStatus status() const;

    // Each of these waits for the owner thread.

    Result<std::vector<MidiDeviceDto>, MidiError> list_inputs();
    Result<std::vector<MidiDeviceDto>, MidiError> list_outputs();

    /// Every keyboard, now and whenever one is plugged in. Returns the names of all that are open.
    Result<std::vector<std::string>, MidiError> auto_connect_inputs();
    /// One port by its name, only the keyboard on the screen, or all with "auto", "Auto-Detect All MIDI" or
    /// "". Returns the status that this connection led to.
    Result<MidiStatus, MidiError> connect_input(const std::string& name);
    /// What the player's settings say: as above, but a port that is not there is waited for.
    Result<void, MidiError> prefer_input(const std::string& name);
    MidiStatus disconnect_inputs();

    Result<void, MidiError> connect_output(const std::string& name);
    void disconnect_output();

    // To the output port, in this order; without one nothing happens. Neither waits for the device.

    void send(const MidiEvent& event);
    /// Overtakes what has not been sent yet.
    void silence_output();

private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace zorv

#pragma once
// Which ports are open and which should be. All of it belongs to one thread, the MIDI manager's; what other
// threads see lies in MidiShared.

#include "base/threads.hpp"
#include "midi/echoes.hpp"
#include "midi/held_notes.hpp"
#include "midi/manager.hpp"

#include <atomic>
#include <chrono>
#include <mutex>

namespace zorv {

struct MidiShared {
    using Clock = std::chrono::steady_clock;

    /// To the program's one listener, all with the same time.
    void deliver(const std::string& device, const std::vector<MidiEvent>& events);
    /// To the output port. The device may take its time.
    Result<void, MidiError> send(const std::vector<MidiEvent>& events);
    MidiStatus status() const;

    const Clock::time_point start = Clock::now();
    Channel<MidiInput> inputs;
    HeldNotes keyboards, virtual_keyboard;

    Echoes echoes;

    std::atomic<u64> silences = 0; // what was to be sent before the last one is out of date

    std::atomic<bool> has_output = false;
    std::mutex output_mutex;
    std::unique_ptr<MidiOutputPort> output;
    std::string output_name;

    mutable std::mutex published_mutex;
    MidiStatus published; // without what is held
};

/// What quietens any instrument.
std::vector<MidiEvent> silence();

class MidiConnections {
public:
    MidiConnections(std::shared_ptr<MidiShared> shared, std::shared_ptr<MidiDevices> devices)
        : shared_(std::move(shared)), devices_(std::move(devices)) {}

    Result<std::vector<std::string>, MidiError> list_inputs() const;
    Result<std::vector<std::string>, MidiError> list_outputs() const;

    Result<std::vector<std::string>, MidiError> auto_connect_inputs();
    Result<void, MidiError> connect_input(const std::string& name);
    Result<void, MidiError> prefer_input(const std::string& name);
    void disconnect_inputs();
    Result<void, MidiError> connect_output(const std::string& name);
    void disconnect_output();

    /// Follows the instruments that come and go.
    void poll();
    /// Polls once a second; returns the time until the next poll.
    std::chrono::nanoseconds tick();

private:
    enum class Wish { every_keyboard, one_port, virtual_keyboard, nothing };
    struct Input {
        std::string name;
        std::unique_ptr<MidiInputPort> port;
    };

    Result<void, MidiError> open_input(const std::string& name);
    bool is_open(const std::string& name) const;
    std::vector<std::string> open_names() const;
    /// Closes the inputs whose keyboard has gone, lets their notes go and tells the listener.
    void drop_vanished(const std::vector<std::string>& listed);
    void follow_keyboards();

    Result<void, MidiError> open_output();
    void close_output();
    void follow_output();

    std::optional<std::string> label() const;
    void publish();

    const std::shared_ptr<MidiShared> shared_;
    const std::shared_ptr<MidiDevices> devices_;
    Wish wish_ = Wish::every_keyboard;
    std::string port_;                  // the one that is wished for; it may be unplugged for a while
    std::vector<Input> inputs_;         // in the order of their connection
    std::optional<std::string> output_; // the one that is wished for
    MidiShared::Clock::time_point next_poll_ = MidiShared::Clock::now() + std::chrono::seconds(1);
};

} // namespace zorv

/*
 * Passes the callers' wishes to two threads and hands back the answers. Listing, opening and
 * closing ports runs as a job on the owner thread, and the caller waits for it up to a limit;
 * events for the output are posted to the other thread without waiting. Both threads and the
 * callers share one MidiShared, from which the status and the waiting inputs are read directly.
 * Keys on the screen are delivered to the listener from the calling thread.
 */
#include "midi/manager.hpp"

#include "base/owner_thread.hpp"
#include "midi/connections.hpp"

namespace zorv {

namespace {

using namespace std::chrono_literals;

/// The interface asks for its lists again soon, so that it rather shows none than waits.
constexpr auto list_limit = 800ms;

/// Belongs to the thread that waits for the instrument on the output port.
struct Sender {
    const std::shared_ptr<MidiShared> shared;

    void send(const MidiEvent& event, u64 silences) const {
        // A count that has moved on since the event was posted means that silence was asked for
        // meanwhile; a late note on would sound after it.
        if (silences == shared->silences) (void)shared->send({event});
    }
    static std::chrono::nanoseconds tick() { return 1h; }
};

} // namespace

std::string MidiError::text() const {
    switch (kind) {
    case Kind::init: return "MIDI subsystem initialization failed: " + detail;
    case Kind::port_not_found: return "MIDI port not found: " + detail;
    case Kind::connection: return "MIDI port connection failed: " + detail;
    case Kind::send: return "MIDI output send failed: " + detail;
    case Kind::no_output: return "no MIDI output port connected";
    }
    return {};
}

class MidiManager::Impl {
public:
    // `shared` must stay declared before the two threads: members are set up in that order, and
    // both are given it here.
    explicit Impl(std::shared_ptr<MidiDevices> devices)
        : owner("zorv-midi-owner", std::make_unique<MidiConnections>(shared, std::move(devices))),
          output("zorv-midi-output", std::make_unique<Sender>(shared)) {}

    /// The last notes end before the program does.
    ~Impl() {
        // An empty job that waits its turn behind what was posted before, but for a second at
        // most, in case the device hangs.
        output.ask([](Sender&) { return true; }, 1s);
    }

    /// The answer of `work(MidiConnections&)`, a Result.
    template <class F>
    std::invoke_result_t<F, MidiConnections&> ask(F work, std::chrono::nanoseconds limit = 5s) {
        // The job may outlast the wait, so it must capture what it needs by value, not by
        // reference to the caller's locals.
        auto answer = owner.ask(std::move(work), limit);
        if (!answer) return fail(MidiError{MidiError::Kind::connection, "device did not answer"});
        return *std::move(answer);
    }

    void play(const MidiEvent& event) {
        shared->virtual_keyboard.follow(event);
        shared->deliver(std::string(virtual_keyboard_name), {event});
    }

    void send(const MidiEvent& event) {
        if (!shared->has_output) return; // most players have none: why wake a thread for each note?
        // The count is read now, on the caller's thread, and not when the job runs; otherwise
        // notes from before a silence would look fresh.
        output.post(
            [event, silences = shared->silences.load()](Sender& sender) { sender.send(event, silences); });
    }

    const std::shared_ptr<MidiShared> shared = std::make_shared<MidiShared>();
    OwnerThread<MidiConnections> owner;
    OwnerThread<Sender> output;
};

MidiManager::MidiManager(std::shared_ptr<MidiDevices> devices)
    : impl_(std::make_unique<Impl>(std::move(devices))) {}
// Stands here because Impl must be complete where it is destroyed.
MidiManager::~MidiManager() = default;

std::optional<MidiInput> MidiManager::next_input() { return impl_->shared->inputs.try_receive(); }

void MidiManager::wait_for_input(std::chrono::nanoseconds limit) { impl_->shared->inputs.wait(limit); }
void MidiManager::wake_listener() { impl_->shared->inputs.wake(); }

void MidiManager::press_virtual_key(u8 note, u8 velocity) {
    // Only seven bits count: 200 plays as 72, while 128 is cut to 0 and lets the key go.
    if (velocity & 0x7F)
        impl_->play(MidiEvent::note_on(0, note & 0x7F, velocity & 0x7F));
    else
        release_virtual_key(note);
}
void MidiManager::release_virtual_key(u8 note) { impl_->play(MidiEvent::note_off(0, note & 0x7F)); }
void MidiManager::hold_virtual_pedal(bool down) {
    impl_->play(MidiEvent::control_change(0, 64, down ? 127 : 0));
}
void MidiManager::release_virtual_keyboard() {
    impl_->shared->deliver(std::string(virtual_keyboard_name), impl_->shared->virtual_keyboard.release());
}

MidiStatus MidiManager::status() const { return impl_->shared->status(); }

Result<std::vector<MidiDeviceDto>, MidiError> MidiManager::list_inputs() {
    const auto names = TRY(impl_->ask([](MidiConnections& midi) { return midi.list_inputs(); }, list_limit));
    // The keyboard on the screen takes index 0, so the first real port gets 1.
    std::vector<MidiDeviceDto> list = {{0, std::string(virtual_keyboard_name), true}};
    for (const auto& name : names) list.push_back({list.size(), name, false});
    return list;
}

Result<std::vector<MidiDeviceDto>, MidiError> MidiManager::list_outputs() {
    const auto names = TRY(impl_->ask([](MidiConnections& midi) { return midi.list_outputs(); }, list_limit));
    std::vector<MidiDeviceDto> list;
    for (const auto& name : names) list.push_back({list.size(), name, false});
    return list;
}

Result<std::vector<std::string>, MidiError> MidiManager::auto_connect_inputs() {
    return impl_->ask([](MidiConnections& midi) { return midi.auto_connect_inputs(); });
}

Result<MidiStatus, MidiError> MidiManager::connect_input(const std::string& name) {
    return impl_->ask([name, shared = impl_->shared](MidiConnections& midi) -> Result<MidiStatus, MidiError> {
        TRY(midi.connect_input(name));
        // Read within the job, before another job can change the ports.
        return shared->status();
    });
}

Result<void, MidiError> MidiManager::prefer_input(const std::string& name) {
    return impl_->ask([name](MidiConnections& midi) { return midi.prefer_input(name); });
}

MidiStatus MidiManager::disconnect_inputs() {
    const auto status = impl_->owner.ask([shared = impl_->shared](MidiConnections& midi) {
        midi.disconnect_inputs();
        return shared->status();
    });
    // Without an answer in time this is the status as it stands now, perhaps with the inputs still
    // open.
    return status.value_or(this->status());
}

Result<void, MidiError> MidiManager::connect_output(const std::string& name) {
    return impl_->ask([name](MidiConnections& midi) { return midi.connect_output(name); });
}

void MidiManager::disconnect_output() {
    impl_->owner.ask([](MidiConnections& midi) {
        midi.disconnect_output();
        return true;
    });
}

void MidiManager::send(const MidiEvent& event) { impl_->send(event); }
void MidiManager::silence_output() {
    // First the count, then the messages: when 4 is raised to 5, waiting notes that carry 4 are
    // dropped, while the silence carries 5 and goes out.
    ++impl_->shared->silences;
    for (const MidiEvent& event : silence()) impl_->send(event);
}

} // namespace zorv

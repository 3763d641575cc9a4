// The system's MIDI ports through RtMidi.

#include "midi/devices.hpp"
#include "midi/port_ends.hpp"

#include <RtMidi.h>

#include <cstdio>
#include <filesystem>
#include <optional>

namespace zorv {

namespace {

const std::string client_name = "Quillomere";

/// RtMidi tells of most failures only in a callback.
struct LastError {
    std::string text;

    static void store(RtMidiError::Type type, const std::string& text, void* self) {
        if (type != RtMidiError::WARNING && type != RtMidiError::DEBUG_WARNING)
            static_cast<LastError*>(self)->text = text;
    }
};

/// "Keystation 61 MK3:Keystation 61 MK3 MIDI 1 20:0" reads "Keystation 61 MK3 MIDI 1". The numbers change
/// whenever the keyboard is plugged in, and look like a number of keys. None for ports that are no
/// instrument: our own, and the one that echoes every note for ever.
std::optional<std::string> port_name(std::string name) {
    if (name.empty() || name.starts_with("Midi Through:") || name.starts_with(client_name + ":")) return {};
    if (const auto numbers = name.rfind(' '); numbers != name.npos) name.erase(numbers);
    const auto colon = name.find(':');
    if (colon != name.npos && name.compare(colon + 1, colon, name, 0, colon) == 0) name.erase(0, colon + 1);
    return name;
}

/// The numbers at the end of a name that RtMidi gave.
PortAddress port_address(const std::string& name) {
    PortAddress address;
    std::sscanf(name.c_str() + name.rfind(' '), "%hhu:%hhu", &address.client, &address.port);
    return address;
}

/// Tells whether the port that was opened is still the one that is listed.
class Connection {
public:
    Connection(std::shared_ptr<PortEnds> ends, PortAddress address)
        : ends_(std::move(ends)), address_(address), ends_before_(ends_->count(address)) {}

    bool is_lost() const { return ends_->count(address_) != ends_before_; }

private:
    std::shared_ptr<PortEnds> ends_;
    PortAddress address_;
    int ends_before_;
};

template <class Rt> Result<std::unique_ptr<Rt>, std::string> start(LastError& error) {
    try {
        auto device = std::make_unique<Rt>(RtMidi::LINUX_ALSA, client_name);
        device->setErrorCallback(LastError::store, &error);
        return device;
    } catch (const RtMidiError& failure) {
        return fail(failure.getMessage());
    }
}

std::vector<std::string> port_names(RtMidi& device) {
    std::vector<std::string> names;
    for (unsigned i = 0; i < device.getPortCount(); ++i)
        if (auto name = port_name(device.getPortName(i))) names.push_back(*std::move(name));
    return names;
}

Result<Connection, std::string> open_port(RtMidi& device, const std::string& name, const char* own_name,
                                          std::shared_ptr<PortEnds> ends, const LastError& error) {
    for (unsigned i = 0; i < device.getPortCount(); ++i) {
        const std::string listed = device.getPortName(i);
        if (port_name(listed) != name) continue;
        const Connection connection(ends, port_address(listed));
        device.openPort(i, own_name);
        if (!device.isPortOpen()) return fail(error.text);
        if (device.getPortName(i) != listed) break; // ports came or went, and it may be another one
        return connection;
    }
    return fail("the port is gone");
}

class Input : public MidiInputPort {
public:
    static Result<std::unique_ptr<MidiInputPort>, std::string>
    open(const std::string& name, MidiDevices::Receive receive, std::shared_ptr<PortEnds> ends) {
        auto input = std::make_unique<Input>();
        input->receive_ = std::move(receive);
        input->device_ = TRY(start<RtMidiIn>(input->error_));
        input->device_->ignoreTypes(true, true, true);
        input->device_->setCallback([](double, std::vector<unsigned char>* bytes,
                                       void* self) { static_cast<Input*>(self)->receive_(*bytes); },
                                    input.get());
        input->connection_ =
            TRY(open_port(*input->device_, name, "zorv-midi-input-conn", std::move(ends), input->error_));
        return input;
    }

    bool is_lost() const override { return connection_->is_lost(); }

private:
    LastError error_;
    std::optional<Connection> connection_;
    MidiDevices::Receive receive_;
    std::unique_ptr<RtMidiIn> device_; // last, so that it ends first
};

class Output : public MidiOutputPort {
public:
    static Result<std::unique_ptr<MidiOutputPort>, std::string> open(const std::string& name,
                                                                     std::shared_ptr<PortEnds> ends) {
        auto output = std::make_unique<Output>();
        output->device_ = TRY(start<RtMidiOut>(output->error_));
        output->connection_ =
            TRY(open_port(*output->device_, name, "zorv-midi-output-conn", std::move(ends), output->error_));
        return output;
    }

    bool is_lost() const override { return connection_->is_lost(); }

    Result<void, std::string> send(std::span<const u8> message) override {
        error_.text.clear();
        device_->sendMessage(message.data(), message.size());
        if (error_.text.empty()) return {};
        return fail(error_.text);
    }

private:
    LastError error_;
    std::optional<Connection> connection_;
    std::unique_ptr<RtMidiOut> device_;
};

class SystemMidi : public MidiDevices {
public:
    Result<std::vector<std::string>, std::string> inputs() override { return names(input_); }
    Result<std::vector<std::string>, std::string> outputs() override { return names(output_); }

    Result<std::unique_ptr<MidiInputPort>, std::string> open_input(const std::string& name,
                                                                   Receive receive) override {
        return Input::open(name, std::move(receive), TRY(port_ends()));
    }
    Result<std::unique_ptr<MidiOutputPort>, std::string> open_output(const std::string& name) override {
        return Output::open(name, TRY(port_ends()));
    }

private:
    template <class Rt> Result<std::vector<std::string>, std::string> names(std::unique_ptr<Rt>& device) {
        // Without a sequencer RtMidi would complain on the console at every call.
        std::error_code error;
        if (!std::filesystem::exists("/dev/snd/seq", error)) return std::vector<std::string>{};
        if (!device) device = TRY(start<Rt>(error_));
        return port_names(*device);
    }

    Result<std::shared_ptr<PortEnds>, std::string> port_ends() {
        if (!port_ends_) port_ends_ = TRY(PortEnds::listen());
        return port_ends_;
    }

    LastError error_;
    std::shared_ptr<PortEnds> port_ends_;
    std::unique_ptr<RtMidiIn> input_; // only to list: each costs a connection to the sequencer
    std::unique_ptr<RtMidiOut> output_;
};

} // namespace

std::shared_ptr<MidiDevices> system_midi_devices() { return std::make_shared<SystemMidi>(); }

} // namespace zorv

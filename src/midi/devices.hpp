#pragma once
// The computer's MIDI ports. The program uses the system's; tests use ports that follow a script.

#include "base/result.hpp"
#include "base/types.hpp"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace zorv {

/// Open until it is destroyed.
class MidiPort {
public:
    virtual ~MidiPort() = default;
    /// The instrument was unplugged or switched off, if only for a moment. This port stays dead: open it
    /// anew.
    virtual bool is_lost() const = 0;
};

/// After its end nothing arrives any more.
class MidiInputPort : public MidiPort {};

class MidiOutputPort : public MidiPort {
public:
    /// Sends one short message; fails with the reason.
    virtual Result<void, std::string> send(std::span<const u8> message) = 0;
};

class MidiDevices {
public:
    /// Called by a thread of the system's.
    using Receive = std::function<void(std::span<const u8> bytes)>;

    virtual ~MidiDevices() = default;

    // In the system's order; a name may repeat. Everything here fails with the reason.
    virtual Result<std::vector<std::string>, std::string> inputs() = 0;
    virtual Result<std::vector<std::string>, std::string> outputs() = 0;

    // The first port of that name, which must have been listed.
    virtual Result<std::unique_ptr<MidiInputPort>, std::string> open_input(const std::string& name,
                                                                           Receive receive) = 0;
    virtual Result<std::unique_ptr<MidiOutputPort>, std::string> open_output(const std::string& name) = 0;
};

std::shared_ptr<MidiDevices> system_midi_devices();

} // namespace zorv

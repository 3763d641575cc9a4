#pragma once
// MIDI ports that a test plugs in, plays on and pulls out.

#include "midi/devices.hpp"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <thread>

namespace zorv {

class ScriptedMidi : public MidiDevices {
public:
    using Names = std::vector<std::string>;

    void plug_in(Names names) { set(input_names_, std::move(names)); }
    void plug_in_outputs(Names names) { set(output_names_, std::move(names)); }
    /// Pulls a cable out and plugs it in again before anybody looks.
    void replug(const std::string& port) {
        std::lock_guard lock(mutex_);
        ++ends_[port];
        open_.erase(port);
    }
    /// Ports that another program holds.
    void occupy(Names names) { set(busy_, std::move(names)); }

    /// The bytes arrive when the port is open.
    void play(const std::string& port, std::vector<u8> bytes) {
        std::lock_guard lock(mutex_);
        if (const auto open = open_.find(port); open != open_.end()) open->second(bytes);
    }
    /// An instrument that takes its time for each message.
    void slow_down(std::chrono::milliseconds pause) { pause_ = pause; }
    std::vector<std::vector<u8>> take_sent() {
        std::lock_guard lock(mutex_);
        return std::exchange(sent_, {});
    }

    Result<Names, std::string> inputs() override { return get(input_names_); }
    Result<Names, std::string> outputs() override { return get(output_names_); }

    Result<std::unique_ptr<MidiInputPort>, std::string> open_input(const std::string& name,
                                                                   Receive receive) override {
        std::lock_guard lock(mutex_);
        if (std::ranges::count(busy_, name)) return fail<std::string>("port is busy");
        open_[name] = std::move(receive);
        return std::make_unique<Input>(*this, name);
    }
    Result<std::unique_ptr<MidiOutputPort>, std::string> open_output(const std::string& name) override {
        std::lock_guard lock(mutex_);
        if (std::ranges::count(busy_, name)) return fail<std::string>("port is busy");
        return std::make_unique<Output>(*this, name);
    }

private:
    template <class Base> struct Port : Base {
        Port(ScriptedMidi& midi, std::string name)
            : midi(midi), name(std::move(name)), ends_before(midi.ends_[this->name]) {}
        bool is_lost() const override {
            std::lock_guard lock(midi.mutex_);
            return midi.ends_[name] != ends_before;
        }
        ScriptedMidi& midi;
        const std::string name;
        const int ends_before;
    };
    struct Input : Port<MidiInputPort> {
        using Port::Port;
        ~Input() override {
            std::lock_guard lock(midi.mutex_);
            midi.open_.erase(name);
        }
    };
    struct Output : Port<MidiOutputPort> {
        using Port::Port;
        Result<void, std::string> send(std::span<const u8> message) override {
            const bool arrives = !is_lost();
            std::this_thread::sleep_for(midi.pause_.load());
            std::lock_guard lock(midi.mutex_);
            if (arrives) midi.sent_.emplace_back(message.begin(), message.end());
            return {};
        }
    };

    void set(Names& names, Names value) {
        std::lock_guard lock(mutex_);
        names = std::move(value);
    }
    Names get(const Names& names) {
        std::lock_guard lock(mutex_);
        return names;
    }

    std::atomic<std::chrono::milliseconds> pause_{};
    std::mutex mutex_;
    Names input_names_, output_names_, busy_;
    std::map<std::string, Receive> open_;
    std::map<std::string, int> ends_;
    std::vector<std::vector<u8>> sent_;
};

} // namespace zorv

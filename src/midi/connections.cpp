#include "midi/connections.hpp"

#include "base/log.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr std::string_view log_target = "zorv_midi::manager";

bool contains(const std::vector<std::string>& names, const std::string& name) {
    return std::ranges::find(names, name) != names.end();
}

bool means_every_keyboard(const std::string& name) {
    return lower_ascii(name) == "auto" || name == "Auto-Detect All MIDI" || is_blank(name);
}

Result<std::vector<std::string>, MidiError> listing(Result<std::vector<std::string>, std::string> names) {
    if (!names) return fail(MidiError{MidiError::Kind::init, names.error()});
    return *std::move(names);
}

} // namespace

void MidiShared::deliver(const std::string& device, const std::vector<MidiEvent>& events) {
    const auto time = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start);
    for (const auto& event : events) inputs.send({device, event, static_cast<u64>(time.count())});
}

MidiStatus MidiShared::status() const {
    MidiStatus status;
    {
        std::lock_guard lock(published_mutex);
        status = published;
    }
    status.held_notes = keyboards.notes() + virtual_keyboard.notes();
    status.sustain = keyboards.sustain() || virtual_keyboard.sustain();
    return status;
}

Result<void, MidiError> MidiShared::send(const std::vector<MidiEvent>& events) {
    std::lock_guard lock(output_mutex);
    if (!output) return fail(MidiError{MidiError::Kind::no_output, {}});
    for (const auto& event : events) {
        const auto bytes = event.bytes();
        if (bytes.empty()) continue;
        echoes.expect(output_name, bytes);
        if (const auto sent = output->send(bytes); !sent)
            return fail(MidiError{MidiError::Kind::send, sent.error()});
    }
    return {};
}

std::vector<MidiEvent> silence() {
    std::vector<MidiEvent> events;
    for (u8 channel = 0; channel < 16; ++channel)
        for (const u8 controller : {64, 123, 120}) // pedal up, keys up, sound off
            events.push_back(MidiEvent::control_change(channel, controller, 0));
    return events;
}

Result<std::vector<std::string>, MidiError> MidiConnections::list_inputs() const {
    return listing(devices_->inputs());
}
Result<std::vector<std::string>, MidiError> MidiConnections::list_outputs() const {
    return listing(devices_->outputs());
}

Result<std::vector<std::string>, MidiError> MidiConnections::auto_connect_inputs() {
    wish_ = Wish::every_keyboard;
    const auto listed = list_inputs();
    if (listed) {
        drop_vanished(*listed);
        for (const auto& name : *listed) {
            if (is_open(name)) continue;
            if (const auto opened = open_input(name))
                log::info(log_target, "Auto-connected hardware MIDI input: {}", name);
            else
                log::warn(log_target, "Failed to auto-connect MIDI input '{}': {}", name,
                          opened.error().text());
        }
    }
    publish();
    if (!listed) return fail(listed.error());
    return open_names();
}

Result<void, MidiError> MidiConnections::connect_input(const std::string& name) {
    if (means_every_keyboard(name)) {
        TRY(auto_connect_inputs());
        return {};
    }
    if (name == virtual_keyboard_name) {
        disconnect_inputs();
        wish_ = Wish::virtual_keyboard;
        publish();
        log::info(log_target, "Connected virtual MIDI input: {}", name);
        return {};
    }
    if (!contains(TRY(list_inputs()), name)) return fail(MidiError{MidiError::Kind::port_not_found, name});
    disconnect_inputs();
    TRY(open_input(name));
    wish_ = Wish::one_port;
    port_ = name;
    publish();
    log::info(log_target, "Connected hardware MIDI input: {}", name);
    return {};
}

Result<void, MidiError> MidiConnections::prefer_input(const std::string& name) {
    auto connected = connect_input(name);
    if (connected || means_every_keyboard(name)) return connected;
    disconnect_inputs(); // no other one stands in for it
    wish_ = Wish::one_port;
    port_ = name;
    return connected;
}

void MidiConnections::disconnect_inputs() {
    const auto names = open_names();
    const bool on_screen = label() == virtual_keyboard_name;
    inputs_.clear(); // first, so that no further note arrives
    if (!names.empty())
        shared_->deliver(names.front(), shared_->keyboards.release());
    else if (on_screen)
        shared_->deliver(std::string(virtual_keyboard_name), shared_->virtual_keyboard.release());
    wish_ = Wish::nothing;
    publish();
}

Result<void, MidiError> MidiConnections::connect_output(const std::string& name) {
    if (!contains(TRY(list_outputs()), name)) {
        if (!shared_->output) output_ = name; // until it is switched on
        return fail(MidiError{MidiError::Kind::port_not_found, name});
    }
    disconnect_output();
    output_ = name;
    TRY(open_output());
    log::info(log_target, "Connected hardware MIDI output: {}", name);
    return {};
}

void MidiConnections::disconnect_output() {
    ++shared_->silences;
    (void)shared_->send(silence());
    close_output();
    output_.reset();
}

Result<void, MidiError> MidiConnections::open_output() {
    auto port = devices_->open_output(*output_);
    if (!port) return fail(MidiError{MidiError::Kind::connection, port.error()});
    {
        std::lock_guard lock(shared_->output_mutex);
        shared_->output = *std::move(port);
        shared_->output_name = *output_;
        shared_->has_output = true;
    }
    publish();
    return {};
}

void MidiConnections::close_output() {
    std::unique_ptr<MidiOutputPort> port; // closes behind the lock: a driver may take its time
    {
        std::lock_guard lock(shared_->output_mutex);
        port = std::move(shared_->output);
        shared_->has_output = false;
    }
    port.reset();
    publish();
}

void MidiConnections::poll() {
    follow_keyboards();
    follow_output();
}

void MidiConnections::follow_keyboards() {
    const auto listed = list_inputs();
    if (!listed) return log::warn(log_target, "Hot-plug port scan failed: {}", listed.error().text());
    drop_vanished(*listed);
    for (const auto& name : *listed) {
        const bool is_wanted = wish_ == Wish::every_keyboard || (wish_ == Wish::one_port && name == port_);
        if (!is_wanted || is_open(name)) continue;
        if (const auto opened = open_input(name); !opened) {
            log::debug(log_target, "MIDI device '{}' appeared but connect failed: {}", name,
                       opened.error().text());
            continue;
        }
        publish();
        log::info(log_target, "Connected MIDI input device: {}", name);
        shared_->deliver(name, {{MidiEvent::Kind::device_connected}});
    }
}

void MidiConnections::follow_output() {
    if (!output_) return;
    const auto listed = list_outputs();
    if (!listed) return;
    const bool is_there = contains(*listed, *output_);
    if (shared_->output && (!is_there || shared_->output->is_lost())) {
        log::warn(log_target, "Connected MIDI output vanished: {}", *output_);
        close_output();
    }
    if (shared_->output || !is_there) return;
    if (const auto opened = open_output(); !opened)
        return log::debug(log_target, "MIDI output '{}' appeared but connect failed: {}", *output_,
                          opened.error().text());
    (void)shared_->send(silence()); // it may still sound what it played when the cable came off
    log::info(log_target, "Connected MIDI output: {}", *output_);
}

std::chrono::nanoseconds MidiConnections::tick() {
    const auto now = MidiShared::Clock::now();
    if (now >= next_poll_) {
        poll();
        next_poll_ = now + std::chrono::seconds(1);
    }
    return next_poll_ - now;
}

Result<void, MidiError> MidiConnections::open_input(const std::string& name) {
    auto receive = [shared = shared_, name, parser = MidiParser()](std::span<const u8> bytes) mutable {
        if (shared->echoes.take(name, bytes)) return;
        const auto events = parser.parse(bytes);
        for (const auto& event : events) shared->keyboards.follow(event);
        shared->deliver(name, events);
    };
    auto port = devices_->open_input(name, std::move(receive));
    if (!port) return fail(MidiError{MidiError::Kind::connection, port.error()});
    inputs_.push_back({name, *std::move(port)});
    return {};
}

bool MidiConnections::is_open(const std::string& name) const {
    return std::ranges::find(inputs_, name, &Input::name) != inputs_.end();
}

std::vector<std::string> MidiConnections::open_names() const {
    std::vector<std::string> names;
    for (const auto& input : inputs_) names.push_back(input.name);
    return names;
}

void MidiConnections::drop_vanished(const std::vector<std::string>& listed) {
    std::vector<std::string> vanished;
    std::erase_if(inputs_, [&](const Input& input) {
        if (contains(listed, input.name) && !input.port->is_lost()) return false;
        vanished.push_back(input.name);
        return true;
    });
    if (vanished.empty()) return;
    publish();
    for (const auto& name : vanished) {
        log::warn(log_target, "Connected MIDI input vanished: {}", name);
        shared_->deliver(name, shared_->keyboards.release());
        shared_->deliver(name, {{MidiEvent::Kind::device_disconnected}});
    }
}

std::optional<std::string> MidiConnections::label() const {
    if (inputs_.size() > 1) return fmt::format("{} (+{} more)", inputs_.front().name, inputs_.size() - 1);
    if (inputs_.size() == 1) return inputs_.front().name;
    if (wish_ == Wish::every_keyboard || wish_ == Wish::virtual_keyboard)
        return std::string(virtual_keyboard_name);
    return {};
}

void MidiConnections::publish() {
    std::lock_guard lock(shared_->published_mutex);
    shared_->published = {open_names(), label(), shared_->output ? output_ : std::nullopt};
}

} // namespace zorv

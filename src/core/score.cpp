#include "core/score.hpp"

#include <array>

namespace zorv {

u64 ControlEvent::tick() const {
    return std::visit([](const auto& event) { return event.tick; }, *this);
}
f64 ControlEvent::time_ms() const {
    return std::visit([](const auto& event) { return event.time_ms; }, *this);
}
u8 ControlEvent::channel() const {
    return std::visit([](const auto& event) { return event.channel; }, *this);
}
void ControlEvent::set_time_ms(f64 ms) {
    std::visit([ms](auto& event) { event.time_ms = ms; }, *this);
}

std::string ScoreError::text() const {
    static constexpr std::array prefixes{
        "MIDI parse error: ", "MIDI encode error: ", "MusicXML parse error: ", "MXL archive error: ",
        "Invalid score data: "};
    return prefixes[kind] + message;
}

} // namespace zorv

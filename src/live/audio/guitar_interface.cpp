/*
 * Rates audio inputs by the words found in their names and picks the highest rating above zero.
 */
#include "live/audio/guitar_interface.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

// All words are lower case, since they are sought in a lowered name. The space at the end keeps
// "pod " from matching "podcast".
constexpr std::string_view interfaces[] = {
    "scarlett",       "focusrite", "clarett", "volt",      "apollo",    "universal audio",
    "audiobox",       "presonus",  "motu",    "steinberg", "ur22",      "ur12",
    "ur44",           "ixo",       "umc",     "behringer", "audient",   "evo ",
    "komplete audio", "m-audio",   "rubix",   "roland",    "boss",      "katana",
    "line 6",         "helix",     "pod ",    "irig",      "rocksmith", "apogee",
    "ssl ",           "zoom u",    "tascam",  "axe i/o",
};
constexpr std::string_view connections[] = {"usb", "thunderbolt"};
constexpr std::string_view virtual_devices[] = {
    "teams", "zoomaudiodevice", "blackhole", "soundflower", "loopback", "ndi", "virtual", "steam streaming"};

} // namespace

// A default "Scarlett 2i2 USB" gets 100 + 25 = 125: the brand replaces the 60 for the connection
// and does not add to it. A default input without a known word gets 25, which is below
// `sure_interface`, and "Virtual USB" falls to 60 - 100 = -40.
i32 guitar_interface_score(const AudioDeviceDto& input) {
    const std::string name = lower_ascii(input.name);
    const auto has_any = [&](const auto& words) {
        return std::ranges::any_of(words,
                                   [&](std::string_view word) { return name.find(word) != name.npos; });
    };
    const i32 known = has_any(interfaces) ? 100 : has_any(connections) ? 60 : 0;
    return known - (has_any(virtual_devices) ? 100 : 0) + (input.is_default ? 25 : 0);
}

std::optional<AudioDeviceDto> best_guitar_interface(const std::vector<AudioDeviceDto>& inputs) {
    const auto best = std::ranges::max_element(inputs, {}, guitar_interface_score);
    if (best == inputs.end() || guitar_interface_score(*best) <= 0) return {};
    return *best;
}

} // namespace zorv

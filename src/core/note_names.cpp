#include "core/note_names.hpp"

#include "base/numbers.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <initializer_list>
#include <vector>

namespace zorv {
namespace {

constexpr u16 set_of(std::initializer_list<int> semitones) {
    u16 set = 0;
    for (const int semitone : semitones) set |= 1 << semitone;
    return set;
}

struct Quality {
    u16 intervals; // above the root
    std::string_view suffix;
};
constexpr std::array qualities{
    Quality{set_of({0, 2, 4, 7, 11}), "maj9"},
    Quality{set_of({0, 2, 4, 7, 10}), "9"},
    Quality{set_of({0, 2, 3, 7, 10}), "m9"},
    Quality{set_of({0, 4, 7, 11}), "maj7"},
    Quality{set_of({0, 4, 7, 10}), "7"},
    Quality{set_of({0, 3, 7, 10}), "m7"},
    Quality{set_of({0, 3, 7, 11}), "m(maj7)"},
    Quality{set_of({0, 3, 6, 10}), "m7b5"},
    Quality{set_of({0, 3, 6, 9}), "dim7"},
    Quality{set_of({0, 4, 7, 9}), "6"},
    Quality{set_of({0, 3, 7, 9}), "m6"},
    Quality{set_of({0, 5, 7, 10}), "7sus4"},
    Quality{set_of({0, 2, 4, 7}), "add9"},
    Quality{set_of({0, 2, 3, 7}), "m(add9)"},
    Quality{set_of({0, 2, 4, 10}), "9"}, // without its fifth
    Quality{set_of({0, 4, 7}), ""},
    Quality{set_of({0, 3, 7}), "m"},
    Quality{set_of({0, 3, 6}), "dim"},
    Quality{set_of({0, 4, 8}), "aug"},
    Quality{set_of({0, 2, 7}), "sus2"},
    Quality{set_of({0, 5, 7}), "sus4"},
};

} // namespace

std::string_view pitch_class_name(u8 pitch) {
    static constexpr std::array<std::string_view, 12> names{"C",  "C#", "D",  "D#", "E",  "F",
                                                            "F#", "G",  "G#", "A",  "A#", "B"};
    return names[pitch % 12];
}

std::string midi_note_name(u8 pitch) { return fmt::format("{}{}", pitch_class_name(pitch), pitch / 12 - 1); }

std::optional<std::string_view> chord_quality_suffix(u8 root, u16 pitch_classes) {
    const u32 twice = pitch_classes | pitch_classes << 12;
    const u16 above_root = twice >> root % 12 & 0xFFF;
    const auto found = std::ranges::find(qualities, above_root, &Quality::intervals);
    if (found == qualities.end()) return {};
    return found->suffix;
}

std::optional<std::string> name_chord(std::span<const u8> pitches) {
    std::vector<u8> sounding(pitches.begin(), pitches.end());
    std::ranges::sort(sounding);
    u16 classes = 0;
    for (const u8 pitch : sounding) classes |= 1 << pitch % 12;
    if (std::popcount(classes) < 3) return {};

    // The bass is the likeliest root, then the others from below.
    const u8 bass = sounding.front();
    for (const u8 root : sounding) {
        const auto suffix = chord_quality_suffix(root, classes);
        if (!suffix) continue;
        const std::string name = fmt::format("{}{}", pitch_class_name(root), *suffix);
        return root % 12 == bass % 12 ? name : fmt::format("{}/{}", name, pitch_class_name(bass));
    }
    return {};
}

f64 midi_to_frequency(f64 pitch) { return 440 * std::exp2((pitch - 69) / 12); }

NearestPitch frequency_to_midi(f64 hz) {
    if (!std::isfinite(hz) || hz <= 0) return {};
    const f64 exact = 69 + 12 * std::log2(hz / 440);
    const f64 pitch = std::clamp(std::round(exact), 0.0, 127.0);
    return {static_cast<u8>(pitch), (exact - pitch) * 100};
}

} // namespace zorv

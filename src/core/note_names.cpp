#include "core/note_names.hpp"

#include "base/numbers.hpp"
#include "core/chords.hpp"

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

struct Spelling {
    u16 intervals; // above the root
    std::string_view suffix;
};
/// What is named here otherwise than in lessons, or not a chord there.
constexpr std::array spellings{
    Spelling{set_of({0, 3, 7, 11}), "m(maj7)"}, Spelling{set_of({0, 2, 3, 7}), "m(add9)"},
    Spelling{set_of({0, 2, 4, 10}), "9"}, // without its fifth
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
    if (std::popcount(above_root) < 3) return {};
    const auto spelling = std::ranges::find(spellings, above_root, &Spelling::intervals);
    if (spelling != spellings.end()) return spelling->suffix;
    if (const auto quality = find_chord_quality(above_root)) return chord_suffix(*quality);
    return {};
}

std::optional<std::string> name_chord(std::span<const u8> pitches) {
    std::vector<u8> sounding(pitches.begin(), pitches.end());
    std::ranges::sort(sounding);
    u16 classes = 0;
    for (const u8 pitch : sounding) classes |= 1 << pitch % 12;

    // The bass is the likeliest root, then the others from below.
    for (const u8 root : sounding) {
        const u8 bass = sounding.front();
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

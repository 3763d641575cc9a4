#pragma once
// What the band is asked to play: a style over chords, in a form, around the notes of a learner. Positions
// are ticks from the start of the score.

#include "base/result.hpp"
#include "core/chords.hpp"

#include <string>
#include <vector>

namespace zorv::band {

struct TempoPoint {
    u64 tick{};
    f64 bpm{}; // quarter notes a minute
};

struct BandMetre {
    std::vector<u8> groups; // 3 2 2 for a 7/8 that is felt so; empty for the usual grouping
    u64 tick{};
    u8 numerator = 4, denominator = 4;
};

struct BandChord {
    u64 tick{};
    u8 root{}; // pitch class
    ChordQuality quality{};
    std::optional<u8> bass{}; // of a slash chord

    u8 sounding_bass() const { return bass.value_or(root); }
    bool sounds_like(const BandChord& other) const {
        return root == other.root && quality == other.quality && sounding_bass() == other.sounding_bass();
    }
};

struct BandKey {
    bool minor{};
    u8 tonic{}; // pitch class
    bool operator==(const BandKey&) const = default;
};

enum class SectionKind : u8 { Intro = 0, A = 1, B = 2, Ending = 6 };

struct BandSection {
    u64 tick{};
    SectionKind kind{};
    std::optional<u8> density; // instead of what the kind would give
};

struct BandDropOut {
    u64 start{}, end{};
    bool keep_time{}; // a click goes on
};

struct PlayerNote {
    u64 tick{}, duration{};
    u8 key{};
};

struct KeyRange {
    u8 low{}, high{}; // both included
    bool contains(int key) const { return low <= key && key <= high; }
};

enum class BandParts : u8 { Full, DrumsAndBass, NoDrums, Click };

struct BandRequest {
    std::string style_id;
    std::vector<TempoPoint> tempo;
    std::vector<BandMetre> metres;
    std::vector<BandChord> chords;
    std::vector<BandSection> sections;
    std::vector<BandDropOut> drop_outs;
    std::vector<PlayerNote> player_notes;
    std::vector<KeyRange> player_ranges; // to be left free beside those notes
    std::vector<u8> channels;            // free MIDI channels
    u64 pickup{};                        // where the first bar begins
    u64 length{};                        // where the score ends
    u64 seed{};                          // of the take; 0 plays the style as written
    u32 ppqn = 480;
    std::optional<u8> density;  // 0 to 5; else the style's own
    std::optional<BandKey> key; // else estimated from the chords
    bool no_ending{};
    bool quieter{};          // by 3 dB
    bool anchor_downbeats{}; // every bar begins with a drum or the bass
    bool no_melody{}, no_bass{};
    std::optional<f32> swing_percent; // where the second eighth falls; 50 is straight
    f32 level_offset_db{};            // taken off
    u8 volume_ceiling = 127;
    BandParts parts{};
    u8 count_in_bars{};
};

struct BandError {
    enum Kind : u8 { UnknownStyle, Invalid } kind{};
    std::string detail; // the style's id, or what is wrong

    std::string text() const; // for the learner
    bool operator==(const BandError&) const = default;
};

template <class T> using BandResult = Result<T, BandError>;

/// Everything but the style.
BandResult<void> validate_band_request(const BandRequest& request);

} // namespace zorv::band

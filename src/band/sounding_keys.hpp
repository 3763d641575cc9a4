#pragma once
// What the learner holds, and which keys would disturb it.

#include "band/request.hpp"

#include <array>
#include <bitset>
#include <queue>

namespace zorv::band {

/// Which keys the learner holds during a stretch of time. Stretches are asked for in order; all notes are
/// gone through once.
class SoundingKeys {
public:
    explicit SoundingKeys(const std::vector<PlayerNote>& notes) : notes_(notes) {}

    /// Counts the notes on each key that sound between the ticks.
    const std::array<u32, 256>& during(u64 start, u64 end);

private:
    struct Held {
        u64 end;
        u8 key;
        bool operator>(const Held& other) const { return end > other.end; }
    };
    const std::vector<PlayerNote>& notes_;
    std::size_t next_ = 0;
    std::priority_queue<Held, std::vector<Held>, std::greater<>> held_;
    std::array<u32, 256> counts_{};
};

/// Whether a key lies a semitone beside one that is held, in any octave. A major seventh below is a colour.
bool clashes(int key, int held);
bool clashes_with(int key, const std::array<u32, 256>& held);
std::bitset<128> keys_clashing(const std::array<u32, 256>& held);
/// The keys on which a chord would disturb those held: the same ones, a tone beside them, or where it
/// clashes.
std::bitset<128> keys_rubbing(const std::array<u32, 256>& held);

/// What a chord leaves out: the keys that the learner plays meanwhile, and what would rub against their long
/// notes.
class TakenKeys {
public:
    TakenKeys(const std::vector<PlayerNote>& notes, const std::vector<PlayerNote>& long_notes)
        : notes_(notes), long_notes_(long_notes) {}

    std::bitset<128> during(u64 start, u64 end);

private:
    SoundingKeys notes_, long_notes_;
};

} // namespace zorv::band

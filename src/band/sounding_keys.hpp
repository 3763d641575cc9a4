#pragma once

#include "band/request.hpp"

#include <array>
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

} // namespace zorv::band

/*
 * Follows the learner's notes through time and works out which keys to avoid. Counts are kept
 * between calls, so a sweep only moves forward; the key sets are computed afresh from them.
 */
#include "band/sounding_keys.hpp"

#include "base/numbers.hpp"

#include <cstdlib>

namespace zorv::band {

namespace {

std::bitset<128> keys_of(const std::array<u32, 256>& held) {
    std::bitset<128> keys;
    for (std::size_t key = 0; key < keys.size(); ++key) keys.set(key, held[key] > 0);
    return keys;
}

} // namespace

// Needs notes sorted by tick and a start that never goes back. Notes that begin before `end` join
// the queue, then those over by `start` leave it. The next call changes the returned array.
const std::array<u32, 256>& SoundingKeys::during(u64 start, u64 end) {
    for (; next_ < notes_.size() && notes_[next_].tick < end; ++next_) {
        const auto& [tick, duration, key] = notes_[next_];
        const u64 note_end = add_saturating(tick, duration);
        if (note_end <= start) continue;
        held_.push({note_end, key});
        ++counts_[key];
    }
    for (; !held_.empty() && held_.top().end <= start; held_.pop()) --counts_[held_.top().key];
    return counts_;
}

bool clashes(int key, int held) {
    // Adding 132, eleven octaves, keeps the remainder from going negative. Against a held 60, keys
    // 59, 61, 71 and 73 clash, but 49 does not.
    const int above = key - held, step = (above + 132) % 12;
    return step == 1 ? above > 0 : step == 11;
}

bool clashes_with(int key, const std::array<u32, 256>& held) {
    for (int own = 0; own < 128; ++own)
        if (held[static_cast<std::size_t>(own)] > 0 && clashes(key, own)) return true;
    return false;
}

std::bitset<128> keys_clashing(const std::array<u32, 256>& held) {
    std::bitset<128> clashing;
    for (int own = 0; own < 128; ++own) {
        if (held[static_cast<std::size_t>(own)] == 0) continue;
        for (int key = 0; key < 128; ++key)
            if (clashes(key, own)) clashing.set(static_cast<std::size_t>(key));
    }
    return clashing;
}

std::bitset<128> keys_rubbing(const std::array<u32, 256>& held) {
    const std::bitset<128> own = keys_of(held);
    return keys_clashing(held) | own | own << 2 | own >> 2;
}

std::bitset<128> TakenKeys::during(u64 start, u64 end) {
    // Long notes also block their neighbours, short ones just their own keys.
    return keys_rubbing(long_notes_.during(start, end)) | keys_of(notes_.during(start, end));
}

} // namespace zorv::band

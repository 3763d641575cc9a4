#include "band/sounding_keys.hpp"

#include "base/numbers.hpp"

namespace zorv::band {

const std::array<u32, 256>& SoundingKeys::during(u64 start, u64 end) {
    for (; next_ < notes_.size() && notes_[next_].tick < end; ++next_) {
        const auto& [tick, duration, key] = notes_[next_];
        held_.push({add_saturating(tick, duration), key});
        ++counts_[key];
    }
    for (; !held_.empty() && held_.top().end <= start; held_.pop()) --counts_[held_.top().key];
    return counts_;
}

} // namespace zorv::band

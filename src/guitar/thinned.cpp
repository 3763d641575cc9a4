#include "guitar/thinned.hpp"

#include "guitar/detection.hpp"

#include <algorithm>

namespace zorv {

ThinnedSignal::ThinnedSignal(f64 highest_hz, std::size_t every)
    : every_(every), kept_(static_cast<std::size_t>(1.5 * string_rate) / every),
      rate_(string_rate / static_cast<f64>(every)), first_(Biquad::low_pass(highest_hz, 0.541, string_rate)),
      second_(Biquad::low_pass(highest_hz, 1.307, string_rate)) {
    values_.reserve(2 * kept_);
}

void ThinnedSignal::push(std::span<const f64> samples) {
    if (values_.size() + samples.size() / every_ + 1 > 2 * kept_)
        values_.erase(values_.begin(), values_.end() - static_cast<std::ptrdiff_t>(kept_));
    for (const f64 sample : samples) {
        const f64 value = second_(first_(sample));
        if (++phase_ < every_) continue;
        phase_ = 0;
        values_.push_back(value);
        ++end_;
    }
}

std::span<const f64> ThinnedSignal::between(u64 begin, u64 end) const {
    const u64 oldest = end_ - values_.size();
    begin = std::clamp(begin, oldest, end_);
    end = std::clamp(end, begin, end_);
    return std::span(values_).subspan(begin - oldest, end - begin);
}

} // namespace zorv

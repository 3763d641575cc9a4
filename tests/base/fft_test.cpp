/*
 * Holds the fast transform of real samples against a slow sum written straight from the
 * definition, for sizes from 4 to 512.
 */
#include "base/fft.hpp"

#include <gtest/gtest.h>
#include <numbers>

namespace zorv {

TEST(RealFft, AgreesWithItsDefinition) {
    for (const std::size_t size : {4u, 8u, 64u, 512u}) {
        std::vector<f64> samples(size - 1); // what is missing is 0
        for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = std::sin(static_cast<f64>(i * i % 97));
        RealFft transform(size);
        const auto bins = transform(samples);
        // The bins of real samples mirror each other, so size / 2 + 1 say everything: 5 for size
        // 8.
        ASSERT_EQ(bins.size(), size / 2 + 1);
        for (std::size_t k = 0; k < bins.size(); ++k) {
            std::complex<f64> sum = 0;
            // Taking k * i modulo size leaves the angle the same but small, which keeps rounding
            // errors in this sum low.
            for (std::size_t i = 0; i < samples.size(); ++i)
                sum += samples[i] * std::polar(1.0, -2 * std::numbers::pi * static_cast<f64>(k * i % size) /
                                                        static_cast<f64>(size));
            EXPECT_LT(std::abs(bins[k] - sum), 1e-11) << size << " " << k;
        }
    }
}

} // namespace zorv

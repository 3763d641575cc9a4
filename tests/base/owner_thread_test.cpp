/*
 * Runs a counting device on a thread of its own and checks both ways this can end: the device is
 * destroyed together with its thread, or it hangs and the thread is left behind without holding up
 * the caller.
 */
#include "base/owner_thread.hpp"

#include <gtest/gtest.h>

namespace zorv {

using namespace std::chrono_literals;

struct Device {
    std::chrono::nanoseconds tick() {
        ++*ticks;
        return 1ms;
    }
    // Shared with the test, which looks at the count after the device is gone.
    std::shared_ptr<std::atomic<int>> ticks;
};

TEST(OwnerThread, WorksTicksAndEnds) {
    const auto ticks = std::make_shared<std::atomic<int>>();
    {
        OwnerThread<Device> owner("test-owner", std::make_unique<Device>(Device{ticks}));
        // True only if a tick came before the first question.
        EXPECT_EQ(owner.ask([](Device& device) { return device.ticks->load() > 0; }), true);
        while (*ticks < 5) std::this_thread::yield();
    }
    EXPECT_EQ(ticks.use_count(), 1) << "the device is destroyed with the thread";
}

TEST(OwnerThread, NobodyHangsWithADevice) {
    const auto begun = std::make_shared<std::promise<void>>(),
               hanging = std::make_shared<std::promise<void>>(),
               left = std::make_shared<std::promise<void>>();
    const auto start = std::chrono::steady_clock::now();
    {
        OwnerThread<Device> owner("test-owner",
                                  std::make_unique<Device>(Device{std::make_shared<std::atomic<int>>()}));
        // The job holds copies of the pointers, since it may still be inside set_value when the
        // test returns.
        owner.post([=](Device&) {
            begun->set_value();
            hanging->get_future().wait();
            left->set_value();
        });
        begun->get_future().wait(); // work that has not begun is dropped at the end
        // The question waits behind the hanging job, so its 10 ms run out.
        EXPECT_EQ(owner.ask([](Device&) { return 1; }, 10ms), std::nullopt);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
    hanging->set_value(); // the thread that was left behind must end before the test program does
    left->get_future().wait();
}

} // namespace zorv

#include "base/threads.hpp"

#include "base/platform.hpp"

#include <algorithm>
#include <atomic>
#include <vector>

namespace zorv {

std::thread start_thread(std::string name, std::function<void()> body) {
    return std::thread([name = std::move(name), body = std::move(body)] {
        platform::name_thread(name);
        body();
    });
}

void parallel_for(std::size_t count, const std::function<void(std::size_t)>& work, std::size_t threads) {
    std::atomic<std::size_t> next = 0;
    const auto take_turns = [&] {
        for (std::size_t i; (i = next++) < count;) work(i);
    };
    std::vector<std::jthread> helpers;
    for (std::size_t i = 1; i < std::min(threads, count); ++i) helpers.emplace_back(take_turns);
    take_turns();
}

} // namespace zorv

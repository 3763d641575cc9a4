#pragma once
// Threads with names, work spread over the cores, and a channel between threads.

#include "base/types.hpp"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

namespace zorv {

/// Starts a thread that system monitors show by this name.
std::thread start_thread(std::string name, std::function<void()> body);

/// Calls work(i) for each i below count, on all cores, and returns when the last call has.
void parallel_for(std::size_t count, const std::function<void(std::size_t)>& work,
                  std::size_t threads = std::thread::hardware_concurrency());

/// Messages from any thread to any thread, in the order in which they were sent: a key's release never
/// overtakes its press, even from another thread. Lock-free queues promise that for each sender only. It
/// locks, so it is not for the audio thread.
template <class T> class Channel {
public:
    void send(T message) {
        {
            std::lock_guard lock(mutex_);
            messages_.push_back(std::move(message));
        }
        arrived_.notify_one();
    }

    /// The next message; none when the channel is closed and empty, or the time is up.
    std::optional<T> receive(std::chrono::nanoseconds limit = std::chrono::hours(24 * 365)) {
        std::unique_lock lock(mutex_);
        arrived_.wait_for(lock, limit, [&] { return closed_ || !messages_.empty(); });
        return take(lock);
    }

    /// Returns as soon as a message waits, the channel is closed or somebody calls wake(), and when the time
    /// is up.
    void wait(std::chrono::nanoseconds limit) {
        std::unique_lock lock(mutex_);
        arrived_.wait_for(lock, limit, [&] { return closed_ || woken_ || !messages_.empty(); });
        woken_ = false;
    }
    /// Ends a wait(): the one that is on, or else the next one.
    void wake() {
        {
            std::lock_guard lock(mutex_);
            woken_ = true;
        }
        arrived_.notify_all();
    }

    std::optional<T> try_receive() {
        std::unique_lock lock(mutex_);
        return take(lock);
    }

    void close() {
        {
            std::lock_guard lock(mutex_);
            closed_ = true;
        }
        arrived_.notify_all();
    }

private:
    std::optional<T> take(const std::unique_lock<std::mutex>&) {
        if (messages_.empty()) return {};
        std::optional<T> message(std::move(messages_.front()));
        messages_.pop_front();
        return message;
    }

    std::mutex mutex_;
    std::condition_variable arrived_;
    std::deque<T> messages_;
    bool closed_ = false;
    bool woken_ = false;
};

} // namespace zorv

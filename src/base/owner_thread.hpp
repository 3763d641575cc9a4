#pragma once
// A thread that owns something which a driver may keep waiting, such as ports and devices. It does one piece
// of work after the other. Callers wait as long as they like, and when it still hangs at the end it is left
// behind.

#include "base/threads.hpp"

#include <atomic>
#include <future>
#include <memory>
#include <type_traits>

namespace zorv {

/// Between pieces of work it calls T::tick(), which returns after how long it wants to be called again.
template <class T> class OwnerThread {
public:
    using Duration = std::chrono::nanoseconds;

    OwnerThread(std::string name, std::unique_ptr<T> owned) : shared_(std::make_shared<Shared>()) {
        shared_->owned = std::move(owned);
        finished_ = shared_->finished.get_future();
        thread_ = start_thread(std::move(name), [shared = shared_] { run(*shared); });
    }

    ~OwnerThread() {
        shared_->stopping = true;
        shared_->work.close();
        if (finished_.wait_for(std::chrono::seconds(2)) == std::future_status::ready)
            thread_.join();
        else
            thread_.detach();
    }

    /// `work(T&)` may run after the caller has given up: it must not refer to anything of his.
    template <class F>
    std::optional<std::invoke_result_t<F, T&>> ask(F work, Duration limit = std::chrono::seconds(5)) {
        auto task = std::make_shared<std::packaged_task<std::invoke_result_t<F, T&>(T&)>>(std::move(work));
        auto answer = task->get_future();
        post([task](T& owned) { (*task)(owned); });
        if (answer.wait_for(limit) != std::future_status::ready) return {};
        return answer.get();
    }

    /// The same without an answer.
    void post(std::function<void(T&)> work) { shared_->work.send(std::move(work)); }

private:
    struct Shared {
        std::unique_ptr<T> owned;
        Channel<std::function<void(T&)>> work;
        std::atomic<bool> stopping = false;
        std::promise<void> finished;
    };

    static void run(Shared& shared) {
        while (!shared.stopping)
            if (auto work = shared.work.receive(shared.owned->tick())) (*work)(*shared.owned);
        shared.owned.reset();
        shared.finished.set_value();
    }

    std::shared_ptr<Shared> shared_;
    std::future<void> finished_;
    std::thread thread_;
};

} // namespace zorv

#pragma once
// The live state on its way from the scheduler to the open sockets. Each frame is written once, as text, and
// kept for a while; a socket that reads slowly skips frames and holds nobody up.

#include "base/types.hpp"

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

namespace zorv {

class TelemetryFeed {
public:
    using Text = std::shared_ptr<const std::string>;

    /// `on_listener` is called when a listener comes.
    explicit TelemetryFeed(
        std::function<std::string()> snapshot, std::function<void()> on_listener = [] {})
        : snapshot_(std::move(snapshot)), on_listener_(std::move(on_listener)) {}

    /// The state as it is now.
    Text snapshot() const { return std::make_shared<const std::string>(snapshot_()); }

    bool has_listeners() const { return listeners_ > 0; }
    /// Takes a snapshot for all listeners. Without one it does nothing.
    void publish();

    /// A listener's place among the frames. It must not outlive the feed.
    class Listener {
    public:
        explicit Listener(TelemetryFeed& feed);
        ~Listener();
        Listener(const Listener&) = delete;
        /// The oldest frame still kept that this listener has not had; none when it has had all.
        Text next();
        /// The state as it is now, and none of the older frames after it: time does not go back.
        Text skip_to_now();

    private:
        TelemetryFeed& feed_;
        u64 next_;
    };

    /// Called after each frame, on the publishing thread.
    void on_frame(std::function<void()> call);

private:
    const std::function<std::string()> snapshot_;
    const std::function<void()> on_listener_;
    std::atomic<int> listeners_ = 0;
    std::mutex mutex_; // guards all below
    std::array<Text, 64> frames_;
    u64 published_ = 0;
    std::function<void()> on_frame_;
};

} // namespace zorv

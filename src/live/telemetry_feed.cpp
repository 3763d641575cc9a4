#include "live/telemetry_feed.hpp"

#include <algorithm>

namespace zorv {

void TelemetryFeed::publish() {
    if (listeners_ == 0) return;
    std::lock_guard lock(mutex_); // before the snapshot: no older one may come after it
    frames_[published_++ % frames_.size()] = snapshot();
    if (on_frame_) on_frame_();
}

void TelemetryFeed::on_frame(std::function<void()> call) {
    std::lock_guard lock(mutex_);
    on_frame_ = std::move(call);
}

TelemetryFeed::Listener::Listener(TelemetryFeed& feed) : feed_(feed) {
    {
        std::lock_guard lock(feed_.mutex_);
        next_ = feed_.published_;
        ++feed_.listeners_;
    }
    feed_.on_listener_();
}

TelemetryFeed::Listener::~Listener() { --feed_.listeners_; }

TelemetryFeed::Text TelemetryFeed::Listener::next() {
    std::lock_guard lock(feed_.mutex_);
    const u64 kept = feed_.frames_.size();
    next_ = std::max(next_, feed_.published_ - std::min(feed_.published_, kept));
    return next_ == feed_.published_ ? nullptr : feed_.frames_[next_++ % kept];
}

TelemetryFeed::Text TelemetryFeed::Listener::skip_to_now() {
    std::lock_guard lock(feed_.mutex_);
    next_ = feed_.published_;
    return feed_.snapshot();
}

} // namespace zorv

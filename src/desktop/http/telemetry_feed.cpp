#include "desktop/http/telemetry_feed.hpp"

#include <algorithm>

namespace zorv {

void TelemetryFeed::publish() {
    if (listeners_ == 0) return;
    Text frame = snapshot();
    std::lock_guard lock(mutex_);
    frames_[published_++ % frames_.size()] = std::move(frame);
    if (on_frame_) on_frame_();
}

void TelemetryFeed::on_frame(std::function<void()> call) {
    std::lock_guard lock(mutex_);
    on_frame_ = std::move(call);
}

TelemetryFeed::Listener::Listener(TelemetryFeed& feed) : feed_(feed) {
    std::lock_guard lock(feed_.mutex_);
    next_ = feed_.published_;
    ++feed_.listeners_;
}

TelemetryFeed::Listener::~Listener() { --feed_.listeners_; }

TelemetryFeed::Text TelemetryFeed::Listener::next() {
    std::lock_guard lock(feed_.mutex_);
    const u64 kept = feed_.frames_.size();
    next_ = std::max(next_, feed_.published_ - std::min(feed_.published_, kept));
    return next_ == feed_.published_ ? nullptr : feed_.frames_[next_++ % kept];
}

} // namespace zorv

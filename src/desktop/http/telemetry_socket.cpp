#include "desktop/http/telemetry_socket.hpp"

#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <chrono>
#include <optional>

namespace zorv {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using boost::system::error_code;
using namespace std::chrono_literals;

namespace {

/// Sends live frames until the client leaves.
class OpenSocket : public TelemetrySocket, public std::enable_shared_from_this<OpenSocket> {
public:
    OpenSocket(beast::tcp_stream stream, TelemetryFeed& feed, std::set<TelemetrySocket*>& open)
        : feed_(feed), open_(open), stream_(std::move(stream)), tick_(stream_.get_executor()) {
        open_.insert(this);
    }
    ~OpenSocket() override { open_.erase(this); }

    void start(http::request<http::string_body> request) {
        request_ = std::move(request);
        stream_.auto_fragment(false);
        stream_.async_accept(request_, [self = shared_from_this()](error_code error) {
            if (error) return;
            self->listener_.emplace(self->feed_);
            self->read();
            self->tick();
            self->send();
        });
    }

    void send() override {
        if (sending_ || !listener_) return;
        sending_ = snapshots_due_ > 0 ? listener_->skip_to_now() : listener_->next();
        if (!sending_) return;
        if (snapshots_due_ > 0) --snapshots_due_;
        stream_.async_write(asio::buffer(*sending_),
                            [self = shared_from_this()](error_code error, std::size_t) {
                                if (error) return self->close();
                                self->sending_.reset();
                                self->send();
                            });
    }

    void close() override {
        listener_.reset();
        tick_.cancel();
        beast::get_lowest_layer(stream_).close();
    }

private:
    /// Clients have nothing to say here, but pings are answered and the end is seen by reading.
    void read() {
        stream_.async_read(received_, [self = shared_from_this()](error_code error, std::size_t) {
            if (error) return self->close();
            self->received_.clear();
            self->read();
        });
    }

    /// Keeps the picture alive when the scheduler is held up.
    void tick() {
        tick_.expires_after(200ms);
        tick_.async_wait([self = shared_from_this()](error_code error) {
            if (error || !self->listener_) return; // the tick may have come before it was cancelled
            self->snapshots_due_ = 1;
            self->tick();
            self->send();
        });
    }

    TelemetryFeed& feed_;
    std::set<TelemetrySocket*>& open_;
    beast::websocket::stream<beast::tcp_stream> stream_;
    asio::steady_timer tick_;
    http::request<http::string_body> request_;
    beast::flat_buffer received_;
    std::optional<TelemetryFeed::Listener> listener_;
    int snapshots_due_ = 2; // one as a greeting, one for the first tick
    TelemetryFeed::Text sending_;
};

} // namespace

void open_telemetry_socket(beast::tcp_stream stream, http::request<http::string_body> request,
                           TelemetryFeed& feed, std::set<TelemetrySocket*>& open) {
    std::make_shared<OpenSocket>(std::move(stream), feed, open)->start(std::move(request));
}

} // namespace zorv

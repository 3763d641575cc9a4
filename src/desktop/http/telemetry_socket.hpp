#pragma once
// A client that watches the live frames over a WebSocket. All of this happens on the server's I/O thread.

#include "live/telemetry_feed.hpp"

#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http/message.hpp>
#include <boost/beast/http/string_body.hpp>
#include <set>

namespace zorv {

class TelemetrySocket {
public:
    virtual ~TelemetrySocket() = default;
    /// The next frame, unless one is on its way or there is none.
    virtual void send() = 0;
    virtual void close() = 0;
};

/// Answers the request for a socket and sends frames until the client leaves. That long it stands in `open`.
void open_telemetry_socket(boost::beast::tcp_stream stream,
                           boost::beast::http::request<boost::beast::http::string_body> request,
                           TelemetryFeed& feed, std::set<TelemetrySocket*>& open);

} // namespace zorv

/*
 * Serves the telemetry frame over plain HTTP and answers the handshake of the telemetry WebSocket,
 * refusing a request that lacks what the protocol asks for.
 */
#include "live/telemetry.hpp"

#include "base/text.hpp"
#include "desktop/api/routes.hpp"

namespace zorv {

namespace {

// Such headers may hold several words in any case: "keep-alive, Upgrade" lists "upgrade".
bool lists(std::string_view header, std::string_view word) {
    for (const auto item : split_trimmed(header, ','))
        if (equal_ignoring_case(item, word)) return true;
    return false;
}

// Checks one condition after the other, and the first that fails gives the answer: 405 for the
// method, 400 for a header.
Response open_socket(const Request& request) {
    if (request.method != "GET") return text_response(405, "Request method must be `GET`");
    if (!lists(request.header("Connection"), "upgrade"))
        return text_response(400, "Connection header did not include 'upgrade'");
    if (!lists(request.header("Upgrade"), "websocket"))
        return text_response(400, "`Upgrade` header did not include 'websocket'");
    if (request.header("Sec-WebSocket-Version") != "13")
        return text_response(400, "`Sec-WebSocket-Version` header did not include '13'");
    if (request.header("Sec-WebSocket-Key").empty())
        return text_response(400, "`Sec-WebSocket-Key` header missing");
    return {101, "", "", {}};
}

} // namespace

void add_telemetry_routes(Router& router, LiveState& state) {
    router.get("/api/telemetry", [&](const Request&) { return state.telemetry_frame(); });
    router.get("/ws/telemetry", open_socket);
}

} // namespace zorv

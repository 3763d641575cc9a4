/*
 * Checks the HTTP server over real sockets: body limits, odd requests, and stopping while an
 * answer is still being made. Each server test fills a Router, hands it to `start` and talks to
 * the returned port through `ask` or a Client. The last test drives a TelemetryFeed alone, with a
 * counter as its source, to show which frames a slow listener gets.
 */
#include "desktop/http/server.hpp"

#include "base/threads.hpp"
#include "desktop/client.hpp"

#include <future>
#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct ServerTest : testing::Test {
    u16 start(Router router) {
        server.emplace(Site{std::move(router), {}}, feed);
        const auto port = server->listen(0);
        server->start([](int) {});
        return port.value_or(0);
    }

    // Declared before `server`, so it is destroyed after the server that was built with it.
    TelemetryFeed feed{[] { return std::string("{}"); }};
    std::optional<Server> server;
};

TEST_F(ServerTest, TakesBodiesUpToTheRoutesLimit) {
    Router router;
    const auto count = [](const Request& request) { return json::Value(request.body.size()); };
    router.post("/raw", count, 100'000);
    router.post<json::Value>("/json", [](const Request&, json::Value) { return json::Value("read"); });
    const u16 port = start(std::move(router));

    // The route answers with the byte count: 100000 is just allowed and one more byte gives 413.
    EXPECT_THAT(ask(port, "POST /raw", "", std::string(100'000, 'x')), EndsWith("\r\n\r\n100000"));
    EXPECT_THAT(ask(port, "POST /raw", "", std::string(100'001, 'x')), StartsWith("HTTP/1.1 413"));
    const std::string json = "Content-Type: application/json\r\n";
    // The spaces and the two bytes of {} make exactly the usual limit, and leading spaces are
    // valid JSON.
    const std::string full = std::string(usual_body_limit - 2, ' ') + "{}";
    EXPECT_THAT(ask(port, "POST /json", json, full), EndsWith("\"read\""));
    // Far more than fits into the system's buffers: the client is still sending when the answer comes.
    EXPECT_THAT(ask(port, "POST /json", json, std::string(20 << 20, ' ')),
                AllOf(StartsWith("HTTP/1.1 413"),
                      EndsWith("Failed to buffer the request body: length limit exceeded")));
}

TEST_F(ServerTest, StandsOddRequests) {
    Router router;
    router.get("/api/:name", [](const Request& request) -> json::Value {
        // Plays a handler that runs out of memory: the request must still get an HTTP answer.
        if (request.param("name") == "huge") throw std::bad_alloc();
        return json::Value(request.param("name"));
    });
    const u16 port = start(std::move(router));
    for (const std::string line : {"GET ?x", "GET *", "GET //", "OPTIONS *", "GET http://localhost/api/x",
                                   "X /api/x", "GET /api/%", "GET /api/huge"})
        EXPECT_THAT(ask(port, line), StartsWith("HTTP/1.1 ")) << line;
    // The explicit length 6 keeps the leading zero byte, which would otherwise end the string at
    // once.
    for (const std::string& bytes :
         {std::string("\0\xff\r\n\r\n", 6), std::string("GET / HTTP/9.9\r\n\r\n"),
          "GET /" + std::string(100'000, 'a'),
          std::string("POST /api/x HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n")}) {
        Client client(port);
        client.send(bytes);
        EXPECT_THAT(client.receive_all(), StartsWith("HTTP/1.1 400"));
    }
    EXPECT_THAT(ask(port, "GET /api/x"),
                AllOf(HasSubstr("Cache-Control: no-store\r\n"),
                      HasSubstr("Content-Security-Policy: frame-ancestors 'self'\r\n"), EndsWith("\"x\"")));
}

TEST_F(ServerTest, LetsRunningAnswersFinishWhenItStops) {
    std::promise<void> begun, go_on;
    Router router;
    // This handler can run only once, since a second set_value on the promise throws.
    router.get("/slow", [&](const Request&) {
        begun.set_value();
        go_on.get_future().wait();
        return json::Value("done");
    });
    const u16 port = start(std::move(router));
    Client idle(port);
    auto answer = std::async(std::launch::async, [&] { return ask(port, "GET /slow"); });
    begun.get_future().wait();
    // `stop` must return while /slow is still held, because `go_on` is set only afterwards; if it
    // waited for the answer, the test would hang here.
    server->stop();
    EXPECT_EQ(idle.receive(), "") << "closed at once";
    go_on.set_value();
    EXPECT_THAT(answer.get(), EndsWith("\"done\""));
    server->wait();
    EXPECT_FALSE(Client(port).is_connected());
}

TEST(TelemetryFeed, LetsSlowListenersSkip) {
    int frame = 0;
    TelemetryFeed feed([&] { return std::to_string(frame++); });
    feed.publish();
    EXPECT_EQ(frame, 0) << "nobody listens";
    TelemetryFeed::Listener listener(feed);
    EXPECT_EQ(listener.next(), nullptr);
    for (int i = 0; i < 100; ++i) feed.publish();
    // Frames 0 to 99 were published and the oldest kept is 36, so 64 of them wait for a slow
    // listener (99 - 36 + 1).
    EXPECT_EQ(*listener.next(), "36");
    EXPECT_EQ(*listener.next(), "37");
    // This asks the source for a new frame, number 100, and drops the waiting 38 to 99.
    EXPECT_EQ(*listener.skip_to_now(), "100");
    EXPECT_EQ(listener.next(), nullptr) << "an older one would turn the time back";
}

} // namespace
} // namespace zorv

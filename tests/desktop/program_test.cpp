// The program itself, started and ended as its users do.

#include "desktop/client.hpp"
#include "desktop/program.hpp"

#include <chrono>
#include <csignal>
#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// One connection becomes a WebSocket and the other sits idle after its answer; the clients still
// hold both when SIGINT comes.
TEST(Program, EndsAtOnceWithOpenConnections) {
    // Port 0 lets the system pick a free one, which `port` then reads from the log.
    Program program({"--server-only", "--port", "0"});
    const u16 port = program.port();
    EXPECT_THAT(program.log(), HasSubstr("--ui-dist")) << "nothing to show: it says how to mend that";

    Client watching(port), idle(port);
    watching.send(open_telemetry);
    EXPECT_THAT(watching.receive_until("in_count_in"), StartsWith("HTTP/1.1 101 "));
    idle.send("GET /api/health HTTP/1.1\r\nHost: localhost\r\n\r\n");
    EXPECT_THAT(idle.receive_until("]}"), HasSubstr(R"("mode":"server")"));

    const auto before = std::chrono::steady_clock::now();
    program.signal(SIGINT);
    EXPECT_EQ(program.wait(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::seconds(2))
        << "it waited for its guests";
}

TEST(Program, EndsWithItsTerminalExceptBelowNohup) {
    // env resets SIGHUP to its default first, since an ignored signal is inherited through exec
    // and the tests may themselves run below nohup.
    Program program({"--server-only", "--port", "0"}, {"env", "--default-signal=HUP"});
    ASSERT_NE(program.port(), 0);
    program.signal(SIGHUP);
    EXPECT_EQ(program.wait(), 0);

    // Here the program starts with SIGHUP ignored, as nohup leaves it, and must keep it so.
    Program detached({"--server-only", "--port", "0"}, {"env", "--ignore-signal=HUP"});
    ASSERT_NE(detached.port(), 0);
    detached.signal(SIGHUP);
    // Without SIGINT the next `port` would block on a log that stays open. The logged Ctrl+C shows
    // that SIGHUP had not ended the program.
    detached.signal(SIGINT);
    EXPECT_EQ(detached.port(), 0); // reads the rest of the log
    EXPECT_THAT(detached.log(), HasSubstr("Ctrl+C received"));
}

TEST(Program, AnswersTheRequestToEnd) {
    Program program({"--server-only", "--port", "0"});
    EXPECT_THAT(ask(program.port(), "POST /api/app/exit"), HasSubstr(R"({"ok":true})"));
    EXPECT_EQ(program.wait(), 0);
}

TEST(Program, KeepsToAGivenPort) {
    Program first({"--server-only", "--port", "0"});
    const std::string port = std::to_string(first.port());
    // `first` still holds the port, so `second` has to fail instead of moving to another; its log
    // ends with no address.
    Program second({"--port", port});
    EXPECT_EQ(second.port(), 0);
    EXPECT_THAT(second.log(), HasSubstr("Failed to bind server on 127.0.0.1:" + port));
    EXPECT_EQ(second.wait(), 1);
}

// The window's libraries raise reports of their own under a sanitizer.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(Program, ShowsTheInterfaceInItsWindow) {
    Program program({"--port", "0", "--ui-dist", test::project / "tests/desktop/interface"},
                    {"xvfb-run", "-a"});
    EXPECT_EQ(program.wait(), 0) << "the page's script ends the program when it has seen live frames";
}

TEST(Program, SaysWhenThereIsNoDisplay) {
    Program program({"--port", "0"}, {"env", "-u", "DISPLAY", "-u", "WAYLAND_DISPLAY"});
    // The server comes up before the missing display ends the program, so the first call finds a
    // port and the second reads the rest of the log.
    EXPECT_NE(program.port(), 0);
    EXPECT_EQ(program.port(), 0);
    EXPECT_THAT(program.log(), HasSubstr("there is no display; --server-only"));
    EXPECT_EQ(program.wait(), 1);
}

#endif

} // namespace
} // namespace zorv

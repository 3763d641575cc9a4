// The program itself, started and ended as its users do.

#include "base/files.hpp"
#include "base/numbers.hpp"
#include "base/threads.hpp"
#include "desktop/client.hpp"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Program {
public:
    /// `through` is a command that runs the program, as in {"xvfb-run"}.
    explicit Program(std::vector<std::string> arguments, std::vector<std::string> through = {}) {
        std::vector<std::string> words = std::move(through);
        words.insert(words.end(), {PROGRAM, "--data-dir", folder_});
        words.insert(words.end(), arguments.begin(), arguments.end());
        std::vector<char*> command;
        for (std::string& word : words) command.push_back(word.data());
        command.push_back(nullptr);

        int output[2];
        if (::pipe2(output, O_CLOEXEC) != 0) return;
        process_ = ::fork();
        if (process_ == 0) {
            ::dup2(output[1], STDOUT_FILENO);
            ::setenv("NO_COLOR", "1", 1);
            ::execvp(command[0], command.data());
            ::_exit(127);
        }
        ::close(output[1]);
        output_ = ::fdopen(output[0], "r");
    }
    ~Program() {
        if (process_ > 0) ::kill(process_, SIGKILL), wait();
        std::fclose(output_);
        std::filesystem::remove_all(folder_);
    }

    /// Reads the log up to the line that tells it.
    u16 port() {
        constexpr std::string_view before = "listening at http://127.0.0.1:";
        char line[1000];
        while (std::fgets(line, sizeof line, output_)) {
            log_ += line;
            const std::string_view text = line;
            const std::size_t at = text.find(before);
            if (at == text.npos) continue;
            const std::string_view rest = text.substr(at + before.size());
            return parse_number<u16>(rest.substr(0, rest.find(' '))).value_or(0);
        }
        return 0;
    }
    const std::string& log() const { return log_; }
    void signal(int number) const { ::kill(process_, number); }
    int wait() {
        int status = 0;
        ::waitpid(std::exchange(process_, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

private:
    const std::string folder_ = testing::TempDir() + "program-" + std::to_string(::getpid());
    pid_t process_ = 0;
    std::FILE* output_ = nullptr;
    std::string log_;
};

TEST(Program, EndsAtOnceWithOpenConnections) {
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

TEST(Program, AnswersTheRequestToEnd) {
    Program program({"--server-only", "--port", "0"});
    EXPECT_THAT(ask(program.port(), "POST /api/app/exit"), HasSubstr(R"({"ok":true})"));
    EXPECT_EQ(program.wait(), 0);
}

TEST(Program, KeepsToAGivenPort) {
    Program first({"--server-only", "--port", "0"});
    const std::string port = std::to_string(first.port());
    Program second({"--port", port});
    EXPECT_EQ(second.port(), 0);
    EXPECT_THAT(second.log(), HasSubstr("Failed to bind server on 127.0.0.1:" + port));
    EXPECT_EQ(second.wait(), 1);
}

// The window's libraries raise reports of their own under a sanitizer.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(Program, ShowsTheInterfaceInItsWindow) {
    Program program({"--port", "0", "--ui-dist", PROJECT_SOURCE "/tests/desktop/interface"},
                    {"xvfb-run", "-a"});
    EXPECT_EQ(program.wait(), 0) << "the page's script ends the program when it has seen live frames";
}

TEST(Program, SaysWhenThereIsNoDisplay) {
    Program program({"--port", "0"}, {"env", "-u", "DISPLAY", "-u", "WAYLAND_DISPLAY"});
    EXPECT_NE(program.port(), 0);
    EXPECT_EQ(program.port(), 0);
    EXPECT_THAT(program.log(), HasSubstr("failed to create desktop window"));
    EXPECT_EQ(program.wait(), 1);
}

#endif

} // namespace
} // namespace zorv
